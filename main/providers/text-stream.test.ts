import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withTexts } from './text-stream.ts'

test('a list becomes a text, and nothing else of the stream changes', async () => {
  const linesOf = (content: unknown) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\r\n\r\n`
  const list = [{ type: 'text', text: 'Two ' }]
  const answer = withTexts(new Response(`${linesOf(list)}${linesOf('roses')}data: [DONE]`))
  const expected = `${linesOf('Two ').replace('"}}', '","thinking":""}}')}${linesOf('roses')}data: [DONE]`
  assert.equal(await answer.text(), expected)
})
