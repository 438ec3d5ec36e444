/**
 * The services behind connected apps and MCP servers. They stand apart from `services.ts` because the coding CLIs start the
 * connectors MCP server with every run, and that needs these services and nothing else of the app.
 */
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { ConnectedApps } from '../app/connected-apps.ts'
import { ConnectorManager } from '../connectors/index.ts'
import type { McpClient } from '../mcp/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import { createMcpServices, type McpServicesDependencies } from './mcp-services.ts'

export type RefreshToken = (connectorId: string) => Promise<string | null>

export interface ConnectorsService {
  setHealthDaemon(daemon: ConnectorHealthDaemon): void
  setMcpClient(client: McpClient): void
  /** The connectors as the pages show them. */
  listForPages(): ConnectorState[]
  /** Names them for a model; empty while there are none. */
  getConnectedServicesSummary(): string
  resetForAccountProfile(): void
  listDriveFiles(options: { connectorId: string }): Promise<{ files: object[] }>
  listClassroomCourses(options: { connectorId: string }): Promise<{ courses: object[] }>
}

export interface ConnectorHealthDaemon {
  onChange(run: () => void): void
  start(): void
}

export interface PipedreamApps {
  getConnectedPipedreamApps(accountId: string): Promise<string[]>
}

export function createConnectorServices(dependencies: McpServicesDependencies) {
  const { shell, accounts, broadcastToWindows, attempt, logMain } = dependencies
  const { system } = shell
  const mcp = createMcpServices(dependencies)
  const { mcpClient } = mcp
  const connectorManager = new ConnectorManager({
    locateFolder: () => accounts.getAccountUserDataRoot(),
    secrets: system.secrets,
    fetch: system.fetch,
    environment: process.env,
    now: Date.now,
    log: (message) => logMain(`[connectors] ${message}`),
  })
  const connectorsService = notBuiltYet<ConnectorsService>('connectorsService')
  const healthDaemon = notBuiltYet<ConnectorHealthDaemon>('healthDaemon')
  const pipedreamApps = notBuiltYet<PipedreamApps>('pipedreamApps')
  const connectedApps = new ConnectedApps({
    connectorManager,
    pipedreamApps,
    getCurrentAccountId: () => accounts.getCurrentAccountId(),
    now: Date.now,
    attempt,
  })

  const broadcastConnectorStates = () => {
    attempt('broadcastConnectorStates send error', () =>
      broadcastToWindows('tarvio:connector-states-changed', connectorsService.listForPages()),
    )
  }

  const wire = (step: () => unknown) => attempt('[app] connector services not wired', step)
  wire(() => mcpClient.onToolsChanged(broadcastConnectorStates))
  wire(() => healthDaemon.onChange(broadcastConnectorStates))
  wire(() => connectorsService.setHealthDaemon(healthDaemon))
  wire(() => connectorsService.setMcpClient(mcpClient))

  return {
    ...mcp,
    connectorManager,
    connectorsService,
    healthDaemon,
    pipedreamApps,
    connectedApps,
    broadcastConnectorStates,
  }
}
