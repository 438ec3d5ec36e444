/** What reaches the MCP servers that the user or a section has added. */
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { Frame } from '../app/frame.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import {
  CustomMcpServerStore,
  CustomMcpServers,
  type McpClient,
  McpConnectionPrefs,
  type McpOAuthManager,
  McpServerStatuses,
} from '../mcp/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export type McpServicesDependencies = Pick<Frame, 'accounts' | 'attempt' | 'log' | 'logMain'> & {
  shell: Pick<DesktopShell, 'system'>
  broadcastToWindows: PushToPages
}

export function createMcpServices({ shell, accounts, broadcastToWindows, logMain }: McpServicesDependencies) {
  const now = Date.now
  const accountFile = (name: string, log: (message: string) => void) =>
    new JsonRecordFile({ locate: () => accounts.getAccountUserDataPath(name), log })

  const mcpServerStatuses = new McpServerStatuses({ now })
  mcpServerStatuses.onMcpStatusChanged((status) => broadcastToWindows('tarvio:mcp-status-changed', status))
  const mcpClient = notBuiltYet<McpClient>('mcpClient')
  const mcpOAuthManager = notBuiltYet<McpOAuthManager>('mcpOAuthManager')

  const logPrefs = (message: string) => logMain(`[mcp-prefs] ${message}`)
  const mcpConnectionPrefs = new McpConnectionPrefs({
    file: accountFile('mcp-connection-prefs.json', logPrefs),
    now,
    log: logPrefs,
  })
  const logServers = (message: string) => logMain(`[custom-mcp] ${message}`)
  const customMcpServerStore = new CustomMcpServerStore({
    file: accountFile('custom-mcp-servers.json', logServers),
    secrets: shell.system.secrets,
    now,
    log: logServers,
  })
  const customMcpServers = new CustomMcpServers({ customMcpServerStore, mcpClient, mcpOAuthManager, log: logMain })
  return { mcpServerStatuses, mcpClient, mcpOAuthManager, mcpConnectionPrefs, customMcpServerStore, customMcpServers }
}
