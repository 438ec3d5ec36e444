/** Leads the user into the browser to connect a service, and looks whether it has been done there. */
import { create } from 'zustand'
import { type ConnectorDefinition, connectorIdOfApp, findConnector } from '../../window-bridge/connector-catalog.ts'
import type { PipedreamConnectToken } from '../../window-bridge/connectors.ts'
import { settle } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { SessionStore } from '../state/session-store.ts'

const CONNECT_PAGE = 'https://pipedream.com/_static/connect.html'
const NO_TOKEN = '[ConnectorMarketplace] Failed to create connect token — check Pipedream credentials in .env'
const NOT_REACHED =
  'This can’t be connected now: the service that connects apps is not available. Custom connectors work without it.'
/**
 * Counted from the last change to the set, not for each id: an id that joins gives those before it
 * another full minute.
 */
const MAX_BROWSER_WAIT_MS = 60_000
/**
 * 3 seconds × 40 rounds: the last look comes 120 seconds after the poll began.
 */
const POPOVER_POLL = { intervalMs: 3_000, rounds: 40 }
/**
 * 2 seconds × 60 rounds: the same 120 seconds, with more looks in them.
 */
const MARKETPLACE_POLL = { intervalMs: 2_000, rounds: 60 }

type ConnectorLinks = {
  /** Connectors and MCP servers that the user has yet to allow in the browser. */
  awaitingBrowser: ReadonlySet<string>
  /** The service or app for which the browser is about to open: its id or its slug. */
  opening: string | null
  /** Why the last try did not lead into the browser. */
  failure: string | null
  forgetFailure(): void
  /** Through Pipedream; where that is not to be had, through Tarvio's own sign-in. */
  connectService(service: ConnectorDefinition): Promise<void>
  /** Also one of Tarvio's services, by its name at Pipedream. */
  connectApp(slug: string): Promise<void>
  /** Through Tarvio's own sign-in. */
  signIn(connectorId: string): Promise<void>
  /** When an access has ended. */
  renew(connectorId: string): Promise<void>
  disconnect(connectorId: string): void
}

type Dependencies = {
  bridge: Pick<
    TarvioBridge,
    | 'pipedreamConnectToken'
    | 'openExternal'
    | 'customMcpDelete'
    | 'onConnectorOAuthResult'
    | 'onMcpAuthRequired'
    | 'onMcpAuthComplete'
    | 'onMcpAuthError'
  >
  sessions: SessionStore
}

export function createConnectorLinks({ bridge, sessions }: Dependencies) {
  // Taken once, so the session store has to keep these same functions for as long as the links are
  // used.
  const { initiateConnect, disconnectConnector, syncPipedreamConnectors } = sessions.getState()
  // Ends the poll that `connectService` began last, and does nothing before the first. Polls begun
  // by `connectApp` are not held here and run through their 60 rounds.
  let stopServicePoll = () => {}
  let patience: ReturnType<typeof setTimeout>

  const useConnectorLinks = create<ConnectorLinks>((set, get) => {
    /** Answers whether the browser was asked to open. One at a time, or quick clicks would open it twice. */
    async function openConnectPage(key: string, slug: string): Promise<boolean> {
      // Set before the first await, so that a second click already finds `opening` taken and
      // returns.
      set({ opening: key, failure: null })
      // A missing token is an answer of false, while a rejected call or a browser that did not
      // open arrives as an error. Both are logged differently but return false, which sends the
      // caller on to the own sign-in.
      const opened = await settle(
        bridge.pipedreamConnectToken().then(async (token) => {
          if (!token) return false
          if (!(await bridge.openExternal(connectAddress(token, slug)))) throw new Error('no browser could be opened')
          return true
        }),
      )
      set({ opening: null })
      if (!opened.ok) console.error('[ConnectorMarketplace] Connect error:', opened.error)
      else if (!opened.value) console.error(NO_TOKEN)
      return opened.ok && opened.value
    }

    return {
      awaitingBrowser: new Set(),
      opening: null,
      failure: null,
      forgetFailure: () => set({ failure: null }),
      async connectService({ id, mcpServerUrl, pipedreamSlug }) {
        if (get().opening !== null) return
        if (mcpServerUrl) {
          // Marked before the sign-in, because the user's answer may arrive while that is still
          // running. `union` makes a new set, and the subscriber below starts its timer on the
          // changed reference.
          set(({ awaitingBrowser }) => ({ awaitingBrowser: awaitingBrowser.union(new Set([id])) }))
          await get().signIn(id)
          // `signIn` has cleared any older failure, so one found here arose during this attempt,
          // and the row need not wait out its minute.
          if (get().failure) stopWaiting(new Set([id]))
          return
        }
        if (!(await openConnectPage(id, pipedreamSlug))) return get().signIn(id)
        // A service poll that still runs is replaced, so two of them never look side by side.
        stopServicePoll()
        stopServicePoll = poll(POPOVER_POLL, syncPipedreamConnectors)
      },
      async connectApp(slug) {
        if (get().opening !== null) return
        if (await openConnectPage(slug, slug)) poll(MARKETPLACE_POLL, syncPipedreamConnectors)
        else await get().signIn(connectorIdOfApp(slug))
      },
      async signIn(connectorId) {
        set({ failure: null })
        // A true answer leaves `failure` as it is, since a result event may have written its
        // reason there during the wait.
        if (!(await initiateConnect(connectorId))) set({ failure: NOT_REACHED })
      },
      async renew(connectorId) {
        const service = findConnector(connectorId)
        // An id unknown to the catalog is taken for an app: `pd:trello` becomes the slug `trello`.
        // A known service tries the own sign-in first and the page only when that answers false.
        if (!service) await get().connectApp(connectorId.replace(/^pd:/, ''))
        else if (!(await initiateConnect(connectorId))) await get().connectService(service)
      },
      disconnect(connectorId) {
        stopServicePoll()
        if (connectorId.startsWith('custom:')) void settle(bridge.customMcpDelete(connectorId))
        else void disconnectConnector(connectorId)
      },
    }
  })

  const stopWaiting = (ids: ReadonlySet<string>) => {
    const { awaitingBrowser } = useConnectorLinks.getState()
    // Without this check a set that loses nothing would still be replaced. The subscriber below
    // reacts to a new set by calling back into here, so the two would go round without end.
    if (!awaitingBrowser.isDisjointFrom(ids)) {
      useConnectorLinks.setState({ awaitingBrowser: awaitingBrowser.difference(ids) })
    }
  }
  const stopWaitingForAnswered = () => {
    // Any `mcpState` other than `disconnected` counts as answered, even `connecting`; a missing
    // one counts as disconnected.
    const answered = sessions
      .getState()
      .connectors.filter(({ connected, mcpState = 'disconnected' }) => connected || mcpState !== 'disconnected')
    stopWaiting(new Set(answered.map(({ id }) => id)))
  }
  sessions.subscribe((now, before) => now.connectors !== before.connectors && stopWaitingForAnswered())
  useConnectorLinks.subscribe(({ awaitingBrowser }, before) => {
    if (awaitingBrowser === before.awaitingBrowser) return
    clearTimeout(patience)
    if (!awaitingBrowser.size) return
    // The timer is set before the answered ids are dropped. Dropping them runs this subscriber
    // again from within, and the inner run has to find this timer in `patience` to clear it; the
    // other way round, the outer run would overwrite the inner timer and leave it running.
    patience = setTimeout(() => useConnectorLinks.setState({ awaitingBrowser: new Set() }), MAX_BROWSER_WAIT_MS)
    // An id may be answered already when it joins, and the session store would then report no
    // further change.
    stopWaitingForAnswered()
  })
  bridge.onConnectorOAuthResult((connectorId, result) => {
    if (result.success) return
    const name = findConnector(connectorId)?.name ?? connectorId // it may end minutes later
    useConnectorLinks.setState({ failure: `${name} could not be connected: ${result.error}` })
  })
  bridge.onMcpAuthRequired(({ serverId }) =>
    useConnectorLinks.setState(({ awaitingBrowser }) => ({
      awaitingBrowser: awaitingBrowser.union(new Set([serverId])),
    })),
  )
  bridge.onMcpAuthComplete(({ serverId }) => stopWaiting(new Set([serverId])))
  bridge.onMcpAuthError(({ serverId }) => stopWaiting(new Set([serverId])))
  return useConnectorLinks
}

function connectAddress({ token, connect_link_url }: PipedreamConnectToken, slug: string): string {
  // The app is appended with `&`, so a link that comes with the token must already carry a query.
  // The slug is escaped by hand here; `URLSearchParams` does that for the address below.
  if (connect_link_url) return `${connect_link_url}&app=${encodeURIComponent(slug)}`
  return `${CONNECT_PAGE}?${new URLSearchParams({ token, connectLink: 'true', app: slug })}`
}

/** Returns the function that ends it early. */
function poll({ intervalMs, rounds }: typeof POPOVER_POLL, look: () => Promise<void>): () => void {
  let round = 0
  // The first look comes after one interval, not at once. Looks are not awaited, so a slow one may
  // overlap the next.
  const timer = setInterval(() => {
    void look()
    if (++round === rounds) clearInterval(timer)
  }, intervalMs)
  return () => clearInterval(timer)
}
