/*
 * Sends handmade answers through the stream helpers and compares the complete text that comes out,
 * so a changed line end or a lost last line fails too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { asStream, withTexts } from './text-stream.ts'

const lineOf = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta }] })}\r\n\r\n`

test('a list becomes a text, and nothing else of the stream changes', async () => {
  const list = [{ type: 'text', text: 'Two ' }]
  // `[DONE]` has no line end, so it comes out only when the stream is flushed. The second chunk
  // holds plain text already and gains no `thinking` field.
  const answer = withTexts(new Response(`${lineOf({ content: list })}${lineOf({ content: 'roses' })}data: [DONE]`))
  const expected = `${lineOf({ content: 'Two ', thinking: '' })}${lineOf({ content: 'roses' })}data: [DONE]`
  assert.equal(await answer.text(), expected)
})

test('calls that a model makes at once are told apart also where all have one index', async () => {
  const call = (index: number, id: string, args: string) => ({ index, id, function: { name: 'look', arguments: args } })
  // Both calls claim index 0 and differ only in their id; the second has to become 1.
  const sent = [[call(0, 'a', '{"at":1}')], [call(0, 'b', '{"at":2}')]]
  const answer = withTexts(new Response(sent.map((tool_calls) => lineOf({ tool_calls })).join('')))
  const expected = [[call(0, 'a', '{"at":1}')], [call(1, 'b', '{"at":2}')]]
  assert.equal(await answer.text(), expected.map((tool_calls) => lineOf({ tool_calls })).join(''))
})

test('a stream that its service calls JSON stays one', async () => {
  // Begins with `data:`, so it can't be parsed as one JSON value and passes through whole.
  const sent = `${lineOf({ content: 'Two ' })}${lineOf({ content: 'roses' })}data: [DONE]`
  assert.equal(await (await asStream(new Response(sent))).text(), sent)
})
