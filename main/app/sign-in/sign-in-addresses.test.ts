/*
 * Checks with tables of addresses which ones count as a sign-in callback, arriving as a `tarvio:`
 * address or through the loopback listener, and which belong to a sign-in provider. For callbacks
 * the tables also fix which parameters survive.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSignInProviderUrl, parseAuthCallbackUrl, parseLoopbackCallbackUrl } from './sign-in-addresses.ts'

/**
 * The name may stand as host or as path, in any case. Unusable values are dropped one by one
 * without rejecting the callback: 1,025 characters is one too many, and a line break or é is not
 * printable ASCII.
 */
const callbacks: { address: string; params: object | null }[] = [
  { address: 'TARVIO://AUTH-CALLBACK?code=x', params: { code: 'x' } },
  { address: 'tarvio:///auth-callback?__clerk_ticket=t&__clerk_db_jwt=j&other=1', params: { ticket: 't', dbJwt: 'j' } },
  { address: 'tarvio://auth-callback', params: {} },
  { address: `tarvio://auth-callback?code=${'x'.repeat(1025)}&state=a%0Ab&__clerk_status=%C3%A9`, params: {} },
  { address: 'tarvio://other?code=x', params: null },
  { address: 'tarvio://', params: null },
  { address: 'https://auth-callback?code=x', params: null },
]

for (const { address, params } of callbacks) {
  test(`${address.slice(0, 60)} is ${params ? 'a sign-in callback' : 'no sign-in callback'}`, () => {
    assert.deepEqual(parseAuthCallbackUrl(address), params && { url: address, params })
  })
}

/**
 * Empty and unknown parameters vanish, and the space is written anew as a plus sign.
 */
const loopbackCallbacks = [
  {
    address: '/auth-callback?code=a%20b&empty=&state=',
    url: 'tarvio://auth-callback?code=a+b',
    params: { code: 'a b' },
  },
  { address: 'http://127.0.0.1:8590/auth-callback', url: 'tarvio://auth-callback', params: {} },
]

test('the loopback listener passes callbacks on as tarvio: addresses, and only those', () => {
  for (const { address, ...callback } of loopbackCallbacks)
    assert.deepEqual(parseLoopbackCallbackUrl(address), callback)
  // Path, port and host must match exactly; the last address starts with two slashes and so names
  // another host.
  for (const address of [
    '/',
    '/auth-callback/',
    'http://127.0.0.1:8591/auth-callback',
    '//evil.example/auth-callback',
  ]) {
    assert.equal(parseLoopbackCallbackUrl(address), null, address)
  }
})

/**
 * A listed name counts only as the whole host or after a dot, and only over https.
 */
const addresses = [
  { address: 'https://accounts.google.com/o/oauth2/auth', provider: true },
  { address: 'https://team.slack.com/', provider: true },
  { address: 'http://github.com/', provider: false },
  { address: 'https://notgithub.com/', provider: false },
  { address: 'https://github.com.evil.example/', provider: false },
  { address: 'github.com', provider: false },
]

for (const { address, provider } of addresses) {
  test(`${address} is ${provider ? 'a' : 'no'} sign-in provider`, () => {
    assert.equal(isSignInProviderUrl(address), provider)
  })
}
