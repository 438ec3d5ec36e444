/*
 * Sends sign-in callbacks through a fake link into the real bridge and counts what reaches the
 * page's handler. Each case is either delivered without a warning or dropped with exactly one; a
 * further test covers a callback that precedes its listener.
 */
import assert from 'node:assert/strict'
import test, { mock } from 'node:test'
import { FakePageLink } from '../test/fakes/page-link.ts'
import { createTarvioBridge } from './tarvio-bridge.ts'

/**
 * Keeps the output quiet and counts the warnings. All cases share it, hence the reset before each
 * push.
 */
const warn = mock.method(console, 'warn', () => {})

const callbacks = [
  { callback: { url: 'tarvio://auth-callback', params: null }, delivered: true },
  { callback: { url: 'tarvio://auth-callback', params: { code: 'x' } }, delivered: true },
  { callback: { url: 'tarvio://auth-callback', params: { code: 1 } }, delivered: false },
  { callback: { url: '', params: {} }, delivered: false },
]
for (const { callback, delivered } of callbacks) {
  test(`a sign-in callback ${JSON.stringify(callback)} is ${delivered ? 'delivered' : 'dropped'}`, () => {
    const link = new FakePageLink()
    const received = mock.fn()
    createTarvioBridge(link).auth.onCallback(received)
    warn.mock.resetCalls()
    link.push('auth:callback', callback)
    assert.equal(received.mock.callCount(), delivered ? 1 : 0)
    assert.equal(warn.mock.callCount(), delivered ? 0 : 1)
  })
}

test('a sign-in callback that comes before anybody listens is delivered once', () => {
  const link = new FakePageLink()
  const { auth } = createTarvioBridge(link)
  link.push('auth:callback', { url: 'tarvio://auth-callback' })
  const received = mock.fn()
  auth.onCallback(received)
  // The first listener has used up the kept callback, so the second gets nothing and the count
  // stays 1.
  auth.onCallback(received)
  assert.equal(received.mock.callCount(), 1)
})
