import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'

const importing = (name: string, file: string) => `import { ${name} } from ${JSON.stringify(import.meta.resolve(file))}`
const PROGRAM = `
  (trap 'echo stopped > end; exit' TERM HUP; touch started; sleep 20 & wait; echo regular > end) &
  wait`
const APP = `
  ${importing('captureProgram', './capture-program.ts')}
  ${importing('runProgram', './run-program.ts')}
  const run = process.argv[1] === 'command' ? captureProgram : runProgram
  run('/bin/sh', ['-c', process.argv[2]], { environment: process.env, timeoutMs: 60_000 })`

const endings = [
  { program: 'command', signal: 'SIGKILL' },
  { program: 'command', signal: 'SIGTERM' },
  { program: 'installer', signal: 'SIGKILL' },
] as const
for (const { program, signal } of endings) {
  test(`the ${program} ends with all that it has started when the app is ended by ${signal}`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'command-'))
    t.after(() => rmSync(folder, { recursive: true }))
    const app = spawn(process.execPath, ['--input-type=module', '--eval', APP, program, PROGRAM], { cwd: folder })
    while (!existsSync(join(folder, 'started'))) await delay(10)
    app.kill(signal)
    const readEnd = () => existsSync(join(folder, 'end')) && readFileSync(join(folder, 'end'), 'utf8')
    while (!readEnd()) await delay(10)
    assert.equal(readEnd(), 'stopped\n')
  })
}
