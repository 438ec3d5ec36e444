/*
 * Runs real commands and checks what the tool answers, and what becomes of the processes behind
 * it. The first test goes through the table `outcomes`. The other two can't see from an answer
 * whether a process still lives, so their commands leave files in the home folder, and the test
 * looks for those.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { createCommandTool } from './command-tool.ts'
import { createTestDevice, takeWhole, turn } from './tools-fixture.ts'

/**
 * `printf` adds no line break, so the output is exactly as long as the text times the count.
 */
const many = (text: string, times: number) => `for i in {1..${times}}; do printf ${text}; done`

/**
 * `outcome` names only the fields that matter to a row, with `HOME` for the home folder, and
 * `whole` is a pattern for the text that was kept in full. The emoji takes two units of a string:
 * 4999 + 2 is 5001, one over the limit, and a cut at 5000 would split it, so only the 4999 letters
 * remain. `seq 999` prints 3888 characters, more than the 3000 shown of a failed command, which is
 * why its whole text is kept, errors last.
 */
const outcomes = [
  { args: { command: ' ' }, outcome: { success: false, error: 'No command provided' } },
  { args: { command: 'pwd' }, outcome: { success: true, output: 'HOME\n', exitCode: 0 } },
  { args: { command: 'true' }, outcome: { success: true, output: '(no output)' } },
  { args: { command: 'echo version 17 >&2' }, outcome: { success: true, output: 'version 17\n' } },
  { args: { command: 'pwd', working_directory: '~/sub' }, outcome: { output: 'HOME/sub\n', cwd: 'HOME/sub' } },
  {
    args: { command: 'ls', working_directory: '/missing' },
    outcome: { success: false, error: 'There is no folder /missing', exitCode: 1 },
  },
  {
    args: { command: 'echo out; echo oh >&2; exit 3' },
    outcome: { success: false, output: 'out\n', error: 'oh\n', exitCode: 3 },
  },
  {
    args: { command: 'echo slow >&2; sleep 9', timeout: 1 },
    outcome: { error: 'The program was stopped at its time limit of 1 s\nslow\n', exitCode: 1 },
  },
  { args: { command: 'exit 3' }, outcome: { error: 'The command failed with exit code 3' } },
  {
    args: { command: 'echo $OPENAI_API_KEY$GITHUB_TOKEN$PLAIN' },
    outcome: { output: 'plain\n' },
  },
  {
    args: { command: `${many('a', 4_999)}; printf 😀` },
    outcome: { output: `${'a'.repeat(4_999)}\n\n[... output truncated at 5000 chars]` },
    whole: /a😀$/,
  },
  { args: { command: 'seq 999; echo why >&2; exit 1' }, outcome: { success: false }, whole: /^1\n.*\n999\n\nwhy\n$/s },
  {
    args: { command: 'yes' },
    outcome: { success: false, error: 'The program printed more than 1 MB and was stopped', exitCode: 1 },
  },
  { args: { command: 'rm -fr /', timeout: 1 }, outcome: { success: false, blocked: true } },
]

test('a command answers what it printed and how it ended', async (t) => {
  const device = createTestDevice(t)
  // The row that echoes all three expects `plain` alone: the key and the token must not reach the
  // command, while an ordinary variable does.
  const secrets = { OPENAI_API_KEY: 'key', GITHUB_TOKEN: 'token', PLAIN: 'plain' }
  const { execute_command } = createCommandTool({ ...device, environment: { ...device.environment, ...secrets } })
  // Has to exist before the rows run, as one of them works in `~/sub`.
  mkdirSync(join(device.homeFolder, 'sub'))
  // A row without `whole` gets a pattern that matches any text.
  for (const { args, outcome, whole = /^/ } of outcomes) {
    // As JSON, the answer has the home folder replaced in all its fields at once.
    const answer = JSON.stringify(await execute_command(args, turn)).replaceAll(device.homeFolder, 'HOME')
    assert.partialDeepStrictEqual(JSON.parse(answer), outcome)
    assert.match(takeWhole(JSON.parse(answer)), whole)
  }
  // The project folder of a tab does not decide where a command runs: without `working_directory`
  // it is the home folder.
  const tab = { ...turn, session: { ...turn.session, projectPath: '~/sub' } }
  assert.partialDeepStrictEqual(await execute_command({ command: 'pwd' }, tab), { cwd: device.homeFolder })
})

test('at its time limit and at a stop a command ends with all that it has started', async (t) => {
  const device = createTestDevice(t)
  const { execute_command } = createCommandTool(device)
  // The inner shell ignores the signals TERM and HUP, so a polite request would leave it running,
  // and it would write `late` after half a second. `wait` keeps the outer shell alive until then.
  const command = '(trap "" TERM HUP; sleep 0.5; touch late) & wait'
  const stopped = { ...turn, signal: AbortSignal.timeout(200) }
  // One command meets its time limit and the other the stop, both after 200 ms. They share a home
  // folder, so a single `late` would give away either.
  const answers = [execute_command({ command, timeout: 0.2 }, turn), execute_command({ command }, stopped)]
  for (const answer of await Promise.all(answers))
    assert.partialDeepStrictEqual(answer, { success: false, exitCode: 1 })
  // Leads past the half second at which a survivor would have written its file; checked at once,
  // the file would be missing in any case.
  await delay(500)
  assert.ok(!existsSync(join(device.homeFolder, 'late')))
})

test('a server that a command leaves running holds up nothing, and may go on printing', async (t) => {
  const device = createTestDevice(t)
  const { execute_command } = createCommandTool(device)
  const [stop, ended] = ['stop', 'ended'].map((name) => join(device.homeFolder, name))
  // It waits for `stop`, prints, and only then writes `ended`. If printing killed it once the
  // command had been answered, `ended` would not appear.
  const server = '(while [ ! -e stop ]; do sleep 0.05; done; echo ready; echo yes > ended) &'
  assert.partialDeepStrictEqual(await execute_command({ command: `${server} echo started` }, turn), {
    output: 'started\n',
  })
  // The answer came while the server was still waiting, so it was not held up until the server's
  // end.
  assert.ok(!existsSync(ended!))
  writeFileSync(stop!, '')
  // Has no limit of its own: if the server had died, the test would go on waiting here.
  while (!existsSync(ended!)) await delay(20)
})
