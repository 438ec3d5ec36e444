/*
 * Holds the exact input and output of `normalizeLlmOutput`, called directly, so nothing that only
 * looks damaged has been set aside first. Each row of the table becomes one test; the two tests
 * below it cover a missing text and `repairRunOnSentences`, which runs on the result. Some rows
 * therefore expect what `repairModelText` does not give: `docs.example.com` is parted here and
 * stays whole there.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeLlmOutput } from './normalize-llm-output.ts'
import { repairRunOnSentences } from './repair-run-on-sentences.ts'

/**
 * Before the second period of `docs.example.com` stands `docs.example`, which holds a period
 * itself and so passes for no host name: both periods get a space. `**Next**` is joined without
 * one because `attachesToPrevious` counts a star among the closing marks. The last row has `$&` in
 * its code, which a plain replacement string would expand.
 */
const repairs: [what: string, written: string, repaired: string][] = [
  ['sentences are parted', 'done.Next step', 'done. Next step'],
  ['commas and semicolons get their space', 'a,b;c', 'a, b; c'],
  ['abbreviations stay', 'e.g.this', 'e.g.this'],
  ['host names stay', 'See example.com today', 'See example.com today'],
  ['other names are taken for sentences', 'Open config.json now', 'Open config. json now'],
  ['also host names of three parts', 'docs.example.com', 'docs. example. com'],
  ['an e-mail address stays after its @', 'ada@mail.example.org', 'ada@mail.example.org'],
  ['clock times close up', 'at 10: 30 PM', 'at 10:30 PM'],
  ['other times stay', 'at 10: 30', 'at 10: 30'],
  ['bold words get spaces outside', 'word**bold**next', 'word **bold** next'],
  ['and none inside', 'a ** bold **', 'a **bold**'],
  ['a bold mark without a partner shows', '**a** and **b', '**a** and \\*\\*b'],
  ['dashes are typeset', 'a --- b, x--y, a -- b', 'a — b, x–y, a -- b'],
  ['but not in tables', '| a--b | c |', '| a--b | c |'],
  ['typographic bullets become a list', '• one\n• two', '* one\n* two'],
  ['numbers with a parenthesis too', '1) first\n2) second', '1. first\n2. second'],
  [
    'an enumeration in a sentence becomes a list',
    'Options: see below 1) First 2) Second',
    'Options: see below\n\n1. First\n\n2. Second',
  ],
  ['whatever the number means', 'version 2. The end', 'version\n\n2. The end'],
  ['table rows find together', '| a | b |\n\n| 1 | 2 |', '| a | b |\n| 1 | 2 |'],
  ['a plain paragraph becomes one line', 'Intro:\n- one\n- two', 'Intro: - one - two'],
  ['a list stays a list', 'Intro:\n\n- one\n- two', 'Intro:\n\n- one\n- two'],
  ['code on the next line joins its paragraph', 'Run\n```\na.b\n```', 'Run ```\na.b\n```'],
  ['a torn sentence is joined', 'Bread,\n\nand more', 'Bread, and more'],
  ['its punctuation without a space', 'Wait\n\n...', 'Wait...'],
  ['and bold text', 'Done.\n\n**Next** step', 'Done.**Next** step'],
  ['a colon ends a paragraph', 'Steps:\n\nFirst do this', 'Steps:\n\nFirst do this'],
  ['code stays as it is', 'Use `a.b,c`.\n\n```\nx--y.Then\n\n\n$&\n```', 'Use `a.b,c`.\n\n```\nx--y.Then\n\n\n$&\n```'],
]

for (const [what, written, repaired] of repairs) {
  test(what, () => assert.equal(normalizeLlmOutput(written), repaired))
}

test('a missing text is an empty one', () => assert.equal(normalizeLlmOutput(undefined), ''))

// A digit after the period starts a sentence here, while `normalizeLlmOutput` parts only before
// letters. `a.B` would be parted too, were it not behind a placeholder.
test('run-on sentences are parted, but not in code', () => {
  assert.equal(repairRunOnSentences('Step one.2 files changed `a.B`'), 'Step one. 2 files changed `a.B`')
})
