/** Services that the user connected, and the MCP servers behind them. */
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import type { ConnectorState } from '../../../window-bridge/connectors.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { ConnectionActions, ConnectionState } from '../session-store-types.ts'
import { answerOf } from './bridge-answer.ts'
import type { SessionAccess } from './changes.ts'

export const INITIAL_CONNECTIONS: ConnectionState = {
  connectors: [],
  userDisconnectedIds: new Set(),
  mcpStatusById: {},
  geminiMcpEnabled: null,
}

export function createConnectionActions({ setState }: SessionAccess, tarvio: TarvioBridge): ConnectionActions {
  const replace = (connector: ConnectorState) =>
    setState(({ connectors }) => ({ connectors: connectors.map((old) => (old.id === connector.id ? connector : old)) }))

  return {
    hydrateConnectors(told) {
      setState(({ connectors, userDisconnectedIds }) => {
        const isGone = ({ id }: ConnectorState) => id.startsWith('custom:') && !told.some((told) => told.id === id)
        const kept = connectors.filter((connector) => !isGone(connector))
        const byId = new Map([...kept, ...told].map((connector) => [connector.id, connector]))
        const connected = new Set(told.filter((connector) => connector.connected).map(({ id }) => id))
        return { connectors: [...byId.values()], userDisconnectedIds: userDisconnectedIds.difference(connected) }
      })
    },
    setConnectorState: replace,
    initiateConnect(connectorId) {
      setState(({ userDisconnectedIds }) => ({
        userDisconnectedIds: userDisconnectedIds.difference(new Set([connectorId])),
      }))
      withoutWaiting(tarvio.openConnectorOAuth(connectorId))
    },
    async disconnectConnector(connectorId) {
      const connector = await answerOf(tarvio.disconnectConnector(connectorId))
      if (!connector) return
      replace(connector)
      setState(({ userDisconnectedIds }) => ({ userDisconnectedIds: new Set([...userDisconnectedIds, connectorId]) }))
    },
    hydrateMcpStatus(servers) {
      setState({ mcpStatusById: Object.fromEntries(servers.map((server) => [server.serverId, server])) })
    },
    applyMcpStatus(server) {
      setState(({ mcpStatusById }) => ({ mcpStatusById: { ...mcpStatusById, [server.serverId]: server } }))
    },
    async retryMcp(serverId) {
      try {
        await tarvio.mcpRetry(serverId)
      } catch (error) {
        console.warn(`MCP retry failed for ${serverId}: ${errorMessage(error)}`)
      }
    },
    async enableGeminiMcp() {
      const geminiMcpEnabled = (await answerOf(tarvio.geminiMcpEnable()))?.ok === true
      setState({ geminiMcpEnabled })
      return geminiMcpEnabled
    },
  }
}
