/*
 * Feeds Python code in small steps to one `ColouredText` and compares the outcome with a fresh one
 * that reads it all at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { languages } from '@codemirror/language-data'
import { ColouredText } from './coloured-text.ts'

const unit = 'def total(prices):\n    """Adds\n    them up."""\n    return sum(prices)  # in euros\n\n'

test('code that grows ends with the colours that it would have at once, and lines that are done stay', async () => {
  const python = await languages.find(({ name }) => name === 'Python')!.load()
  const code = unit.repeat(20)
  const growing = new ColouredText(python.language.parser)
  const early = growing.read(code.slice(0, 1_000))[3]
  for (let end = 1_000; end <= code.length; end += 7) growing.read(code.slice(0, end))
  const lines = growing.read(code)
  // It must be the same object, not an equal one, since drawing skips lines by identity.
  assert.equal(lines[3], early)
  assert.deepEqual(lines, new ColouredText(python.language.parser).read(code))
  assert.equal(lines.map((line) => line.map(({ text }) => text).join('')).join('\n'), code)
  assert.deepEqual(
    lines[0]!.filter(({ colour }) => colour),
    [
      { text: 'def', colour: 'keyword' },
      { text: 'total', colour: 'function' },
    ],
  )
})
