/*
 * Checks that quotes and backslashes in a name are escaped for AppleScript, so that a name holding
 * script code stays one piece of text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { quoteForAppleScript } from './apple-script.ts'

test('no name of an application ends the text in which it stands', () => {
  // In the last name the leading \" becomes \\\": an escaped backslash, then an escaped quote.
  // Were the quotes escaped first, their new backslashes would be doubled too and the text would
  // end early.
  const names = {
    Notes: '"Notes"',
    'a "b"': '"a \\"b\\""',
    '\\" & (do shell script "id")': '"\\\\\\" & (do shell script \\"id\\")"',
  }
  for (const [name, quoted] of Object.entries(names)) assert.equal(quoteForAppleScript(name), quoted)
})
