/*
 * Checks how the state of Claude Code and its answers are read off terminal lines. A recorded
 * session is drawn piece by piece on a real `TerminalScreen`, and the phases seen on the way are
 * compared with the expected order. The other tests need no terminal: tables of short screens go
 * straight to the reading functions, and the rule or line of a case is the message when it fails.
 * Cases for failures pass through `findResponse` first, as they do when a task is carried out.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import {
  cleanPtyScreenText,
  countTasks,
  findFailure,
  findResponse,
  hasAnswered,
  isWaitingForTask,
  isWorking,
} from './claude-screen.ts'
import { TerminalScreen } from './terminal-program.ts'

/**
 * Each line is one piece of output, written as a JSON string.
 */
const RECORDING = new URL('../../../test/fakes/cli-recordings/claude/terminal-task.jsonl', import.meta.url)

test('a whole task is followed on the screen, to the answer with its spaces', async () => {
  const screen = new TerminalScreen()
  const phases: string[] = []
  for (const output of readFileSync(RECORDING, 'utf8').trim().split('\n')) {
    // Awaited, because the lines may be read only when the piece has been drawn.
    await screen.draw(JSON.parse(output))
    const lines = screen.visibleLines
    const isAnswered = countTasks(lines) > 0 && hasAnswered(findResponse(lines))
    const phase = isWorking(lines)
      ? 'works'
      : isWaitingForTask(lines)
        ? `waits, ${isAnswered ? 'answered' : 'new'}`
        : ''
    // Only changes are noted, and screens that are neither working nor waiting are left out. A
    // status that flickered would show up as an additional phase.
    if (phase && phase !== phases.at(-1)) phases.push(phase)
  }
  assert.deepEqual(phases, ['waits, new', 'works', 'waits, answered'])
  // Read from all lines and not just the visible ones, as the beginning of an answer may have
  // scrolled away.
  assert.equal(
    cleanPtyScreenText(findResponse(screen.allLines).join('\n')),
    'First I run the command.\n\nThe address was copied.\n\nIt reads:\n- 12 Main Street\n- Springfield',
  )
})

const answers = [
  {
    rule: 'a status behind a reply is none of it',
    screen: '⏺ The mail was sent. ✻ Thinking',
    answer: 'The mail was sent.',
  },
  {
    rule: 'words of a status may stand in a reply',
    screen: '● Working hours are 9 to 5, and the shop is running',
    answer: 'Working hours are 9 to 5, and the shop is running',
  },
  { rule: 'the last six replies count', screen: '⏺ 1\n⏺ 2\n⏺ 3\n⏺ 4\n⏺ 5\n⏺ 6\n⏺ 7', answer: '2\n3\n4\n5\n6\n7' },
  {
    rule: 'a reply may begin with a table',
    screen: '● ┌───┬───┐\n  │ a │ b │\n  ├───┼───┤\n  │ 1 │ 2 │\n  └───┴───┘\n\n✻ Baked for 2s',
    answer: 'a  b\n1  2',
  },
  {
    rule: 'a call whose bullet blinks is no part of the reply above',
    screen: '● I look first.\n\n  Bash(ls)\n  ⎿  Running…\n     (ctrl+b to run in background)\n✻ Baking…',
    answer: 'I look first.',
  },
  {
    rule: 'calls that are shown in one line are no part of the reply above',
    screen: '● I look first.\n\n  Called computer-use 2 times (ctrl+o to expand)\n\n● Done.',
    answer: 'I look first.\n\nDone.',
  },
  {
    rule: 'without any reply the plain lines remain',
    screen: '│ Something is wrong │\n──────\n❯\n✻\n  ⏵⏵ auto mode on (shift+tab to cycle)',
    answer: 'Something is wrong',
  },
]

test('an answer is read off the screen without what stands around it', () => {
  for (const { rule, screen, answer } of answers) assert.equal(cleanPtyScreenText(screen), answer, rule)
})

/**
 * The field holds a text of its own behind the mark. The frame above it is what keeps it from
 * being counted as a task.
 */
const FIELD = ['', '─────', '❯ Once fixed, send a message', '─────', '  ⏵⏵ bypass permissions on']
/**
 * A notice is a failure only as the last statement and without a line such as "Baked for 2s". That
 * line tells that the work was finished, so the notice of a new version after it gives null.
 */
const ends = [
  { said: ['  ⎿  Not logged in · Please run /login'], failure: 'Not logged in · Please run /login' },
  {
    said: ['● I look first.', '', '● Bash(ls)', '  ⎿  a', '', '∷ API Error: 400 It is too long'],
    failure: 'API Error: 400 It is too long',
  },
  { said: ['● Bash(ls)', '  ⎿  a', '', '✻ Baked for 2s · done', '', '∷ There is a new version'], failure: null },
  { said: ['● Done.'], failure: null },
]

test('what stopped the program is no answer', () => {
  // "❯ Look" has no frame above it and so is the task. The response is what stands between it and
  // the field.
  for (const { said, failure } of ends)
    assert.equal(findFailure(findResponse(['❯ Look', '', ...said, ...FIELD])), failure)
})

/**
 * The fourth line has both a text of a waiting program and "esc to interrupt", and the latter
 * wins.
 */
const footers = [
  { line: '⏵⏵ auto mode on · esc to interrupt', isWaiting: false },
  { line: '⏵⏵ auto mode on', isWaiting: true },
  { line: '⏸ plan mode on (shift+tab to cycle)', isWaiting: true },
  { line: 'esc to interrupt · 90% of your weekly limit used', isWaiting: false },
  { line: 'enter to confirm · esc to cancel', isWaiting: false },
]

test('the line below the input field tells whether it waits for a task', () => {
  for (const { line, isWaiting } of footers) {
    // The reply above the field quotes "Send message", which would mean waiting if it stood below.
    // The cases that expect false show that only lines from the last input mark on are read.
    assert.equal(isWaitingForTask(['● Press "Send message"', '❯', '─────', `  ${line}`]), isWaiting, line)
  }
})
