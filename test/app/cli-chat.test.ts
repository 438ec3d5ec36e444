/*
 * Runs the app with shell scripts in the place of the programs "claude" and "codex", and follows a
 * chat through permissions, stopping and plans. The scripts read what the app sends line by line,
 * choose an answer by a word in the line, and print JSON lines back. What the page shows thus
 * depends on the app having sent the right line at the right time.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { FakePrograms } from '../fakes/local-programs.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/**
 * Makes a shell command that prints each object as one JSON line. The JSON stands in single
 * quotes, so the texts given here must not contain an apostrophe.
 */
const print = (...lines: object[]) => lines.map((line) => `echo '${JSON.stringify(line)}'`).join('; ')
const input = { command: 'ls', description: 'List the files' }
/**
 * The call, the question about it and its result share the id "t1", by which they belong together.
 */
const call = { type: 'tool_use', id: 't1', name: 'Bash', input }
const question = {
  subtype: 'can_use_tool',
  tool_name: 'Bash',
  input,
  description: input.description,
  tool_use_id: 't1',
}
const result = { type: 'tool_result', tool_use_id: 't1', content: 'bread.txt' }
/**
 * The text serves as the id of the message too, so two different texts count as two messages.
 */
const text = (said: string) => ({ type: 'assistant', message: { id: said, content: [{ type: 'text', text: said }] } })

/** Signed in, it asks before it runs a command, and tells then what the command found. */
const CLAUDE = `
  [ "$1" = auth ] && { echo '{"loggedIn":true}'; exit; }
  while read -r line; do case "$line" in
    *'"allow"'*) ${print({ type: 'user', message: { content: [result] } }, text('There is bread.'), { type: 'result' })};;
    *Wait*) ${print(text('One moment.'))};;
    *'"user"'*) ${print({ type: 'assistant', message: { id: 'm', content: [call] } }, { type: 'control_request', request_id: 'q', request: question })};;
  esac; done`

const PLAN = join(import.meta.dirname, '../fakes/cli-recordings/claude/plan.jsonl')
const LINES_UNTIL_QUESTION = 27

/** It plans, waits for what the user says of the plan, and carries it out only then. */
const PLANNING_CLAUDE = `
  [ "$1" = auth ] && { echo '{"loggedIn":true}'; exit; }
  while read -r line; do case "$line" in
    *'"deny"'*) tail -n +${LINES_UNTIL_QUESTION + 1} '${PLAN}';;
    *'"set_permission_mode","mode":"plan"'*) mayWork=;;
    *'"set_permission_mode"'*) mayWork=yes;; # which one depends on whether the tab had another before it planned
    *'Approved. Proceed with the plan.'*) [ $mayWork ] && { ${print(text('I have touched it.'), { type: 'result' })}; };;
    *Why*) ${print(text('You asked for a file.'), { type: 'result' })};;
    *Wait*) ${print(text('One moment.'))}; until [ -f "$HOME/go-on" ]; do sleep 0.1; done; ${print({ type: 'result' })};;
    *'"user"'*) head -n ${LINES_UNTIL_QUESTION} '${PLAN}';;
  esac; done`

/**
 * The folder of the fakes comes first in PATH, so they win over programs installed on the machine.
 * The fake "codex" writes its sign-in file when called with "login", so it starts out signed out.
 * The function returns once Claude is shown as the chosen model.
 */
async function openChat(t: TestContext, claude: string) {
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  programs.install('claude', claude)
  programs.install('codex', '[ "$1" = login ] && mkdir -p "$HOME/.codex" && echo {} > "$HOME/.codex/auth.json"')
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`, PATH: `${programs.folder}:${process.env.PATH}` })
  const page = await findWindow(t, '/')
  await page.getByTitle('Switch model').getByText('Claude').waitFor()
  return { device, page, field: page.getByRole('textbox', { name: 'Message' }) }
}

test('Claude Code answers a tab by default, runs a command once the user allows it, and ends at Stop', async (t) => {
  const { page, field } = await openChat(t, CLAUDE)
  await field.fill('What is in the kitchen?')
  await field.press('Enter')
  await page.getByRole('button', { name: 'Allow' }).waitFor()
  await expectAccessible(page)
  await page.reload() // the question comes again
  await page.getByRole('button', { name: 'Allow' }).click()
  await page.getByText('There is bread.').waitFor()
  await page.getByRole('button', { name: 'Thought' }).click()
  await page.getByText('$ ls').waitFor()
  await page.getByText('bread.txt', { exact: true }).waitFor()

  // The script answers "Wait" without a closing "result", so the task goes on running until it is
  // stopped.
  await field.fill('Wait')
  await field.press('Enter')
  await page.getByText('One moment.').waitFor()
  await page.getByRole('button', { name: 'Stop running task' }).click()
  await page.getByRole('button', { name: 'Stop running task' }).waitFor({ state: 'detached' })
  // A stop by the user is not to be shown as a failure.
  assert.equal(await page.getByText('Error').count(), 0)
})

test('a plan of Claude Code can be talked over, and is carried out once the user approves it', async (t) => {
  const { device, page, field } = await openChat(t, PLANNING_CLAUDE)
  const ask = async (question: string) => {
    await field.fill(question)
    await field.press('Enter')
  }
  const plan = page.getByRole('heading', { name: 'Plan ready for review' })
  // The shortcut turns plan mode on; the menu is opened just to read that from its label, and
  // Escape closes it again.
  await field.press('Control+Shift+P')
  await page.getByRole('button', { name: 'Attach files' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Plan mode (on)' }).waitFor()
  await page.keyboard.press('Escape')
  await ask('Touch a file')
  await plan.waitFor()
  await page.getByRole('img', { name: 'Waiting for you' }).waitFor()
  await expectAccessible(page)
  // The plan has to leave the screen first, so that the next question is taken as talk and the
  // plan is not carried out.
  await page.getByRole('button', { name: 'Discuss' }).click()
  await plan.waitFor({ state: 'detached' })
  await ask('Why?')
  await page.getByText('You asked for a file.').waitFor()

  await ask('Plan it again')
  await page.getByRole('button', { name: 'Approve with different model' }).click()
  const codex = page.getByRole('menuitemcheckbox', { name: 'ChatGPT' })
  await codex.click() // signs in, and runs nothing yet
  await codex.getByText('Log in').waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  // The script says "One moment." and then loops until the file "go-on" exists, so the tab is
  // surely busy when the approval is checked.
  await ask('Wait')
  await page.getByText('One moment.').waitFor()
  const approval = page.getByRole('button', { name: 'Approve & continue' })
  assert.equal(await approval.isDisabled(), true)
  // Ends the waiting task. The click below waits by itself until the button is enabled.
  writeFileSync(join(device.home, 'go-on'), '')
  await approval.click()
  // The script says this if the permission mode was set to something other than "plan" before the
  // approval arrived, so the text also proves the order of the two.
  await page.getByText('I have touched it.').waitFor()
})
