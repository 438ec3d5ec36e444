/*
 * Cuts sample answers into pieces of every length, from one character to the whole text, and
 * expects the same result each time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TemplateTokenFilter } from './template-tokens.ts'

const answers = [
  { said: '<|im_start|>assistant\nHello<|im_end|>', read: 'Hello' },
  { said: '<start_of_turn>model\nHello <end_of_turn>\n', read: 'Hello ' },
  { said: '<|start_header_id|>assistant<|end_header_id|>\n\nHello<|eot_id|>', read: 'Hello' },
  { said: 'In <b>bold</b>, 1 < 2 and a <turn', read: 'In <b>bold</b>, 1 < 2 and a <turn' },
]
for (const { said, read } of answers) {
  test(`${JSON.stringify(said)} reads ${JSON.stringify(read)}, wherever its pieces end`, () => {
    for (let length = 1; length <= said.length; length++) {
      const filter = new TemplateTokenFilter()
      // `[^]` matches line breaks too, which a dot would not. At length 2, 'Hello' becomes 'He',
      // 'll' and 'o'.
      const pieces = said.match(new RegExp(`[^]{1,${length}}`, 'g')) ?? []
      assert.equal(pieces.map((piece) => filter.add(piece)).join('') + filter.takeRest(), read)
    }
  })
}
