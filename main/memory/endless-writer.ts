/** A process for the test of killed writers: `node endless-writer.ts <folder> <name>` writes until it is ended. */
import { writeSync } from 'node:fs'
import { MemoryService } from './memory-service.ts'

const [baseDir = '', name = ''] = process.argv.slice(2)
const service = new MemoryService({ baseDir, now: Date.now, log: console.error })
for (let count = 0; ; count++) {
  const key = `${name}-${count}`
  // Every third write replaces a memory, which removes rows from the full-text index too.
  if (count % 3 === 0) service.set('user', 'user', `${name}-latest`, `[[${key}]]`, { createdBy: name })
  service.set('user', 'user', key, `The ${count}th memory of [[${name}-latest]]. ${'word '.repeat(count % 500)}`, {
    createdBy: name,
    tags: ['kept'],
  })
  writeSync(1, `${key}\n`)
}
