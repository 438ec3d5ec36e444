/**
 * Services that the user connected, and the MCP servers behind them. Some are connected by the main process and some by
 * Pipedream; the user sees one list.
 */
import { connectorIdOfApp, prettifyLabel } from '../../../window-bridge/connector-catalog.ts'
import type { ConnectorState, PipedreamApp } from '../../../window-bridge/connectors.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { keepUnchanged } from '../keep-unchanged.ts'
import type { ConnectionActions, ConnectionState } from '../session-store-types.ts'
import { answerOf } from './bridge-answer.ts'
import type { SessionAccess } from './changes.ts'

export const INITIAL_CONNECTIONS: ConnectionState = {
  connectors: [],
  userDisconnectedIds: new Set(),
  mcpStatusById: {},
  geminiMcpEnabled: null,
}

type Ids = ReadonlySet<string>

/**
 * The maps and sets below are the source, and the store's `connectors` is worked out from them by
 * `show`. Whoever changes one of them must call `show` afterwards, or the list stays as it was.
 */
export function createConnectionActions(access: SessionAccess, tarvio: TarvioBridge): ConnectionActions {
  const { getState, setState } = access
  /** The last word of the main process, by the connector's id. */
  const told = new Map<string, ConnectorState>()
  /** The last word of Pipedream: the ids of what it connects. */
  let found: Ids = new Set()
  /** Those of which it has lost the access. */
  let broken: Ids = new Set()
  const apps = new Map<string, PipedreamApp>()
  /** Ids of what is being cut off. */
  const leaving = new Set<string>()
  // Numbers for overlapping syncs. If sync 2 is answered before sync 1, `taken` is 2 and the late
  // answer of sync 1 is dropped.
  const syncs = { started: 0, taken: 0 }

  function show(changeDisconnected: (ids: Ids) => Ids = (ids) => ids) {
    setState(({ connectors, userDisconnectedIds }) => {
      const disconnected = changeDisconnected(userDisconnectedIds)
      // Pipedream may still list what the user has just cut off, so the user's word goes first.
      const isFound = (id: string) => found.has(id) && !disconnected.has(id)
      const healthOf = (id: string) => broken.has(id) && { health: 'stale' as const }
      // A service stays connected if either side connects it. Lost access at Pipedream marks it
      // stale only when the main process has no connection of its own.
      const own = [...told.values()].map((state) => ({
        ...state,
        connected: (state.connected && !leaving.has(state.id)) || isFound(state.id),
        ...(!state.connected && healthOf(state.id)),
      }))
      // Ids that the main process told of are left out here, so no service stands in the list
      // twice.
      const others = [...found].filter((id) => !told.has(id) && isFound(id))
      // The earlier entry passes on its `connectedAt`; otherwise each `show` would give the
      // service a new time.
      const known = new Map(connectors.map((connector) => [connector.id, connector]))
      const ofPipedream = others.map((id) => ({
        ...describeApp(id, apps.get(slugOf(id)), known.get(id)),
        ...healthOf(id),
      }))
      return { userDisconnectedIds: disconnected, connectors: keepUnchanged(connectors, [...own, ...ofPipedream]) }
    })
  }

  /** Answers whether nothing is left of it there. */
  async function cutOffAtPipedream(connectorId: string): Promise<boolean> {
    const listAccounts = async () => {
      const accounts = await answerOf(tarvio.pipedreamListConnected())
      return accounts?.filter(({ app_slug }) => connectorIdOfApp(app_slug) === connectorId)
    }
    const accounts = await listAccounts()
    // Without a list nothing can be removed, so this counts as cut off only if Pipedream was not
    // known to connect it.
    if (!accounts) return !found.has(connectorId)
    // Several accounts can share one connector id, and all of them must go. With no accounts at
    // all, `every` holds and the answer is true.
    const removed = await Promise.all(accounts.map(({ id }) => answerOf(tarvio.pipedreamDisconnect(id))))
    return removed.every(Boolean) || (await listAccounts())?.length === 0 // one may have been gone before
  }

  /** The list costs the worker many requests, so it is asked for only when it can tell something new. */
  async function learnApps() {
    if (![...found].some((id) => id.startsWith('pd:') && !apps.has(slugOf(id)))) return
    for (const app of (await answerOf(tarvio.pipedreamListApps())) ?? []) apps.set(app.name_slug, app)
    show()
  }

  return {
    hydrateConnectors(states) {
      for (const id of told.keys()) {
        // Only custom connectors vanish by being left out of `states`; for others the last word
        // stays.
        if (id.startsWith('custom:') && !states.some((state) => state.id === id)) told.delete(id)
      }
      for (const state of states) told.set(state.id, state)
      const connected = states.filter((state) => state.connected).map(({ id }) => id)
      // A connection reported by the main process lifts the user's disconnect, except while the
      // service is being cut off, when the report may be older than the user's wish.
      show((disconnected) => disconnected.difference(new Set(connected).difference(leaving)))
    },
    setConnectorState(state) {
      told.set(state.id, state)
      show()
    },
    async initiateConnect(connectorId) {
      // Lifted before the sign-in opens, so that the connection can show as soon as either side
      // reports it.
      show((disconnected) => disconnected.difference(new Set([connectorId])))
      return (await answerOf(tarvio.openConnectorOAuth(connectorId))) === true
    },
    async disconnectConnector(connectorId) {
      // A second call during the first would otherwise end the `leaving` mark too early.
      if (leaving.has(connectorId)) return
      leaving.add(connectorId)
      show((disconnected) => disconnected.union(new Set([connectorId])))
      // Both sides are asked at once. The main process is asked only about connectors it has told
      // of.
      const [state, isCutOff] = await Promise.all([
        told.has(connectorId) ? answerOf(tarvio.disconnectConnector(connectorId)) : undefined,
        cutOffAtPipedream(connectorId),
      ])
      leaving.delete(connectorId)
      // Without an answer the old state stays in `told`, and since `leaving` no longer hides it, a
      // connection that was not cut shows again.
      if (state) told.set(connectorId, state)
      if (isCutOff) found = found.difference(new Set([connectorId]))
      // After a success the mark stays, so a listing asked for earlier cannot bring the service
      // back. After a failure it is lifted, and what is still in `found` shows again.
      show((disconnected) => (isCutOff ? disconnected : disconnected.difference(new Set([connectorId]))))
    },
    async syncPipedreamConnectors() {
      const sync = ++syncs.started
      // What is listed from now on was connected anew.
      const cutOff = getState().userDisconnectedIds.difference(leaving)
      const accounts = await answerOf(tarvio.pipedreamListConnected())
      // A failed or empty-handed request keeps the last known connections.
      if (!Array.isArray(accounts) || sync < syncs.taken) return
      syncs.taken = sync
      const idsOf = (some: typeof accounts) => new Set(some.map(({ app_slug }) => connectorIdOfApp(app_slug)))
      found = idsOf(accounts)
      // An id is broken when none of its accounts works; an account without a `healthy` field
      // counts as working.
      broken = found.difference(idsOf(accounts.filter(({ healthy }) => healthy !== false)))
      // `cutOff` was read before the wait, so services disconnected since then keep their mark,
      // even if this answer still lists them.
      show((disconnected) => disconnected.difference(cutOff))
      // Comes after `show`, so new services appear at once under prettified ids and get their
      // proper names later.
      await learnApps()
    },
    hydrateMcpStatus(servers) {
      setState({ mcpStatusById: Object.fromEntries(servers.map((server) => [server.serverId, server])) })
    },
    applyMcpStatus(server) {
      setState(({ mcpStatusById }) => ({ mcpStatusById: { ...mcpStatusById, [server.serverId]: server } }))
    },
    async retryMcp(serverId) {
      try {
        // A failure ends in the console and does not reject for the caller.
        await tarvio.mcpRetry(serverId)
      } catch (error) {
        console.warn(`MCP retry failed for ${serverId}: ${errorMessage(error)}`)
      }
    },
    async enableGeminiMcp() {
      // A failed request counts as not enabled, so the field becomes false and not null.
      const geminiMcpEnabled = (await answerOf(tarvio.geminiMcpEnable()))?.ok === true
      setState({ geminiMcpEnabled })
      return geminiMcpEnabled
    },
  }
}

function slugOf(connectorId: string) {
  return connectorId.replace(/^pd:/, '')
}

function describeApp(id: string, app: PipedreamApp | undefined, known: ConnectorState | undefined): ConnectorState {
  return {
    id,
    connected: true,
    accessToken: null,
    refreshToken: null,
    connectedAt: known?.connectedAt ?? Date.now(),
    tokenExpiresAt: null,
    displayName: app?.name ?? prettifyLabel(id),
    iconUrl: app?.img_src ?? null,
  }
}
