/*
 * Moves a fake clock and a fake account by hand to show when `ConnectedApps` answers from its
 * cache, when it fetches again and whose apps it shows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createAttempt } from './attempt.ts'
import { ConnectedApps } from './connected-apps.ts'

test('agents get the apps of the mounted account at once, from a list that is renewed behind their back', async () => {
  let account = 'a'
  let time = 0
  const fetched: string[] = []
  const apps = new ConnectedApps({
    connectorManager: {
      listStates: () => [
        { id: 'slack', connected: true },
        { id: 'notion', connected: false },
      ],
    },
    pipedreamApps: {
      async getConnectedPipedreamApps(accountId) {
        fetched.push(accountId)
        return ['slack', `app of ${accountId}`]
      },
    },
    getCurrentAccountId: () => account,
    now: () => time,
    attempt: createAttempt(() => {}),
  })

  await apps.refresh()
  // Exactly the maximum age still counts as fresh; one millisecond more starts a fetch.
  time = 10_000
  assert.deepEqual(apps.list(), ['slack', 'app of a'])
  assert.deepEqual(fetched, ['a'])

  time = 10_001
  apps.list()
  assert.deepEqual(fetched, ['a', 'a'])

  account = 'b'
  // The cache still holds the apps of account a, so only the connector is listed until the new
  // fetch is done.
  assert.deepEqual(apps.list(), ['slack'])
  await new Promise(setImmediate)
  assert.deepEqual(apps.list(), ['slack', 'app of b'])
})
