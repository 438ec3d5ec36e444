/**
 * The services behind connected apps and MCP servers. They stand apart from `services.ts` because the coding CLIs start the
 * connectors MCP server with every run, and that needs these services and nothing else of the app.
 */
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { SIGNED_OUT_PROFILE_ID } from '../app/accounts/account-profile.ts'
import { CloudWorker, ConnectedApps, ConnectorManager, Pipedream, PipedreamAppCatalog } from '../connectors/index.ts'
import type { McpClient } from '../mcp/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import { getWorkerBaseUrl } from '../worker-address.ts'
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

export function createConnectorServices(dependencies: McpServicesDependencies) {
  const { shell, accounts, broadcastToWindows, attempt, log, logMain } = dependencies
  const { system } = shell
  const { fetch } = system
  const now = Date.now
  const mcp = createMcpServices(dependencies)
  const { mcpClient } = mcp
  const connectorManager = new ConnectorManager({
    locateFolder: () => accounts.getAccountUserDataRoot(),
    secrets: system.secrets,
    fetch,
    environment: process.env,
    now,
    log: (message) => logMain(`[connectors] ${message}`),
  })
  const connectorsService = notBuiltYet<ConnectorsService>('connectorsService')
  const healthDaemon = notBuiltYet<ConnectorHealthDaemon>('healthDaemon')

  const logPipedream = (message: string) => log('pipedream', message)
  const cloudWorker = new CloudWorker({ workerBaseUrl: getWorkerBaseUrl(), fetch })
  const getCurrentAccountId = () => accounts.getCurrentAccountId()
  const pipedream = new Pipedream({
    worker: cloudWorker,
    getSignedInUserId() {
      const accountId = getCurrentAccountId()
      return accountId === SIGNED_OUT_PROFILE_ID ? null : accountId
    },
    now,
    log: logPipedream,
  })
  const pipedreamAppCatalog = new PipedreamAppCatalog({ worker: cloudWorker, log: logPipedream })
  const connectedApps = new ConnectedApps({ connectorManager, pipedream, getCurrentAccountId, now, attempt })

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
    cloudWorker,
    pipedream,
    pipedreamAppCatalog,
    connectedApps,
    broadcastConnectorStates,
  }
}
