/*
 * Runs LocalCliRunner with real processes: each test writes a shell script as the program `claude`
 * into a temporary folder and starts it through the runner. The answer or the error message then
 * shows how input, environment, exit and abort are handled.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { CliProcesses } from '../../../cli/processes/cli-processes.ts'
import { CliShims } from '../../../cli/processes/cli-shims.ts'
import { LocalPrograms } from '../../../programs/local-programs.ts'
import { LocalCliRunner } from './local-cli-runner.ts'

const homeFolder = mkdtempSync(join(tmpdir(), 'tarvio-cli-'))
after(() => rmSync(homeFolder, { recursive: true }))

const log = () => {}
/**
 * The temporary folder comes first in PATH, before the system folders with the shell tools that
 * the scripts use.
 */
const programs = new LocalPrograms({
  homeFolder,
  environment: { ...process.env, PATH: `${homeFolder}:/usr/bin:/bin` },
  log,
})
const cliProcesses = new CliProcesses({
  programs,
  shims: new CliShims(() => homeFolder),
  notesFolder: join(homeFolder, 'notes'),
  log,
})
/**
 * The empty key becomes undefined in buildLocalCliEnv.
 */
const runner = new LocalCliRunner({ programs, cliProcesses, providerManager: { getApiKeyForType: () => '' } })

/**
 * Every call overwrites the same file, so two runs must not overlap. Without a signal of its own,
 * a run is never aborted.
 */
function run(script: string, signal = new AbortController().signal) {
  const path = join(homeFolder, 'claude')
  writeFileSync(path, `#!/bin/sh\n${script}`)
  chmodSync(path, 0o755)
  const environment = runner.buildLocalCliEnv('claude_local', { agentId: 'mia', agentName: 'Mia' })
  return runner.spawnCliWithInput('claude', ['--print'], 'prompt', signal, environment)
}

test('the program reads the prompt and knows for whom it works; a key that is not the user’s is kept from it', async () => {
  process.env.ANTHROPIC_API_KEY = 'of somebody else'
  // `cat` returns only once the input is closed, so this also needs endInput(). What goes to
  // stderr must not appear in the answer.
  const script = 'echo "$1 $(cat) $TARVIO_AGENT_NAME $ANTHROPIC_API_KEY."; echo unheard >&2'
  assert.equal(await run(script).finally(() => delete process.env.ANTHROPIC_API_KEY), '--print prompt Mia .\n')
})

/**
 * Only the last 200 characters of the errors are shown: " no key" takes 7, which leaves 193 of the
 * 300 zeros. A program killed by a signal has no exit code, hence null.
 */
const failures = [
  { script: 'exit 3', message: 'claude: exit 3' },
  { script: `printf '%0300d no key\n' 0 >&2; exit 1`, message: `claude: exit 1 — ${'0'.repeat(193)} no key` },
  { script: 'kill -9 $$', message: 'claude: exit null' },
]
for (const { script, message } of failures) {
  test(`a run that ends with "${script.slice(-10)}" fails as such`, () =>
    assert.rejects(run(script), { name: 'ClassifierCliError', message }))
}

test('an aborted run ends soon, though what the program has started still holds its output', async () => {
  const abort = new AbortController()
  const mark = join(homeFolder, 'started')
  // The inner shell ignores TERM and keeps the output open for 60 seconds, while the outer one
  // exits with 0. The mark is touched after the trap is set, so the abort cannot come too early.
  const running = run(`trap 'exit 0' TERM; (trap '' TERM; sleep 60) & touch ${mark}; wait`, abort.signal)
  // Keeps the rejection from counting as unhandled before assert.rejects looks at it.
  running.catch(() => {})
  while (!existsSync(mark)) await setImmediate()
  abort.abort()
  await assert.rejects(running, { message: 'claude: aborted (timeout or external abort)' })
  await assert.rejects(run('exit 0', abort.signal), { message: 'claude: aborted before spawn' })
})
