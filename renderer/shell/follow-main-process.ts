/** Fills the overlay's stores with what the main process knows, and keeps them in step with what it tells. */
import type { OrbManifest } from '../../window-bridge/orbs.ts'
import { settle } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { SessionStore } from '../state/session-store.ts'
import { followTabEvents } from '../state/tab-events.ts'
import { followTabHealth } from '../state/tab-health.ts'
import type { ThemeStore } from '../state/theme-store.ts'

/**
 * The time between two checks of whether shared tabs and windows still exist.
 */
const SHARED_CHECK_MS = 5_000

type Surroundings = { tarvio: TarvioBridge; sessions: SessionStore; theme: ThemeStore }

/**
 * For as long as the page lives. What cannot be learnt now is brought by the next push. Returns what is to be done when the
 * page goes.
 */
export function followMainProcess({ tarvio, sessions, theme }: Surroundings): () => void {
  // Kept, because it has one more task when the page goes.
  const handOnText = followTabEvents(tarvio, sessions)
  followTabHealth(tarvio, sessions)
  void sessions.getState().registerFirstTab()
  void sessions.getState().reopenOrbOrders()
  followTheme(tarvio, theme)
  followConnections(tarvio, sessions)
  followSharedContexts(tarvio, sessions)
  followOrbs(tarvio, sessions, theme)
  tarvio.onMainChatSystemMessage(({ agentName, content }) =>
    sessions.getState().addSystemMessage(agentName ? `[${agentName}] ${content}` : content, true),
  )
  return () => {
    // Comes before persistAll, so that what it still brings into the store is saved as well.
    handOnText()
    sessions.getState().persistAll()
  }
}

/** Asks quietly, because not every service that can be asked is there in every version of the app. */
async function learn<Told>(asked: Promise<Told>, take: (told: Told) => void) {
  const told = await settle(asked)
  if (told.ok) take(told.value)
  else console.debug('[tarvio]', told.error)
}

function followTheme(tarvio: TarvioBridge, theme: ThemeStore) {
  const { setSystemTheme } = theme.getState()
  void learn(tarvio.getTheme(), ({ isDark }) => setSystemTheme(isDark))
  // The question gives the theme of now, the listener each later change.
  tarvio.onThemeChange(setSystemTheme)
}

function followConnections(tarvio: TarvioBridge, sessions: SessionStore) {
  // Picked out once: the actions stay the same for the life of the store.
  const { hydrateConnectors, setConnectorState, hydrateMcpStatus, applyMcpStatus } = sessions.getState()
  void learn(tarvio.getConnectorStates(), hydrateConnectors)
  void sessions.getState().syncPipedreamConnectors()
  // The first answer and every later push go through the same action.
  tarvio.onConnectorStatesChanged(hydrateConnectors)
  tarvio.onConnectorOAuthResult((connectorId, result) => {
    if (result.success) setConnectorState(result.connector)
    else console.error(`OAuth failed for ${connectorId}: ${result.error}`)
  })
  void learn(tarvio.mcpStatusList(), hydrateMcpStatus)
  tarvio.onMcpStatusChanged(applyMcpStatus)
}

/** What was closed since the user shared it drops out. */
function followSharedContexts(tarvio: TarvioBridge, sessions: SessionStore) {
  const { setChromeBridgeConnected, pruneStaleTabs, pruneDeadWindows } = sessions.getState()
  // Read afresh at each check, because the selection changes all the time.
  const sharedTabs = () => sessions.getState().selectedTabContexts.length
  const checkTabs = () => {
    // With nothing shared there is nothing to prune, so the browser is not asked.
    if (!sharedTabs()) return
    // An error answer has no tabs and prunes nothing. An empty list does prune here, unlike in the
    // sharing panel, because here the two can still be told apart.
    void learn(tarvio.listChromeTabs(), (listed) => 'tabs' in listed && pruneStaleTabs(listed.tabs))
  }

  void learn(tarvio.getChromeExtensionStatus(), ({ connected }) => setChromeBridgeConnected(connected))
  tarvio.onChromeBridgeStatus(({ connected }) => setChromeBridgeConnected(connected))
  setInterval(() => {
    checkTabs()
    void pruneDeadWindows()
  }, SHARED_CHECK_MS)
  sessions.subscribe((now, before) => {
    // A tab just shared is checked at once and not only at the next interval. Pruning shortens the
    // list and so leads to one more check, which ends once nothing more drops out. Comparing
    // lengths keeps other changes in the store from asking the browser.
    if (now.selectedTabContexts.length !== before.selectedTabContexts.length) checkTabs()
  })
}

function followOrbs(tarvio: TarvioBridge, sessions: SessionStore, theme: ThemeStore) {
  const { installOrb, uninstallOrb } = sessions.getState()
  // Serves the first list, new orbs and updates alike.
  const install = (manifest: OrbManifest) => {
    const known = sessions.getState().installedOrbs.find((orb) => orb.manifest.id === manifest.id)
    // The order matters: the defaults come first, what is known overrides them, and the new
    // manifest wins over the old. A clock that was turned off keeps enabled false and its first
    // installedAt when it is updated; an unknown orb gets true and the present time.
    installOrb({ installedAt: Date.now(), enabled: true, ...known, manifest })
  }
  void learn(tarvio.listOrbs(), (manifests) => manifests.forEach(install))
  tarvio.onOrbInstalled(install)
  tarvio.onOrbUpdated(install)
  tarvio.onOrbUninstalled(uninstallOrb)

  // Gives the main process the connectors and the theme together, each time as a whole.
  const tellSurroundings = () =>
    tarvio.syncOrbContext({
      connectors: sessions.getState().connectors,
      theme: theme.getState().isDark ? 'dark' : 'light',
    })
  // The subscriptions report only changes, so the state at the start has to be sent once by hand.
  tellSurroundings()
  // Compared by reference, so changes elsewhere in the session, such as new messages, send
  // nothing.
  sessions.subscribe((now, before) => now.connectors !== before.connectors && tellSurroundings())
  theme.subscribe((now, before) => now.isDark !== before.isDark && tellSurroundings())
}
