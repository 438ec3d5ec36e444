/*
 * Runs whole answers through parseThinking and single blocks through extractSuggestionItems. The
 * expected results of the first are partial, so a field that a case leaves out is not checked
 * there.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseThinking } from './parse-thinking.ts'
import { extractSuggestionItems } from './suggestions.ts'

const fence = '```'
/**
 * Code is shielded before tags are looked for, which is why quoted tags come back as text. Where a
 * fence within the reasoning hides its end tag, the block seems open although the raw text closes
 * it, and the answer is then read again without shielding. The 100,000 repeats would make a
 * pattern that backtracks badly stand out by its running time. Of the four suggestions in one case
 * three remain, since the parser cuts the list at MAX_SUGGESTIONS.
 */
const answers = [
  {
    what: 'reasoning is apart from the answer',
    written: '<think>plan</think>Answer',
    read: { thinking: ['plan'], visible: 'Answer', thinkingInProgress: false },
  },
  {
    what: 'in either spelling of its tags',
    written: '<THINKING> a </think>b</think>',
    read: { thinking: ['a'], visible: 'b' },
  },
  {
    what: 'reasoning that is still being written is no answer',
    written: 'Answer<think>still going',
    read: { thinking: [], visible: 'Answer', thinkingInProgress: true, openThought: 'still going' },
  },
  {
    what: 'tags in code are text',
    written: `Write \`<think>\` or\n\n${fence}\n<suggestions>\n</think>`,
    read: { thinking: [], visible: `Write \`<think>\` or\n\n${fence}\n<suggestions>\n</think>`, suggestions: [] },
  },
  {
    what: 'reasoning that ends within code does not swallow the answer',
    written: `<think>Try ${fence}js\nx</think>Look:\n\n${fence}js\ny\n${fence}`,
    read: { thinking: [`Try ${fence}js\nx`], visible: `Look:\n\n${fence}js\ny\n${fence}` },
  },
  {
    what: 'a model that has lost its way holds nobody up',
    written: `${'<think>'.repeat(100_000)}</think>Answer<suggestion${' '.repeat(100_000)}`,
    read: { visible: `Answer<suggestion` },
  },
  {
    what: 'suggestions are apart from the answer',
    written: 'Pi is 3.14.\n\n< Sugges tions >\n1. "Why?"\n- 3 ideas for dinner\n• c\n- d\n</ suggestion >',
    read: { visible: 'Pi is 3.14.', suggestions: ['Why?', 'ideas for dinner', 'c'] },
  },
  {
    what: 'suggestions that are still being written do not show',
    written: 'Answer\n<suggestions>\nWhat',
    read: { visible: 'Answer', suggestions: [] },
  },
  {
    what: 'a tag with an attribute is no suggestion tag',
    written: '<suggestions a="1">x',
    read: { visible: '<suggestions a="1">x', suggestions: [] },
  },
]

for (const { what, written, read } of answers) {
  test(what, () => assert.partialDeepStrictEqual(parseThinking(written), read))
}

test('suggestions on one line are told apart by their beginnings', () => {
  assert.deepEqual(extractSuggestionItems('What is X? How does Y work? Tell me more'), [
    'What is X?',
    'How does Y work?',
    'Tell me more',
  ])
  // Here the line breaks do the separating: a capitalised "Open" or "How" in the middle of a
  // suggestion must not split it.
  const lines = ['Is there an Open Source one?', 'Show me How to begin']
  assert.deepEqual(extractSuggestionItems(lines.join('\n')), lines)
})

test('a suggestion is a plain text', () => {
  // Only marks of emphasis go. The stars in 2*3*4 stand between digits and the dollar signs frame
  // a formula, so both stay.
  const written = '1. **Pricing**: *what* is it?\n- **Why?**\n- What is 2*3*4 or $x^2$?'
  assert.deepEqual(extractSuggestionItems(written), ['Pricing: what is it?', 'Why?', 'What is 2*3*4 or $x^2$?'])
})
