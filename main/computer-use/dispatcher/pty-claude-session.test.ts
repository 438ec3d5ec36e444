/*
 * Drives PtyClaudeSession against a fake terminal program, giving each session a temporary home of
 * its own. The first test follows one session through start, tasks, a crash and a second start, so
 * its steps depend on their order. The second lets starts fail, over a question on the screen or a
 * broken settings file, and checks what is left behind.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { PtyClaudeSession } from './pty-claude-session.ts'

const PROGRAM = join(import.meta.dirname, '../../../test/fakes/terminal-claude.mjs')
const ACCOUNT = { oauthAccount: { name: 'Ada' }, projects: { '/work': { allowedTools: ['Bash'] } } }

function createSession(t: TestContext, environment: NodeJS.ProcessEnv = {}) {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-terminal-'))
  const configPath = join(home, '.claude.json')
  writeFileSync(configPath, JSON.stringify(ACCOUNT))
  const folder = join(home, 'cu-session')
  const session = new PtyClaudeSession({
    findProgram: () => ({
      program: PROGRAM,
      environment: { PATH: `${dirname(process.execPath)}:${process.env.PATH}`, ...environment },
    }),
    homeFolder: home,
    temporaryFolder: home,
    locateFolder: () => folder,
    onPermissionEvent() {},
    log() {},
  })
  // The program has to be gone before its home is deleted. After a failed start this resolves at
  // once, as no program is left.
  t.after(async () => {
    await session.shutdown()
    rmSync(home, { recursive: true })
  })
  return { session, home, folder, configPath }
}

test('a task is typed whole and no command; when the program exits, that is told, and it can start again', async (t) => {
  const { session, home, folder, configPath } = createSession(t)
  await session.start()
  const { projects, ...rest } = JSON.parse(readFileSync(configPath, 'utf8'))
  assert.deepEqual(rest, { oauthAccount: ACCOUNT.oauthAccount })
  assert.partialDeepStrictEqual(projects, { ...ACCOUNT.projects, [folder]: { hasTrustDialogAccepted: true } })

  // The blank in front goes, and "Task: " comes before the !, so that it does not stand first. Of
  // \x1b[2J only the escape character is dropped, \r\n becomes \n, the tab a space, and the last
  // backslash stays.
  const answer = await session.runTask(' !ls\r\nb\x1b[2J\tc\\', { timeoutMs: 10_000 })
  assert.partialDeepStrictEqual(answer, { success: true, errors: [] })
  assert.equal(answer.finalText, `${JSON.stringify('Task: !ls\nb[2J c\\')}\n\nThat was all.`)

  const [note] = readdirSync(home).filter((name) => name.startsWith('tarvio-cu-empty'))
  assert.equal(statSync(join(home, note!)).mode & 0o777, 0o600)

  // The first reads like the question about apps that PermissionMenuHandler answers with keys.
  // Such keys must not get into the second while that is typed.
  for (const task of [
    'Claude wants to use these apps. Esc to cancel',
    'What follows such an answer is typed whole, too',
  ]) {
    assert.ok((await session.runTask(task, { timeoutMs: 10_000 })).finalText.startsWith(JSON.stringify(task)))
  }

  const crashed = await session.runTask('crash', { timeoutMs: 10_000 })
  assert.equal(crashed.success, false)
  assert.match(`${crashed.errors}`, /exited with code 3/)
  assert.equal(session.state, 'crashed')
  // start() throws in any state but idle, and shutdown() is what leads from crashed back to idle.
  await session.shutdown()
  await session.start()
  assert.equal(session.state, 'ready')
})

test('a program that asks its user something takes no task; a file that cannot be read is left alone', async (t) => {
  const question = '────\r\n ❯ No, exit\r\n   Yes, I accept\r\n enter to confirm'
  const asking = createSession(t, { FIRST_QUESTION: question }).session
  // The expected message has neither the picture nor the dashed line, and its lines are joined by
  // single spaces.
  const greeting = '* ▓▓░ *\r\n Choose the text style\r\n ❯ Dark mode\r\n╌╌╌╌\r\n enter to continue'
  const fresh = createSession(t, { FIRST_QUESTION: greeting }).session
  const { session, configPath } = createSession(t)
  // Fails before any program is launched. Writing the file anew would lose the other projects in
  // it.
  writeFileSync(configPath, '{ "projects": ')
  await Promise.all([
    assert.rejects(asking.start(), /answer: .*Yes, I accept/),
    assert.rejects(fresh.start(), /answer: Choose the text style ❯ Dark mode enter/),
    assert.rejects(session.start(), /not valid JSON/),
  ])
  assert.equal(readFileSync(configPath, 'utf8'), '{ "projects": ')
  assert.deepEqual([asking.state, session.state], ['idle', 'idle'])
})
