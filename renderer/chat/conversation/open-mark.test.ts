/*
 * Feeds half-written answers to the two functions that tidy the end of a text: one drops a tag or
 * marker that has only begun, the other closes or removes Markdown left open in the last line.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { closeLastLine, withoutOpenMark } from './open-mark.ts'

test('a mark does not show while it is being written', () => {
  const marks = ['<', '</th', '< sugges', '[tarvio-att', '[tarvio-attach: "/tmp/a b.png" cap']
  for (const mark of marks) assert.equal(withoutOpenMark(`See: ${mark}`), 'See: ', mark)
  // "<b>" and "[the" begin none of the known marks, and its closing bracket keeps the finished
  // attachment marker in the text.
  for (const text of ['1 < 2', '<b>', '[1]', '[the', '[tarvio-attach: /a.png]'])
    assert.equal(withoutOpenMark(text), text)
})

/**
 * Code is closed before bold: "`a **b" gets its backtick first, and the stars inside it then no
 * longer count. An odd number of fences, as in the last case, leaves the text untouched.
 */
const lines = {
  'Use *': 'Use ',
  'Use **': 'Use ',
  'Use **two words': 'Use **two words**',
  'Use **two ': 'Use **two**',
  'Use **two*': 'Use **two**',
  'Use ~~two~': 'Use ~~two~~',
  '* Use *two ': '* Use *two*',
  '* 2*3 = 6': '* 2*3 = 6',
  'Use **two** `': 'Use **two** ',
  'Use `a **b': 'Use `a **b`',
  '- **`a.t': '- **`a.t`**',
  'See [the': 'See the',
  'See **[the guide](https://exa': 'See **the guide**',
  'See ![A chart](/tmp/a': 'See ',
  'So [1': 'So ',
  'So [1] and `**`': 'So [1] and `**`',
  '- [ ': '- ',
  '- [x] **Done**': '- [x] **Done**',
  '- One\n  - ': '- One\n',
  'Two.\n\n*': 'Two.\n\n',
  'So:\n| a | b': 'So:\n',
  'So:\n\n| a | b |\n|---|-': 'So:\n\n',
  '| a | b |\n|---|---|\n| c': '| a | b |\n|---|---|\n| c',
  '**Open\n\nin [a': '**Open\n\nin a',
  '```js\na[**b': '```js\na[**b',
}
for (const [written, shown] of Object.entries(lines)) {
  test(`an answer that has come to ${JSON.stringify(written)} shows ${JSON.stringify(shown)}`, () =>
    assert.equal(closeLastLine(written), shown))
}
