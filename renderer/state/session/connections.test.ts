import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ConnectorState, PipedreamAccount } from '../../../window-bridge/connectors.ts'
import { openOverlay, settled } from './session-fixture.ts'

const service = (id: string, connected = false) =>
  ({ id, connected, accessToken: null, refreshToken: null, connectedAt: null, tokenExpiresAt: null }) as ConnectorState

/** A page whose user has connected these apps at Pipedream. */
function openConnections(...slugs: string[]) {
  // Only Trello is in the list of apps, so any other app has to get its name from its id.
  const overlay = openOverlay({ 'pipedream:list-apps': [{ name_slug: 'trello', name: 'Trello' }] })
  const { link, store } = overlay
  const worker = {
    accounts: slugs.map((slug, at): PipedreamAccount => ({ id: `a${at}`, app_slug: slug })),
    down: false,
  }
  // While `down` is set the answer is null instead of a list, which a sync must not take for "no
  // accounts".
  link.answer('pipedream:list-connected', () => (worker.down ? null : worker.accounts))
  link.answer('pipedream:disconnect', (id) => {
    if (!worker.down) worker.accounts = worker.accounts.filter((account) => account.id !== id)
    return !worker.down
  })
  link.answer('tarvio:disconnect-connector', (id) => service(id as string))
  store.getState().hydrateConnectors([service('gmail'), service('slack')])
  const connected = () => {
    const { connectors } = store.getState()
    return connectors.flatMap(({ id, connected }) => (connected ? id : [])).join(' ')
  }
  // The spread gives tests the actions to call directly, but its state fields are a snapshot;
  // `connected` therefore reads the store anew each time.
  return { ...overlay, ...store.getState(), worker, connected }
}

test('what Pipedream connects stays connected when the main process tells of its own, or nobody can be asked', async () => {
  const { syncPipedreamConnectors, hydrateConnectors, store, worker, connected } = openConnections(
    'gmail',
    'slack_v2',
    'trello',
    'rare_app',
  )
  await syncPipedreamConnectors()
  // The main process reports both as not connected, yet Pipedream's last word must keep them
  // connected.
  hydrateConnectors([service('gmail'), service('slack')])
  worker.down = true
  await syncPipedreamConnectors()
  assert.equal(connected(), 'gmail slack pd:trello pd:rare_app')
  const names = store.getState().connectors.map(({ displayName }) => displayName)
  // The first two come from the main process, whose states carry no name here. Trello is named by
  // the list of apps, and `rare_app` by its prettified id.
  assert.deepEqual(names, [undefined, undefined, 'Trello', 'Rare App'])
})

test('a service needs the user again once Pipedream has no working account of it', async () => {
  const { syncPipedreamConnectors, store, worker } = openConnections('slack', 'slack_v2', 'trello')
  const stale = () => store.getState().connectors.flatMap(({ id, health }) => (health === 'stale' ? id : []))
  worker.accounts = worker.accounts.map((account) => ({ ...account, healthy: false }))
  await syncPipedreamConnectors()
  assert.deepEqual(stale(), ['slack', 'pd:trello'])
  // One working account is enough: `slack` and `slack_v2` share the id `slack`, so the healthy
  // second one clears it, while Trello stays stale.
  worker.accounts = worker.accounts.map((account) => ({ ...account, healthy: account.app_slug === 'slack_v2' }))
  await syncPipedreamConnectors()
  assert.deepEqual(stale(), ['pd:trello'])
})

test('what the user disconnects shows so at once, and every account of it is gone', async () => {
  const { syncPipedreamConnectors, disconnectConnector, hydrateConnectors, worker, connected } = openConnections(
    'slack',
    'slack_v2',
    'gmail',
    'trello',
  )
  // Gmail is now connected on both sides, so disconnecting it has to reach both.
  hydrateConnectors([service('gmail', true)])
  await syncPipedreamConnectors()
  const late = syncPipedreamConnectors() // is answered with what was there before
  const done = Promise.all(['slack', 'gmail', 'pd:trello'].map(disconnectConnector))
  // Checked before anything is awaited: the list has to change in the same turn as the call.
  assert.equal(connected(), '')
  await Promise.all([late, done])
  assert.deepEqual([connected(), worker.accounts], ['', []])

  // An account listed by a sync that starts after the cut counts as a new connection and lifts the
  // user's disconnect.
  worker.accounts = [{ id: 'new', app_slug: 'gmail' }]
  await syncPipedreamConnectors()
  assert.equal(connected(), 'gmail')
})

test('what could not be cut off shows as connected again', async () => {
  const { syncPipedreamConnectors, disconnectConnector, worker, connected } = openConnections('gmail', 'trello')
  await syncPipedreamConnectors()
  // The services go down only after the sync, so the store knows of connections that it can no
  // longer remove.
  worker.down = true
  const done = Promise.all(['gmail', 'pd:trello'].map(disconnectConnector))
  assert.equal(connected(), '')
  await done
  await settled()
  assert.equal(connected(), 'gmail pd:trello')
})
