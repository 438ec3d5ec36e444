/*
 * Runs followMainProcess against a fake bridge with real stores, to see that first answers and
 * later pushes both reach them. startPage wires everything up and waits for the first answers;
 * after that a test pushes events over the link or changes an answer, and reads the stores.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { openOverlay, settled } from '../state/session/session-fixture.ts'
import { createThemeStore } from '../state/theme-store.ts'
import { followMainProcess } from './follow-main-process.ts'

const gmail = {
  id: 'gmail',
  connected: false,
  accessToken: null,
  refreshToken: null,
  connectedAt: null,
  tokenExpiresAt: null,
}

/**
 * answers maps a channel's name to what the main process replies on it.
 */
async function startPage(answers: Record<string, unknown>) {
  const overlay = openOverlay(answers)
  const root = { classList: { toggle: () => true }, style: { setProperty() {} } }
  // The stored mode is 'system', so the theme follows what the main process says. root stands in
  // for the page's element, which Node does not have.
  const theme = createThemeStore({ storage: () => ({ getItem: () => '{"themeMode":"system"}', setItem() {} }), root })
  followMainProcess({ tarvio: overlay.tarvio, sessions: overlay.store, theme })
  // The first questions are asked without waiting, so their answers have to settle before a test
  // looks.
  await settled()
  return { ...overlay, theme, state: overlay.store.getState }
}

test('the overlay knows what the main process knows, and hears of every change', async (t) => {
  // followMainProcess starts an interval that it does not clear; a real one would keep the test
  // process alive.
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  const { link, state, theme, shown } = await startPage({
    'tarvio:get-theme': { isDark: false },
    'tarvio:get-connector-states': [gmail],
    'tarvio:list-orbs': [{ id: 'clock' }],
  })
  assert.equal(theme.getState().isDark, false)
  assert.deepEqual(state().connectors, [gmail])

  link.push('tarvio:connector-oauth-result', 'gmail', { success: true, connector: { ...gmail, connected: true } })
  assert.equal(state().connectors[0]?.connected, true)
  // Orbs start enabled, so this turns the clock off. The update that follows must not turn it on
  // again.
  state().toggleOrb('clock')
  link.push('tarvio:orb-updated', { id: 'clock' })
  assert.equal(state().installedOrbs[0]?.enabled, false)
  link.push('tarvio:main-chat-system-message', { agentName: 'Scout', content: 'The report is there.' })
  assert.deepEqual(shown(), ['system: [Scout] The report is there.'])
  assert.equal(state().tabs[0]?.hasUnread, true)
})

test('a shared browser tab that was closed drops out, but not while the browser gives no answer', async (t) => {
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  // The browser answers, but with an error in place of tabs, so the shared tab has to stay.
  const { link, state } = await startPage({ 'dori:chrome-list-tabs': { error: 'No extension', code: 'disconnected' } })
  state().toggleTabContext({ tabId: 1, url: 'https://example.com/', title: 'Example' })
  await settled()
  assert.equal(state().selectedTabContexts.length, 1)
  // An empty list is a real answer: the next check, one interval of five seconds later, drops the
  // tab.
  link.answer('dori:chrome-list-tabs', () => ({ tabs: [] }))
  mock.timers.tick(5_000)
  await settled()
  assert.equal(state().selectedTabContexts.length, 0)
})
