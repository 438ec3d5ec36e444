/*
 * Feeds two failed items to a translator made for a tab, and checks the results and the input that
 * the tool cards get.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CodexTranslator } from './codex-translator.ts'

const command = { type: 'command_execution', command: 'make', aggregated_output: 'No rule\n', status: 'failed' }
const change = { type: 'file_change', changes: [{ path: '/shop/cart.ts', kind: 'update' }], status: 'failed' }

test('a tab reads with which code a command has failed, and which files could not be changed', () => {
  const translator = new CodexTranslator({ forTab: true })
  const events = [
    { id: 'a', ...command, exit_code: 2 },
    { id: 'b', ...change },
  ].flatMap((item) => translator.translate(JSON.stringify({ type: 'item.completed', item })))
  // The exit code already tells that a command failed, so only the file change is expected to
  // carry `hasFailed`.
  assert.partialDeepStrictEqual(
    events.filter(({ type }) => type === 'tool_call_complete'),
    [{ result: 'Exit code 2\nNo rule' }, { result: 'update /shop/cart.ts', hasFailed: true }],
  )
  // Matches the card's input alone, since quotes inside `partialInput` are escaped.
  assert.match(JSON.stringify(events), /"input":\{"files":\["\/shop\/cart.ts"\]\}/)
})
