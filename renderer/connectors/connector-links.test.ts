/*
 * Drives the store of connector links against a session fixture whose bridge answers from a table,
 * with timers mocked so that minutes of polling or waiting pass in one tick. A test overrides the
 * answers that matter to it, calls a function of the store, then reads what was sent on a channel
 * or what the store holds. The functions are taken from the state once, while `links()` reads the
 * state anew, so values that change have to be read through `links()`.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { findConnector } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { openOverlay, settled } from '../state/session/session-fixture.ts'
import { createConnectorLinks } from './connector-links.ts'

const notion = findConnector('notion')!
const linkUrl = 'https://pipedream.com/_static/connect.html?token=t&connectLink=true'

/**
 * The timers are mocked before the store can start one, since its polls and its waiting limit use
 * the global functions. Entries in `answers` are spread last and so replace the defaults.
 */
function openLinks(t: { after(run: () => void): void }, answers: Record<string, unknown> = {}) {
  mock.timers.enable({ apis: ['setInterval', 'setTimeout'] })
  t.after(() => mock.timers.reset())
  const overlay = openOverlay({
    'pipedream:connect-token': { token: 't', expires_at: '', connect_link_url: '' },
    'tarvio:open-external': true,
    'tarvio:open-connector-oauth': true,
    ...answers,
  })
  const useConnectorLinks = createConnectorLinks({ bridge: overlay.tarvio, sessions: overlay.store })
  return { ...overlay, ...useConnectorLinks.getState(), links: useConnectorLinks.getState }
}

test('a service is connected in the browser, and for two minutes the page looks whether it was', async (t) => {
  const { connectService, connectApp, sentOn, links } = openLinks(t)
  // Not awaited yet, so that the next click falls while `opening` is still `notion`.
  const connecting = connectService(notion)
  await connectApp('trello') // a click too many
  assert.equal(links().opening, 'notion')
  await connecting
  assert.deepEqual(sentOn('tarvio:open-external'), [[`${linkUrl}&app=notion`]])
  // An hour would hold 1,200 looks at one per 3 seconds, but the poll ends with its 40th.
  mock.timers.tick(3_600_000)
  assert.equal(sentOn('pipedream:list-connected').length, 40)
  assert.equal(links().opening, null)
})

test('a worker that gives the browser nothing to open leaves it to the sign-in of Tarvio itself', async (t) => {
  const { connectService, connectApp, sentOn } = openLinks(t, { 'pipedream:connect-token': null })
  await connectService(notion)
  await connectApp('google_drive')
  // Ten seconds would hold three looks of a service poll or five of an app poll, so a poll started
  // by mistake would show.
  mock.timers.tick(10_000)
  assert.deepEqual(sentOn('tarvio:open-connector-oauth'), [['notion'], ['drive']])
  assert.equal(sentOn('pipedream:list-connected').length, 0)
})

test('an access that only Pipedream can renew is renewed there', async (t) => {
  // Since the own sign-in answers false, `notion` falls through to the page, while `pd:trello`
  // goes there directly under its bare slug.
  const { renew, sentOn } = openLinks(t, { 'tarvio:open-connector-oauth': false })
  await renew('notion')
  await renew('pd:trello')
  assert.deepEqual(sentOn('tarvio:open-external'), [[`${linkUrl}&app=notion`], [`${linkUrl}&app=trello`]])
})

test('somebody whose browser cannot be opened reads why, until the next try', async (t) => {
  for (const refusal of [{ 'pipedream:connect-token': null }, { 'tarvio:open-external': false }]) {
    const { connectService, connectApp, links } = openLinks(t, { 'tarvio:open-connector-oauth': false, ...refusal })
    for (const connect of [() => connectService(notion), () => connectApp('trello')]) {
      const connecting = connect()
      // The failure left by the connect before is cleared synchronously, before the first await.
      assert.equal(links().failure, null)
      await connecting
      assert.match(links().failure!, /can’t be connected now/)
    }
    // The next round enables the mocked timers again, which Node refuses while they are still
    // enabled.
    mock.timers.reset()
  }
})

test('a sign-in that ends without an access says why', async (t) => {
  const { signIn, link, links } = openLinks(t)
  link.answer('tarvio:open-connector-oauth', () => {
    // The result comes in before the call has answered. The true answer that follows must leave
    // its message standing.
    link.push('tarvio:connector-oauth-result', 'gmail', { success: false, error: 'OAuth server: the port is taken' })
    return true
  })
  await signIn('gmail')
  assert.equal(links().failure, 'Gmail could not be connected: OAuth server: the port is taken')
})

test('the browser is waited for until the user has answered there, or for a minute', async (t) => {
  const { connectService, link, links, store } = openLinks(t)
  const waiting = () => [...links().awaitingBrowser].join(' ')
  link.push('tarvio:mcp-auth-required', { serverId: 'custom:1' })
  await connectService({ ...notion, mcpServerUrl: 'https://mcp.notion.com' })
  assert.equal(waiting(), 'custom:1 notion')
  link.push('tarvio:mcp-auth-complete', { serverId: 'custom:1' })
  assert.equal(waiting(), 'notion')
  // A connected entry in the list ends the waiting without any event from the MCP server.
  store.getState().hydrateConnectors([{ id: 'notion', connected: true } as ConnectorState])
  assert.equal(waiting(), '')
  link.push('tarvio:mcp-auth-required', { serverId: 'custom:2' })
  mock.timers.tick(60_000)
  assert.equal(waiting(), '')
  await settled()
})
