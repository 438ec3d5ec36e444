/** How the connection to a service's MCP server stands, in a few words. */
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { McpServerStatus } from '../../window-bridge/mcp-servers.ts'

export type McpConnection = {
  mcpState?: ConnectorState['mcpState']
  toolCount?: number | undefined
  /** The user has yet to allow it in the browser. */
  awaitingBrowser?: boolean
  /** What the server told last. */
  status?: McpServerStatus | undefined
}

export type McpStateView = { dot: 'unknown' | 'active' | 'complete' | 'failed'; pulsing: boolean; text: string }

/** Null for one that nobody connects. */
export function describeMcpState({ mcpState, toolCount, awaitingBrowser, status }: McpConnection): McpStateView | null {
  if (awaitingBrowser) return { dot: 'unknown', pulsing: true, text: 'Waiting for browser…' }
  if (status?.status === 'connecting' || mcpState === 'connecting' || mcpState === 'authenticating') {
    const retries = status?.retryCount ?? 0
    const text = retries > 0 ? `Retrying… attempt ${retries + 1}` : 'Connecting…'
    return { dot: 'active', pulsing: true, text }
  }
  if (status?.status === 'authenticating') {
    return { dot: 'active', pulsing: true, text: 'Waiting for authentication…' }
  }
  if (status?.status === 'connected' || mcpState === 'connected') {
    const tools = status?.toolCount ?? toolCount ?? 0
    const text = tools > 0 ? `${tools} MCP tool${tools === 1 ? '' : 's'} connected` : 'MCP connected'
    return { dot: 'complete', pulsing: false, text }
  }
  if (status?.status === 'error' || mcpState === 'error') {
    return { dot: 'failed', pulsing: false, text: status?.error?.message || 'MCP connection failed — click Retry' }
  }
  return null
}
