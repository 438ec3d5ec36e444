/*
 * Starts a thread whose module throws at once, and checks that it exits with code 1 while its
 * error, for which the test adds no listener, does not bring down the process.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startThread } from './start-thread.ts'

test('a thread that fails when nobody waits for it any more leaves the app alone', async () => {
  const thread = startThread(new URL('data:text/javascript,throw new Error("Its files are gone")'))
  const exitCode = await new Promise((resolve) => thread.once('exit', resolve))
  assert.equal(exitCode, 1)
})
