/*
 * Checks the four finders of run-traces.ts against tables that pair a text with what should be
 * found in it. A single test walks the tables and hands each text to the assertion as its message,
 * so a failure shows its row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findArtifactPaths, findOpenQuestions, findReviewFeedback, findUrls } from './run-traces.ts'

/**
 * The bare scheme is left once the dots are stripped and fails for want of a host; the last
 * address has 2,018 characters, over the limit of 2,000.
 */
const urls: [text: string, urls: string[]][] = [
  ['See https://a.example/x?y=1. Or (http://b.example)!', ['https://a.example/x?y=1', 'http://b.example']],
  ['{"text":"https://a.example/x\\nNext \\"https://b.example\\""}', ['https://a.example/x', 'https://b.example']],
  ['https://... HTTPS://A.EXAMPLE ftp://c.example', []],
  [`https://a.example/${'x'.repeat(2_000)}`, []],
]
/**
 * "/workspace/f.md" has no folder in front, "x/a" does not begin with a slash, and endings match
 * in lower case only.
 */
const paths: [text: string, paths: string[]][] = [
  ['/a/workspace/b.md', ['/a/workspace/b.md']],
  ['(/a/b/workspace/c/d.e.txt), /workspace/f.md x/a/workspace/g.md', ['/a/b/workspace/c/d.e.txt']],
  ['{"a":"/a/workspace","b":"/b/workspace/c","d":"/d/workspace/e (1).pdf"}', []],
  ['"/a/workspace/b.jsonl" "/a/workspace/c.MD" "/a/workspace/d.json"', ['/a/workspace/d.json']],
]
const questions: [text: string, questions: string[]][] = [
  ['- Which <b>company</b> is it?\nIs it good?\nWhat now? Nothing.', ['- Which company is it?']],
  [`${'word '.repeat(200)}which client?`, [`${'word '.repeat(200)}which client?`.slice(-500)]],
]
/**
 * "Three" closes the list, so "- Four" is lost.
 */
const remarks: [text: string, remarks: string[]][] = [
  ['Review feedback:\n- One\n- Two\nThree\n- Four', ['One', 'Two']],
  ['Rejected by your reviewer with feedback:\n  Too long <br>', ['Too long']],
  [
    'rejected by your reviewer with feedback: Good.\n\nBut fix:\n\n1. Names\n2. Dates\n\nWhat you handed in:\nRolls',
    ['Good. But fix: 1. Names 2. Dates'],
  ],
  [' feedback: short\n- was Rejected\n-rejected\n- rejecting', ['feedback: short', '- was Rejected']],
]

test('the texts of a run tell of addresses, files, questions and reviews', () => {
  for (const [text, found] of urls) assert.deepEqual([...findUrls([text])], found, text)
  for (const [text, found] of paths) assert.deepEqual([...findArtifactPaths([text])], found, text)
  for (const [text, found] of questions) assert.deepEqual([...findOpenQuestions(text)], found, text)
  // Without a rejection the finder still returns an empty string in its place, hence the filter.
  for (const [text, found] of remarks) assert.deepEqual(findReviewFeedback(text).filter(Boolean), found, text)
})
