/*
 * Checks how the tool translates between the model and the desktop controller, with a dispatcher
 * that only notes its options and returns a finished result. Each row of `cases` changes the
 * arguments or the result and states what must follow.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createComputerTool } from './computer-tool.ts'
import { turn } from './tools-fixture.ts'

/**
 * A finished task; a row's `result` replaces single fields of it.
 */
const DONE = { success: true, result: 'Copied.', errors: [], durationMs: 5, costUsd: null, taskId: 't' }
const picture = (mimeType: string) => ({ type: 'image', data: 'AAAA', mimeType })

/**
 * A row checks only what it names: `answer` is compared with what the tool returns, `timeoutMs`
 * with what the dispatcher was given. A picture with a data URL keeps the type named there, and
 * bare data counts as JPEG.
 */
const cases = [
  { rule: 'a task is needed', args: { task: ' ' }, answer: { error: 'Missing task.' } },
  { rule: 'two minutes are the default', args: { task: 'Copy' }, timeoutMs: 120_000 },
  { rule: 'a second is the least', args: { task: 'Copy', timeout_seconds: 0.2 }, timeoutMs: 1_000 },
  {
    rule: 'errors follow the answer',
    result: { errors: ['one', 'two'] },
    answer: { content: [{ type: 'text', text: 'Copied.\n\nErrors:\n- one\n- two' }] },
  },
  {
    rule: 'the final screen is a picture',
    result: { result: '', finalScreenshot: 'data:image/png;base64,AAAA' },
    answer: { content: [{ type: 'text', text: '(no output)' }, picture('image/png')] },
  },
  {
    rule: 'also without its type',
    result: { finalScreenshot: 'AAAA' },
    answer: { content: [{ type: 'text', text: 'Copied.' }, picture('image/jpeg')] },
  },
]

test('a task goes to the desktop controller and comes back as the model reads it', async () => {
  for (const { rule, args = { task: 'Copy' }, result, answer, timeoutMs } of cases) {
    // New for each row, so that the options of an earlier one can't satisfy a later check.
    const asked: object[] = []
    const dispatcher = {
      async dispatch(_task: string, options: object) {
        asked.push(options)
        return { ...DONE, ...result }
      },
    }
    const { control_computer } = createComputerTool({
      desktopController: { getComputerUseDispatcher: () => dispatcher as never },
    })
    const given = await control_computer(args, turn)
    // Compares in part, so a row needn't list the other fields. `rule` is the message when it
    // fails.
    if (answer) assert.partialDeepStrictEqual(given, answer, rule)
    if (timeoutMs) assert.partialDeepStrictEqual(asked, [{ timeoutMs, signal: turn.signal }], rule)
  }
})
