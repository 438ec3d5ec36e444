/** Which connectors the status bar shows. */
import { CONNECTOR_CATALOG, prettifyLabel } from '../../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../../window-bridge/connectors.ts'

const MAX_VISIBLE = 6
const PREVIEW_COUNT = 4

export type ShownConnector = { id: string; name: string; connected: boolean; iconUrl: string | null }

/** The connected ones; while there are none, the first that could be. */
export function shownConnectors(states: readonly ConnectorState[]): { visible: ShownConnector[]; more: number } {
  // A lookup by id, so the catalog sets the order of its services and not the incoming states.
  const byId = new Map(states.map((state) => [state.id, state]))
  const own = CONNECTOR_CATALOG.map(({ id, name }) => {
    const { connected = false, iconUrl } = byId.get(id) ?? {}
    return { id, name, connected, iconUrl: iconUrl || null }
  })
  // Connectors outside the catalog count only with the "pd:" prefix; others are dropped, even when
  // connected. An empty display name also falls back to the id.
  const apps = states
    .filter(({ id }) => id.startsWith('pd:'))
    .map(({ id, connected, displayName, iconUrl }) => ({
      id,
      name: displayName || prettifyLabel(id),
      connected,
      iconUrl: iconUrl || null,
    }))
  const connected = [...own, ...apps].filter((connector) => connector.connected)
  if (!connected.length) return { visible: own.slice(0, PREVIEW_COUNT), more: 0 }
  // Seven connected ones give six visible and more = 1. With six or fewer, the lower bound keeps
  // more at 0.
  return { visible: connected.slice(0, MAX_VISIBLE), more: Math.max(0, connected.length - MAX_VISIBLE) }
}
