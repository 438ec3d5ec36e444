/*
 * Feeds connections at different stages to `describeMcpState` and compares the text alone, so the
 * dot and its pulse are not checked here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { McpServerStatus } from '../../window-bridge/mcp-servers.ts'
import { describeMcpState, type McpConnection } from './mcp-state.ts'

/**
 * `rest` is spread last and so replaces the defaults, such as the retry count of 0.
 */
const server = (status: McpServerStatus['status'], rest: Partial<McpServerStatus> = {}) => ({
  status: { serverId: 's', status, retryCount: 0, ...rest },
})

test('the connection to a server is told in the words of its latest step', () => {
  // Rows in which two sources disagree pin down which one wins: waiting for the browser goes
  // before an error, and a connecting `mcpState` before a server that says it is connected. A
  // `retryCount` of 2 reads as attempt 3, since the first try is no retry.
  const cases: [connection: McpConnection, text: string | undefined][] = [
    [{ awaitingBrowser: true, ...server('error') }, 'Waiting for browser…'],
    [server('connecting', { retryCount: 2 }), 'Retrying… attempt 3'],
    [{ mcpState: 'connecting', ...server('connected') }, 'Connecting…'],
    [{ mcpState: 'authenticating', ...server('authenticating') }, 'Connecting…'],
    [server('authenticating'), 'Waiting for authentication…'],
    [{ toolCount: 1, ...server('connected') }, '1 MCP tool connected'],
    [server('connected', { toolCount: 0 }), 'MCP connected'],
    [{ mcpState: 'error' }, 'MCP connection failed — click Retry'],
    [server('not-connected'), undefined],
  ]
  // The `?.` turns a null description into undefined, which is what the last row expects.
  for (const [connection, text] of cases) assert.equal(describeMcpState(connection)?.text, text)
})
