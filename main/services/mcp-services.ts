/** What reaches the MCP servers that the user or a section has added. */
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { McpAuthEvent } from '../../window-bridge/mcp-servers.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { Frame } from '../app/frame.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import {
  type CreateMcpTransport,
  CustomMcpServerStore,
  CustomMcpServers,
  createMcpTransport,
  McpClient,
  McpConnectionPrefs,
  McpOAuthManager,
  McpServerStatuses,
  SectionMcpTools,
} from '../mcp/index.ts'
import { outsideAddress } from '../outside-address.ts'

export type McpServicesDependencies = Pick<Frame, 'accounts' | 'attempt' | 'log' | 'logMain'> & {
  shell: Pick<DesktopShell, 'system'>
  broadcastToWindows: PushToPages
}

export function createMcpServices({ shell, accounts, broadcastToWindows, log, logMain }: McpServicesDependencies) {
  const { system } = shell
  const now = Date.now
  const accountFile = (name: string, log: (message: string) => void) =>
    new JsonRecordFile({ locate: () => accounts.getAccountUserDataPath(name), log })

  const mcpServerStatuses = new McpServerStatuses({ now })
  mcpServerStatuses.onMcpStatusChanged((status) => broadcastToWindows('tarvio:mcp-status-changed', status))
  const transports = {
    fetch: ((address, options) => system.fetch(outsideAddress(String(address)), options)) as typeof fetch,
    environment: process.env,
    log,
  }
  const createTransport: CreateMcpTransport = (config, handlers) => createMcpTransport(config, handlers, transports)
  const common = {
    createTransport,
    statuses: mcpServerStatuses,
    now,
  }
  const mcpClient = new McpClient({ ...common, log: (message) => log('mcp-client', message) })
  const agentMcpTools = new SectionMcpTools({ ...common, log: (message) => log('agent-mcp', message) })
  const mcpOAuthManager = new McpOAuthManager({
    mcpClient,
    mcpServerStatuses,
    locateFolder: () => accounts.getAccountTarvioRoot(),
    system,
    fetch: transports.fetch,
    broadcastAuthEvent: (event) => broadcastToWindows(authEventChannel(event.phase), event),
    now,
    log: (message) => logMain(`[mcp-auth] ${message}`),
  })

  const logPrefs = (message: string) => logMain(`[mcp-prefs] ${message}`)
  const mcpConnectionPrefs = new McpConnectionPrefs({
    file: accountFile('mcp-connection-prefs.json', logPrefs),
    now,
    log: logPrefs,
  })
  const logServers = (message: string) => logMain(`[custom-mcp] ${message}`)
  const customMcpServerStore = new CustomMcpServerStore({
    file: accountFile('custom-mcp-servers.json', logServers),
    secrets: system.secrets,
    now,
    log: logServers,
  })
  const customMcpServers = new CustomMcpServers({
    customMcpServerStore,
    mcpClient,
    mcpOAuthManager,
    mcpServerStatuses,
    log: logMain,
  })
  return {
    mcpServerStatuses,
    mcpClient,
    agentMcpTools,
    mcpOAuthManager,
    mcpConnectionPrefs,
    customMcpServerStore,
    customMcpServers,
  }
}

function authEventChannel(phase: McpAuthEvent['phase']) {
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
