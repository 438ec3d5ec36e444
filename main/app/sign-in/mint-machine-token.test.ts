/*
 * Hands `mintMachineToken` ready-made worker answers in place of fetch and compares the error it
 * names for each.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mintMachineToken } from './mint-machine-token.ts'

const json = (body: object, status = 200, headers = {}) => Response.json(body, { status, headers })

/**
 * "not a code" contains spaces and is left out of the error, while "expired" passes. The body
 * "secret" must not be quoted in any message, whatever the status.
 */
const answers = [
  { answer: json({ error: 'not a code' }, 401, { 'x-request-id': 'abc' }), error: 'Worker returned 401 request=abc' },
  {
    answer: json({ error: 'expired' }, 401, { 'cf-ray': 'r-1' }),
    error: 'Worker returned 401 code=expired request=r-1',
  },
  { answer: new Response('secret', { status: 500 }), error: 'Worker returned 500' },
  { answer: new Response('secret'), error: 'Invalid JSON from worker: the answer cannot be parsed' },
  { answer: json({ token: '' }), error: 'Worker response missing `token` field' },
]
for (const { answer, error } of answers) {
  test(`the worker's answer gives: ${error}`, async () => {
    const minted = await mintMachineToken({ sessionJwt: 'a.b.c', workerBaseUrl: 'http://worker' }, async () => answer)
    assert.equal(minted.ok ? '' : minted.error, error)
  })
}
