/*
 * Drives `CustomMcpServers` with fakes that record which server was connected and in what way. The
 * tests cover the choice between client secret, OAuth token and open connection, the sharing and
 * ending of a hydration, and what pages get to see of a server.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomMcpServer, McpConnection } from './custom-mcp-servers.ts'
import { CustomMcpServers, toPublicCustomMcpServer } from './custom-mcp-servers.ts'

const server = (id: string, oauthClientSecret: string | null = null): CustomMcpServer => ({
  id,
  url: `https://${id}.example/mcp?key=secret`,
  transport: 'http',
  oauthClientSecret,
})

function userWithServers(...servers: CustomMcpServer[]) {
  const lines: string[] = []
  const connected = new Map<string, string>()
  // Both fakes connect through this, so the map shows the way taken: the token that was passed,
  // "open" without one, or "signed in" by way of OAuth.
  const connect = async (id: string, way: string) => {
    if (id === 'broken') throw new Error('refused')
    connected.set(id, way)
  }
  const mcpServers = new CustomMcpServers({
    customMcpServerStore: { list: () => servers },
    mcpClient: {
      onToolsChanged() {},
      onMcpStatusChanged() {},
      getConnectionState: (id) => (connected.has(id) ? 'connected' : 'disconnected'),
      getAllDiscoveredTools: () => [...connected.keys()].map((serverId) => ({ serverId })),
      connect: (id, connection: McpConnection) => connect(id, connection.authToken ?? 'open'),
      closeAll: async () => {},
    },
    mcpOAuthManager: {
      onAuthEvent() {},
      getValidToken: async (id) => (id === 'signed-in' ? 'token' : null),
      connectWithAuth: (_client, id) => connect(id, 'signed in'),
      shutdown() {},
    },
    log: (line) => lines.push(line),
  })
  return { mcpServers, connected, lines }
}

test('each server is connected in its own way, and one that fails keeps no other back', async () => {
  const { mcpServers, connected, lines } = userWithServers(
    server('broken'),
    server('open'),
    server('keyed', 'client secret'),
    server('signed-in'),
  )
  await mcpServers.hydrateCustomMcpServers()
  assert.deepEqual(Object.fromEntries(connected), { open: 'open', keyed: 'client secret', 'signed-in': 'signed in' })
  // The failure is caught for each server by itself, so the hydration still resolves and the
  // others are connected.
  assert.ok(lines.includes('[custom-mcp] hydrate skipped broken: refused'))
  assert.ok(lines.includes('[custom-mcp] hydrated open, tools=1'))
})

test('calls share a running hydration; a change of account ends it, and a new one starts', async () => {
  // The server has no client secret, so its connection first waits for `getValidToken`. That wait
  // is the gap in which the account changes.
  const { mcpServers, connected } = userWithServers(server('open'))
  const first = mcpServers.hydrateCustomMcpServers()
  // The very same promise, not just an equal result.
  assert.equal(mcpServers.hydrateCustomMcpServers(), first)
  mcpServers.leaveAccount()
  await first
  // Once the token lookup returns, the account is no longer the one it began with, so the server
  // is skipped before it connects.
  assert.equal(connected.size, 0)
  await mcpServers.hydrateCustomMcpServers()
  assert.equal(connected.size, 1)
})

test('pages see neither the secret nor the path of a server', () => {
  const shown = toPublicCustomMcpServer(server('keyed', 'client secret'))
  assert.deepEqual([shown.url, shown.oauthClientSecret], ['https://keyed.example', null])
  // An address that cannot be parsed has no origin to show, so all of it is replaced.
  assert.equal(toPublicCustomMcpServer({ ...server('odd'), url: 'secret' }).url, '[redacted]')
})
