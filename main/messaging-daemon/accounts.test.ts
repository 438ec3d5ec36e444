/*
 * Connects one account through a store whose every write throws, and checks that the connection is
 * still made and handed out.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ExternalChannelStore } from '../channels/external/external-channel-store.ts'
import { Accounts } from './accounts.ts'
import type { Connector } from './connector.ts'

test('an account is connected also while the disk is full', async (t) => {
  const store = {
    getAccount: () => ({ id: 'telegram:default' }),
    upsertAccount() {
      throw new Error('database or disk is full')
    },
  } as unknown as ExternalChannelStore
  const connector = {
    async run(host, signal) {
      host.connected('Garden bot')
      // Stays pending until the session is closed, as a lasting connection does. Returning at once
      // would make the session run the connector again and again.
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
    },
  } as Connector
  const createConnector = async () => connector
  const accounts = new Accounts({ store, createConnector, receive() {}, now: () => 0, log() {} })
  t.after(() => accounts.close())
  assert.deepEqual(await accounts.connect('telegram:default', false), { ok: true })
  // `connected` was called while the session was being constructed, so this finds the state
  // already set.
  assert.equal(await accounts.whenConnected('telegram:default'), connector)
})
