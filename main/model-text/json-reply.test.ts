/*
 * Feeds `parseJsonReply` with replies as models write them, and with very long broken ones that
 * would expose a search that starts over too often.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isRecord } from '../../window-bridge/shapes.ts'
import { parseJsonReply } from './json-reply.ts'

const verdict = { status: 'fail' }
/**
 * Undefined means that nothing may be found. The twenty sources don't use up the limit of ten, as
 * each `[1]` can be read.
 */
const replies: [what: string, reply: string, record: object | undefined][] = [
  [
    'in a fence, between words',
    'Here [as asked] it is:\n```json\n{"status":"fail"}\n```\nTell me {if} I can help!',
    verdict,
  ],
  ['with comments', '{\n  "status": "fail", // not "pass"\n  /* {} */\n}', verdict],
  ['with a comma too many and line breaks in a text', '{"html":"<p>//a,\n\t}\\"</p>",}', { html: '<p>//a,\n\t}"</p>' }],
  ['behind a list', '["{"] {"status":"fail"}', verdict],
  ['behind many sources', `Sources: ${'[1] '.repeat(20)}{"status":"fail"}`, verdict],
  ['that breaks off', 'So: {"inner":{"status":"fail"},"html":"<p>', undefined],
  ['that is none', "I am sorry, I can't help with that :-{", undefined],
]
test('JSON is found in whatever a model writes around and into it', () => {
  for (const [what, reply, record] of replies) assert.deepEqual(parseJsonReply(reply, isRecord), record, what)
})

test('a model that repeats itself holds nothing up', () => {
  // The limit on unreadable values doesn't stop the row of `[]`, as each one parses: that search
  // goes through all 100,000 to the end.
  const endless = ['{', '{"', '[]', '{"a\\"', '/*"', '{}{"a":"\\"', ',', '{"a":1,'].map((part) => part.repeat(100_000))
  for (const reply of endless)
    assert.equal(
      parseJsonReply(reply, (value) => value === 1),
      undefined,
    )
})
