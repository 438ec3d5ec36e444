/** What the list of connectors says of each, and what it offers to do. */
import { type ConnectorDefinition, prettifyLabel } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { McpServerStatus } from '../../window-bridge/mcp-servers.ts'
import type { McpConnection } from './mcp-state.ts'

/**
 * One line of the list, already decided: the view draws it without looking at connector states
 * again.
 */
export type ConnectorRow = {
  id: string
  name: string
  detail?: string
  iconUrl?: string | null | undefined
  /** How the connection to its MCP server stands, for a row that has one. */
  connection?: McpConnection
  /**
   * For a catalog service this equals `connected`, and the split into the two lists relies on it.
   * Servers and apps have it set to true in any state.
   */
  canDisconnect: boolean
  end: RowEnd
}

/**
 * `none` stands for a server that is still connecting or authenticating, when there is nothing to
 * press; `idle` for one with no known state or a disconnected one.
 */
export type RowEnd =
  | { kind: 'connected' | 'connect' | 'idle' | 'none' }
  | { kind: 'retry'; reason: string | undefined }
  /** Its access has ended, and the user has to sign in again. */
  | { kind: 'renew'; reason: string }

type Surroundings = {
  connectors: readonly ConnectorState[]
  mcpStatusById: Readonly<Record<string, McpServerStatus>>
  /** Ids of what the user has yet to allow in the browser. */
  awaitingBrowser: ReadonlySet<string>
  catalog: readonly ConnectorDefinition[]
}

/** Telegram reaches the user through a bridge of Tarvio's own. */
const HIDDEN_APPS = ['pd:telegram', 'pd:telegram_bot_api']

/** The user's MCP servers, the apps and the connected services come first, then what could be connected. */
export function listConnectorRows(surroundings: Surroundings): { first: ConnectorRow[]; others: ConnectorRow[] } {
  const { connectors, mcpStatusById, catalog } = surroundings
  // Servers are listed in any state, while an app below needs `connected` to appear.
  const servers = connectors
    .filter(({ id }) => id.startsWith('custom:'))
    .map((server) => describeServer(server, mcpStatusById[server.id]))
  const apps = connectors
    .filter(({ id, connected }) => id.startsWith('pd:') && connected && !HIDDEN_APPS.includes(id.toLowerCase()))
    .map((app): ConnectorRow => {
      const { id, displayName, iconUrl } = app
      return { id, name: displayName || prettifyLabel(id), iconUrl, canDisconnect: true, end: endOfConnected(app) }
    })
  // `toSorted` leaves the shared catalog as it was. Sorting before the split keeps the services in
  // order by name in both lists.
  const services = catalog
    .toSorted((one, other) => one.name.localeCompare(other.name))
    .map((service) => describeService(service, surroundings))
  // A service whose server is connected moves up even if its own state is not connected; its end
  // may then still be `connect`.
  const isConnected = (row: ConnectorRow) => row.canDisconnect || row.connection?.status?.status === 'connected'
  return {
    first: [...servers, ...apps, ...services.filter(isConnected)],
    others: services.filter((row) => !isConnected(row)),
  }
}

function describeServer(server: ConnectorState, status: McpServerStatus | undefined): ConnectorRow {
  const { id, displayName, iconUrl, mcpState, mcpToolCount: tools = 0 } = server
  const ends: Record<string, RowEnd> = {
    error: { kind: 'retry', reason: status?.error?.message },
    connecting: { kind: 'none' },
    authenticating: { kind: 'none' },
    connected: { kind: 'connected' },
  }
  // The live status wins over the state stored with the connector. With `mcpState: 'connected'`
  // and a status of `error` the row ends in `retry`; a value that the table lacks, such as
  // `disconnected`, gives `idle`.
  const end = ends[status?.status ?? mcpState ?? ''] ?? { kind: 'idle' }
  // A server without a display name is called by the rest of its id, so `custom:2` becomes `2`.
  // The connection is passed on only for the ends `none` and `retry`.
  return {
    id,
    name: displayName || id.slice('custom:'.length),
    ...(tools > 0 && { detail: `${tools} tool${tools === 1 ? '' : 's'}` }),
    iconUrl,
    ...((end.kind === 'none' || end.kind === 'retry') && { connection: { mcpState, status } }),
    canDisconnect: true,
    end,
  }
}

function describeService(service: ConnectorDefinition, surroundings: Surroundings): ConnectorRow {
  const { id, name, description, mcpServerUrl } = service
  // Undefined for a service that the session has no entry for; the defaults below then make it
  // unconnected.
  const state = surroundings.connectors.find((connector) => connector.id === id)
  const status = surroundings.mcpStatusById[id]
  const { connected = false, userEmail, mcpState, mcpToolCount: toolCount } = state ?? {}
  const awaitingBrowser = surroundings.awaitingBrowser.has(id)
  const end = (): RowEnd => {
    // A failed server matters only while the service is not connected. Once it is, its health
    // decides between `connected` and `renew`, whatever the server's status.
    if (!connected && mcpServerUrl && status?.status === 'error')
      return { kind: 'retry', reason: status.error?.message }
    return state && connected ? endOfConnected(state) : { kind: 'connect' }
  }
  return {
    id,
    name,
    detail: connected && userEmail ? `Connected as ${userEmail}` : description,
    ...(mcpServerUrl && { connection: { mcpState, toolCount, awaitingBrowser, status } }),
    canDisconnect: connected,
    end: end(),
  }
}

function endOfConnected({ health, healthError }: ConnectorState): RowEnd {
  // A missing or unknown health counts as connected; just these two values ask for a new sign-in.
  // An empty `healthError` falls back to the standard sentence.
  if (health !== 'stale' && health !== 'dead') return { kind: 'connected' }
  return { kind: 'renew', reason: healthError || 'Connection needs re-authentication' }
}
