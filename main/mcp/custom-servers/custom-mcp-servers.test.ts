import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomMcpServer, McpAddress } from '../../../window-bridge/mcp-servers.ts'
import { CustomMcpServers, toPublicCustomMcpServer } from './custom-mcp-servers.ts'

const server = (id: string, oauthClientSecret: string | null = null): CustomMcpServer => ({
  id,
  name: id,
  url: `https://${id}.example/mcp?key=secret`,
  transport: 'streamable-http',
  oauthClientId: null,
  oauthClientSecret,
  iconUrl: null,
  addedAt: 1,
})

function userWithServers(...servers: CustomMcpServer[]) {
  const lines: string[] = []
  const connected = new Map<string, string>()
  const mcpServers = new CustomMcpServers({
    customMcpServerStore: { list: () => servers },
    mcpClient: {
      getConnectionState: (id) => (connected.has(id) ? 'connected' : 'disconnected'),
      getAllDiscoveredTools: () => [...connected.keys()].map((serverId) => ({ serverId, tool: { name: 'echo' } })),
    },
    mcpOAuthManager: {
      async connectWithAuth(id, { authToken = 'no token' }: McpAddress, startedBy) {
        if (id === 'broken') throw new Error('refused')
        connected.set(id, `${authToken}, by the ${startedBy}`)
      },
    },
    log: (line) => lines.push(line),
  })
  return { mcpServers, connected, lines }
}

test('at the start each server is connected by itself, and one that fails keeps no other back', async () => {
  const { mcpServers, connected, lines } = userWithServers(
    server('broken'),
    server('open'),
    server('keyed', 'client secret'),
  )
  const first = mcpServers.hydrateCustomMcpServers()
  assert.equal(mcpServers.hydrateCustomMcpServers(), first)
  await first
  assert.deepEqual(Object.fromEntries(connected), {
    open: 'no token, by the app',
    keyed: 'client secret, by the app',
  })
  assert.ok(lines.includes('[custom-mcp] hydrate skipped broken: refused'))
  assert.ok(lines.includes('[custom-mcp] hydrated open, tools=1'))
})

test('pages see neither the secret nor the path of a server', () => {
  const shown = toPublicCustomMcpServer(server('keyed', 'client secret'))
  assert.deepEqual([shown.url, shown.oauthClientSecret], ['https://keyed.example', null])
  assert.equal(toPublicCustomMcpServer({ ...server('odd'), url: 'secret' }).url, '[redacted]')
})
