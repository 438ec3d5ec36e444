/*
 * Checks that splitting goes by what stands before the sign, and that the engine's line is cut
 * only where it closes the text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { splitMentions, stripMentionsTrailer } from './mentions.ts'

test('mentions stand at the start of a word', () => {
  const mentioned = splitMentions('@ada. and (#general) not a@b.c, #1 or x@y').filter(({ isMention }) => isMention)
  assert.deepEqual(
    mentioned.map(({ text }) => text),
    ['@ada.', '#general'],
  )
})

test('the line for the engine does not show, wherever else it may be quoted', () => {
  const line = '[TARVIO_MENTIONS: agent:1:Ada, channel:2:general]'
  assert.equal(stripMentionsTrailer(`Hi @Ada\n\n${line}\n`), 'Hi @Ada')
  assert.equal(stripMentionsTrailer(`${line} is odd`), `${line} is odd`)
})
