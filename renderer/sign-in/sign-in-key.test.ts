/*
 * Feeds `loadSignInKey` one worker response per case and compares the key it finds; a null result
 * reads as undefined through `?.`, which matches the cases that name no key.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { loadSignInKey } from './sign-in-key.ts'

/**
 * The failure carries a good key, so it shows that the status counts before the body.
 */
const answers = [
  { what: 'a key', answer: Response.json({ clerkPublishableKey: ' pk_1 ' }), key: 'pk_1' },
  { what: 'no key', answer: Response.json({ clerkPublishableKey: '  ' }) },
  { what: 'a failure', answer: Response.json({ clerkPublishableKey: 'pk_1' }, { status: 500 }) },
  { what: 'a web page', answer: new Response('<html>') },
]
for (const { what, answer, key } of answers) {
  test(`users can${key ? '' : 'not'} sign in when the worker answers with ${what}`, async () => {
    const link = new FakePageLink()
    link.answer('auth:get-config', () => ({ workerBaseUrl: 'http://worker' }))
    const { auth } = createTarvioBridge(link)
    assert.equal((await loadSignInKey({ auth, fetch: async () => answer }))?.publishableKey, key)
  })
}
