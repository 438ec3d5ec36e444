import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'

const importing = (name: string, file: string) => `import { ${name} } from ${JSON.stringify(import.meta.resolve(file))}`
const APP = `
  ${importing('captureProgram', './capture-program.ts')}
  ${importing('runProgram', './run-program.ts')}
  const run = process.argv[1] === 'command' ? captureProgram : runProgram
  run('/bin/sh', ['-c', 'touch started; (sleep 0.5; touch late) & wait'], { environment: process.env, timeoutMs: 5_000 })`

const endings = [
  { program: 'command', signal: 'SIGKILL' },
  { program: 'command', signal: 'SIGTERM' },
  { program: 'installer', signal: 'SIGKILL' },
] as const
for (const { program, signal } of endings) {
  test(`the ${program} ends with all that it has started when the app is ended by ${signal}`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'command-'))
    t.after(() => rmSync(folder, { recursive: true }))
    const app = spawn(process.execPath, ['--input-type=module', '--eval', APP, program], { cwd: folder })
    while (!existsSync(join(folder, 'started'))) await delay(10)
    app.kill(signal)
    await delay(700)
    assert.equal(existsSync(join(folder, 'late')), false)
  })
}
