/**
 * The services behind connected apps and MCP servers. They stand apart from `services.ts` because the coding CLIs start the
 * connectors MCP server with every run, and that needs these services and nothing else of the app.
 */
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import type { Attempt } from '../app/attempt.ts'
import { ConnectedApps } from '../app/connected-apps.ts'
import {
  type CustomMcpServerStore,
  CustomMcpServers,
  type McpClient,
  type McpOAuthManager,
} from '../app/custom-mcp-servers.ts'
import { ConnectorManager } from '../connectors/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface McpConnectionPrefs {
  reset(): void
}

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

type Dependencies = {
  shell: Pick<DesktopShell, 'system'>
  accounts: AccountProfiles
  broadcastToWindows: PushToPages
  attempt: Attempt
  logMain: (message: string) => void
}

export function createConnectorServices({ shell, accounts, broadcastToWindows, attempt, logMain }: Dependencies) {
  const { system } = shell
  const mcpClient = notBuiltYet<McpClient>('mcpClient')
  const mcpConnectionPrefs = notBuiltYet<McpConnectionPrefs>('mcpConnectionPrefs')
  const mcpOAuthManager = notBuiltYet<McpOAuthManager>('mcpOAuthManager')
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
  const customMcpServerStore = notBuiltYet<CustomMcpServerStore>('customMcpServerStore')
  const customMcpServers = new CustomMcpServers({ customMcpServerStore, mcpClient, mcpOAuthManager, log: logMain })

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
  wire(() => mcpClient.onMcpStatusChanged((status) => broadcastToWindows('tarvio:mcp-status-changed', status)))
  wire(() => mcpOAuthManager.onAuthEvent((event) => broadcastToWindows(authEventChannel(event.phase), event)))
  wire(() => healthDaemon.onChange(broadcastConnectorStates))
  wire(() => connectorsService.setHealthDaemon(healthDaemon))
  wire(() => connectorsService.setMcpClient(mcpClient))

  return {
    mcpClient,
    mcpConnectionPrefs,
    mcpOAuthManager,
    connectorManager,
    connectorsService,
    healthDaemon,
    customMcpServerStore,
    customMcpServers,
    pipedreamApps,
    connectedApps,
    broadcastConnectorStates,
  }
}

function authEventChannel(phase: string) {
  switch (phase) {
    case 'required':
      return 'tarvio:mcp-auth-required'
    case 'complete':
      return 'tarvio:mcp-auth-complete'
    case 'error':
      return 'tarvio:mcp-auth-error'
    default:
      return 'tarvio:mcp-auth-progress'
  }
}
