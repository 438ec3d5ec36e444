import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { afterEach, beforeEach, test } from 'node:test'
import { promisify } from 'node:util'
import { startOutside } from '../../../../test/fakes/outside.ts'
import { BOOTSTRAP_JOBS } from './bootstrap-jobs.ts'
import { buildTerminalScript, terminalAppleScript } from './installer-scripts.ts'

let outside: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = `${outside.base}/it's$(here)`
})
afterEach(() => {
  outside.stop()
  delete process.env.TARVIO_OUTSIDE_BASE
})

/** Runs what the script types into the Terminal window; AppleScript writes texts as JSON does. */
async function runTypedCommand() {
  const homebrew = BOOTSTRAP_JOBS.find((job) => job.mode === 'terminal')!
  const typed = terminalAppleScript(buildTerminalScript(homebrew)).find((line) => line.startsWith('do script '))!
  const command: string = JSON.parse(typed.slice('do script '.length))
  const run = promisify(execFile)('/bin/sh', ['-c', command])
  const { stdout } = await run.catch((error: { stdout: string }) => error)
  return stdout.trim().split('\n')
}

test('the typed command runs the whole installer, and nothing that stands in its address', async () => {
  const installer = 'echo "it\'s \\"$((40 + 2))\\""'
  const route = "GET it's$(here)/raw.githubusercontent.com/Homebrew/install/HEAD/install.sh"
  outside.on(route, (_call, response) => void response.end(installer))
  const output = await runTypedCommand()
  assert.deepEqual(outside.unexpected, [])
  assert.deepEqual(
    [output[0], output[3], output.at(-1)],
    ['Tarvio setup: Install Homebrew', 'it\'s "42"', 'Tarvio setup finished: Install Homebrew'],
  )
})

test('an error page is not run, and the window does not speak of success', async () => {
  const output = await runTypedCommand()
  assert.equal(output.length, 2)
})
