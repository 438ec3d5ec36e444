/**
 * Hands tasks to the real Claude Code in its terminal, against a scripted model: its screen is read as its version draws it. To be
 * run by hand when there is a new one, as `coding-clis.ts`:
 *
 *   node_modules/.bin/node test/real-programs/desktop-tasks.ts /tmp/clis/node_modules/.bin
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { ComputerUseTaskResult } from '../../main/computer-use/dispatcher/computer-use-dispatcher.ts'
import { Device } from '../app/device.ts'
import { startScriptedModels } from './scripted-models.ts'

const [, , programsFolder = ''] = process.argv
/**
 * Answers to what Claude Code asks at its first start, as its `.claude.json` keeps them. The
 * approved key has to be the one that the tests pass to `startApp`, or a question about it would
 * stand in the way.
 */
const ACCEPTED = {
  hasCompletedOnboarding: true,
  theme: 'dark',
  bypassPermissionsModeAccepted: true,
  customApiKeyResponses: { approved: ['key'], rejected: [] },
}

/**
 * Writes Claude Code's files before the launch, so that its first start finds them.
 * `writeFileSync` makes no folders: `.claude` has to exist by then.
 */
async function startApp(t: TestContext, answered: object, apiKey?: string) {
  const device = new Device(t)
  device.signIn()
  writeFileSync(join(device.home, '.claude.json'), JSON.stringify(answered))
  writeFileSync(join(device.home, '.claude/settings.json'), '{ "tui": "fullscreen" }')
  const models = await startScriptedModels()
  t.after(() => models.close())
  device.launch(['--tarvio-headless'], {
    TMPDIR: device.home,
    PATH: `${programsFolder}:${process.env.PATH}`,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${models.port}`,
    ANTHROPIC_API_KEY: apiKey,
  })
  await device.waitForLog('[ipc] main-process port published')
  // Port and token are read anew for each task, and only after the log has told that the port is
  // published.
  const read = (name: string) => readFileSync(join(device.home, '.tarvio', name), 'utf8')
  return {
    hasMade: (name: string) => existsSync(join(device.home, '.tarvio/users/user_1/cu-session', name)),
    log: () => device.log,
    keepsHistory: () => existsSync(join(device.home, '.claude/projects')),
    // Takes the way of an MCP tool call into the running app. A failed task is no exception here
    // but a result with `success: false`.
    async controlComputer(task: string) {
      const response = await fetch(`http://127.0.0.1:${read('main-process-port')}/api/mcp-tool`, {
        method: 'POST',
        headers: { authorization: `Bearer ${read('main-process-token')}` },
        body: JSON.stringify({ tool: 'control_computer', args: { task } }),
      })
      return ((await response.json()) as { result: ComputerUseTaskResult }).result
    },
  }
}

test('a task of three lines gives its whole answer; no task is a command; after an exit the next one works', async (t) => {
  const { controlComputer, hasMade, keepsHistory } = await startApp(t, ACCEPTED, 'key')
  // An empty line, a list and an emoji are what reading an answer back from a drawn screen could
  // easily lose or shift.
  const answer = 'The address was copied.\n\n- 12 Main Street ✅ is in Notes\n- the window is closed'
  // The line breaks are of both kinds on purpose. The model answers with everything after "say: ",
  // over all lines.
  const whole = await controlComputer(`Task: Open Maps.\nCopy the address.\r\nsay: ${answer}`)
  assert.partialDeepStrictEqual(whole, { success: true, result: answer, errors: [] })
  assert.ok(whole.durationMs < 15_000, 'only its silence ended it')
  // Sixty lines, "- 0" to "- 59", must come back complete, however few of them the screen shows at
  // once.
  const long = Array.from({ length: 60 }, (_, at) => `- ${at}`).join('\n')
  assert.equal((await controlComputer(`Task: say: ${long}`)).result, long)
  // At the start of a prompt, "!" makes Claude Code run the rest in the shell. The count of 3
  // shows that the text reached the model instead, in the same conversation as the two tasks
  // before.
  assert.match((await controlComputer('!touch made.txt')).result, /^Prompts so far: 3\.$/)
  assert.equal(hasMade('made.txt'), false)

  // The parent of the shell is Claude Code, so the command ends the very program that runs it.
  // `begun.txt` proves that it got that far.
  const killed = await controlComputer('Task: run: touch begun.txt; kill -KILL $PPID')
  assert.ok(hasMade('begun.txt'))
  assert.equal(killed.success, false)
  assert.match(killed.errors[0]!, /exited with code/)
  assert.equal((await controlComputer('Task: say: Here again')).result, 'Here again')
  // Claude Code keeps its conversations under `.claude/projects`; those of the tasks must leave
  // nothing there.
  assert.equal(keepsHistory(), false)
})

test('what only the user may accept is not accepted for them', async (t) => {
  // With this one answer missing, Claude Code opens with its warning. The task has to fail and
  // quote the screen, not choose for the user.
  const { controlComputer } = await startApp(t, { ...ACCEPTED, bypassPermissionsModeAccepted: false }, 'key')
  const refused = await controlComputer('Task: say: Hello')
  assert.partialDeepStrictEqual(refused, { success: false, result: 'session start failed' })
  assert.match(refused.errors[0]!, /answer: WARNING.*No, exit/)
})

test('without a sign-in a task fails', async (t) => {
  // No key is passed, so the approval in ACCEPTED has nothing to apply to.
  const { controlComputer } = await startApp(t, ACCEPTED)
  assert.partialDeepStrictEqual(await controlComputer('Task: say: Hello'), {
    success: false,
    errors: ['Not logged in · Please run /login'],
  })
})
