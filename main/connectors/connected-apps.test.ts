/*
 * Takes the cache of Pipedream slugs through one long scenario. The stubs read plain variables, so
 * the test moves the clock, the account and the network by assignment. Later steps build on the
 * cache that earlier ones left, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { createAttempt } from '../app/attempt.ts'
import { ConnectedApps } from './connected-apps.ts'

test('the apps of the mounted account are known at once, from a list that is renewed behind the asker', async () => {
  let account = 'a'
  let time = 0
  let isReachable = true
  const fetched: string[] = []
  const more: string[] = []
  const apps = new ConnectedApps({
    connectorManager: {
      listPublicStates: () =>
        [
          { id: 'slack', connected: true },
          { id: 'notion', connected: false },
        ] as ConnectorState[],
    },
    pipedream: {
      checkPipedreamConfigured: async () => true,
      async getConnectedPipedreamApps() {
        fetched.push(account)
        return isReachable ? ['slack', `app of ${account}`, ...more] : null
      },
    },
    getCurrentAccountId: () => account,
    now: () => time,
    attempt: createAttempt(() => {}),
  })

  let changes = 0
  apps.onChange(() => changes++)
  await apps.refresh()
  await apps.refresh()
  // The first fetch fills a cache whose fetchedAt is still negative infinity, and the second finds
  // the same slugs, so neither is told as a change.
  assert.equal(changes, 0)
  more.push('trello')
  await apps.refresh()
  more.pop()
  await apps.refresh()
  assert.equal(changes, 2)
  fetched.length = 1
  time = 10_000
  assert.deepEqual(apps.list(), ['slack', 'app of a'])
  assert.deepEqual(fetched, ['a'])

  // A list fetched at 0 still counts at an age of exactly 10,000 ms; one more starts a fetch,
  // whose null keeps the old slugs.
  time = 10_001
  isReachable = false
  apps.list()
  await nextTurn()
  assert.deepEqual(fetched, ['a', 'a'])
  assert.deepEqual(apps.list(), ['slack', 'app of a'])

  const answeredLate = apps.refresh()
  account = 'b'
  await answeredLate
  isReachable = true
  assert.deepEqual(apps.list(), ['slack'])
  await nextTurn()
  assert.deepEqual(apps.list(), ['slack', 'app of b'])
})
