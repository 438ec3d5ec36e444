/*
 * Checks how run outputs are judged: two tests compare fixed texts with the patterns, and the last
 * builds a transcript in a temporary folder to see which text is picked.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { looksLikeHumanizedCliError, looksLikeNoUpdateRunOutput, pickBestAssistantText } from './run-outputs.ts'

/**
 * Near misses sit beside the matches: "reported" fails at the word boundary, and the last row has
 * 21 + 480 = 501 characters, one over the limit.
 */
const outputs: [output: string, isNoUpdate: boolean][] = [
  ['Nothing new to report.', true],
  ['Nothing new to reported', false],
  ['All pending items are  waiting on\nthe user.', true],
  ['I am waiting for user input, so I am ending silently.', true],
  ['I am waiting for user input.', false],
  ['(scheduled run completed without output)', true],
  ['The scheduled run completed without output', false],
  ['', false],
  [`Nothing new to report${'.'.repeat(480)}`, false],
]
test('an output that says that there was nothing to do is told from one with news', () => {
  for (const [output, isNoUpdate] of outputs) assert.equal(looksLikeNoUpdateRunOutput(output), isNoUpdate, output)
})

test('the failure of a coding CLI is known by its opening', () => {
  assert.ok(looksLikeHumanizedCliError("Claude Code couldn't reach the network — check your internet connection."))
  assert.ok(!looksLikeHumanizedCliError('Claude Code is installed.'))
})

test('the best that an agent has said stands for a run that ends with a mere "Done."', (t) => {
  const agentDir = mkdtempSync(join(tmpdir(), 'outputs-'))
  t.after(() => rmSync(agentDir, { recursive: true }))
  const pick = () => pickBestAssistantText(agentDir, 'Done.', (text) => text === 'Acknowledged.')
  // There is no transcripts folder yet, so reading throws and the fallback is returned.
  assert.equal(pick(), 'Done.')
  mkdirSync(join(agentDir, 'transcripts'))
  // The first two have 11 characters each, and a tie keeps the earlier. The third is longer but
  // counts as trivial.
  const lines = ['Blue tulips', 'Red tulips!', 'Acknowledged.'].map((content) =>
    JSON.stringify({ role: 'assistant', content }),
  )
  // The user's line and the broken one must be skipped without losing the others.
  writeFileSync(
    join(agentDir, 'transcripts', 'run-1.jsonl'),
    `${lines.join('\n')}\n{"role":"user","content":"Longer than all"}\nbroken`,
  )
  assert.equal(pick(), 'Blue tulips')
})
