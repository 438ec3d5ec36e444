/*
 * Checks that cutting markdown into blocks does not change how it is drawn, and that code is read
 * from a block even before its end has arrived. Both the whole text and its blocks go through the
 * same renderer, whose output is then compared.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import { codeOfBlock, markdownBlocks } from './markdown-blocks.ts'

const draw = (text: string) =>
  renderToStaticMarkup(createElement(Markdown, { remarkPlugins: [remarkGfm, remarkMath] }, text))

const texts = {
  'paragraphs, headings and rules': { text: '# A\nb\n\nc\nd\n\n---\n\ne', count: 4 },
  'a list with blank lines': { text: '1. a\n\n2. b\n\n   more\n\n       code\n\n3. c\n\nd', count: 2 },
  'code with blank lines': { text: 'a\n```js\nb\n\n# c\n```\nd\n\n- e\n  ~~~\n\n  f\n  ~~~\n\n  g', count: 4 },
  'a formula with blank lines': { text: '$$\na\n\nb\n$$\n\n$$c$$\n\nd', count: 3 },
  'tables and quotes': { text: '| a | b |\n|---|---|\n| c | d |\n\n> e\n\n> f', count: 3 },
  'a link to a definition': { text: 'See [a][1].\n\nMore.\n\n[1]: https://example.com', count: 1 },
  'code that looks like a definition': { text: '```ts\ntype A = {\n  [key: string]: B\n}\n```\n\nMore.', count: 2 },
}
for (const [what, { text, count }] of Object.entries(texts)) {
  test(`${what} can be drawn block by block`, () => {
    const blocks = markdownBlocks(text)
    // Joining the blocks adds line breaks that the whole text may not have, so runs of them count
    // as one.
    const squeeze = (html: string) => html.replace(/\n+/g, '\n').trim()
    assert.equal(squeeze(blocks.map(draw).join('\n')), squeeze(draw(text)))
    // Without the count, a text that was never cut would pass as well.
    assert.equal(blocks.length, count)
  })
}

test('a block of code is read whether it has ended or not', () => {
  // The end may be missing, half written or whole, and none of it may show up as code.
  for (const end of ['', '``', '```']) {
    assert.deepEqual(codeOfBlock(`\`\`\`js x\na\n${end}`), { language: 'js', code: 'a\n' })
  }
  // Backticks do not close a fence of tildes, so they remain part of the code.
  assert.deepEqual(codeOfBlock('~~~\na\n```'), { language: undefined, code: 'a\n```' })
  assert.deepEqual(codeOfBlock('```py'), { language: 'py', code: '' })
  // The second text stays one block because of its definition. It begins with a fence, but more
  // follows its end, so it is not code alone.
  for (const text of ['a ```b```', '```\na\n```\n\nSee [b].\n\n[b]: /c']) assert.equal(codeOfBlock(text), undefined)
})
