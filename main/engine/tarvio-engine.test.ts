import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chat, chatDeltas } from '../../test/fakes/outside.ts'
import { strict } from '../../test/fakes/strict-history.ts'
import type { BuiltinTool, ToolOutput } from './builtin-tool.ts'
import { createTestEngine, MODEL, PNG } from './engine-fixture.ts'

function tool(name: string, execute: BuiltinTool['execute']): BuiltinTool {
  return { name, description: name, parameters: { type: 'object', properties: {}, required: [] }, execute }
}
const ask = (text: string) => ({ text, tabId: 'tab', model: 'gpt-5.4' })

test('two calls whose pieces arrive mixed run in order, and a picture between them never breaks the history', async (t) => {
  const ran: unknown[] = []
  const answerWith = (output: ToolOutput) => (args: object) => {
    ran.push(args)
    return output
  }
  const { engine, outside, lastMessages, eventsOf } = await createTestEngine(t, {
    tools: [tool('look', answerWith({ __screenshot_dataUrl: PNG })), tool('search', answerWith({ found: 3 }))],
  })
  const piece = (index: number, more: object) => ({ tool_calls: [{ index, ...more }] })
  outside.on(
    MODEL,
    strict(
      chatDeltas([
        { role: 'assistant', content: 'Let me see.' },
        piece(1, { id: 'b', function: { arguments: '{"query"' } }),
        piece(0, { id: 'a', function: { name: 'look', arguments: '{"at":' } }),
        piece(1, { function: { name: 'search', arguments: ':"x' } }),
        piece(0, { function: { arguments: '1}' } }),
        piece(1, { function: { arguments: '"}' } }),
      ]),
    ),
    strict(chat(['Done.'])),
  )
  const outcome = await engine.sendMessage(ask('Look'))
  assert.deepEqual([outcome, ran], [{ result: 'Done.' }, [{ at: 1 }, { query: 'x' }]])
  assert.deepEqual(
    lastMessages().map(({ role }) => role),
    ['user', 'assistant', 'tool', 'tool', 'user'],
  )
  assert.deepEqual(
    eventsOf('tab').map(({ type }) => type),
    [
      ...['session_init', 'text_chunk', 'tool_call', 'tool_call_update', 'tool_call', 'tool_call_update'],
      ...['tool_call_update', 'tool_call_update', 'task_update', 'tool_call_complete', 'tool_call_complete'],
      ...['text_chunk', 'task_update', 'task_complete'],
    ],
  )
  assert.partialDeepStrictEqual(eventsOf('tab').at(-1), { numTurns: 2, usage: { total_tokens: 30 } })
})
