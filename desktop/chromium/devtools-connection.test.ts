/*
 * Checks the message format and the connection without a browser: two in-memory streams take the
 * place of its pipes. The test reads what the connection sends and writes the replies itself,
 * using the same reader and writer as the connection.
 */
import assert from 'node:assert/strict'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { DevToolsConnection } from './devtools-connection.ts'
import { readMessage, writeMessage } from './devtools-messages.ts'

/**
 * The values sit on the borders of the format. 23 fits into the head and 24 needs four more bytes;
 * -24 is stored as 23 and -25 as 24. 2 ** 31 - 1 is the largest whole number written as such, and
 * 2 ** 31 becomes a double.
 */
const VALUES = {
  texts: ['', '"a"\n', 'é', '这是', 'half of an emoji \ud83d', 'x'.repeat(100_000), '€'.repeat(100_000)],
  numbers: [0, 23, 24, 25, 255, 65_536, 2 ** 31 - 1, 2 ** 31, -1, -24, -25, -(2 ** 31), 0.5, 1e300],
  others: [true, false, null, [], {}, JSON.parse('{"__proto__": {"a": 1}}')],
}

test('messages say the same on the other side of the pipe, in whatever pieces they come', async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()]
  const connection = new DevToolsConnection(toBrowser, fromBrowser)
  const asked = connection.session('page').send('Runtime.evaluate', { ...VALUES, absent: undefined })
  const sent = readMessage(toBrowser.read())
  // `absent` is missing here because the writer skips undefined fields.
  assert.deepEqual(sent, { id: 1, sessionId: 'page', method: 'Runtime.evaluate', params: VALUES })

  const heard: unknown[] = []
  connection.browser.on('Target.targetCreated', (params) => heard.push(params))
  const event = writeMessage({ method: 'Target.targetCreated', params: VALUES })
  const answer = writeMessage({ id: 1, result: VALUES })
  const bytes = Buffer.concat([event, event, answer])
  // An envelope's mark and length take 7 bytes, so the cuts at 1 and 5 split them and 7 falls
  // right behind. Later cuts stop one byte short of an event and inside the envelope of the next.
  const cuts = [0, 1, 5, 7, 8, 1_000, event.length - 1, event.length + 3, 2 * event.length, bytes.length]
  for (const [index, cut] of cuts.slice(1).entries()) fromBrowser.write(bytes.subarray(cuts[index], cut))
  assert.deepEqual(await asked, VALUES)
  assert.deepEqual(heard, [VALUES, VALUES])
  connection.close()
})

test('what Chromium writes is read: envelopes without their middle byte, and bytes as base64', () => {
  // This envelope opens with two bytes instead of three, so the reader must step over six bytes,
  // not seven, before the record.
  const written = Buffer.from('d85a0000000cbf6464617461d643010203ff', 'hex')
  assert.deepEqual(readMessage(written), { data: 'AQID' })
})
