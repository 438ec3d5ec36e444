import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomMcpServer, McpServerConfig } from '../../../window-bridge/mcp-servers.ts'
import { AbortedError } from '../mcp-errors.ts'
import { McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { CustomMcpServers, toPublicCustomMcpServer } from './custom-mcp-servers.ts'

const server = (id: string, oauthClientSecret: string | null = null): CustomMcpServer => ({
  id,
  name: id,
  url: `https://${id}.example/mcp?key=secret`,
  transport: 'streamable-http',
  oauthClientId: null,
  oauthClientSecret,
  iconUrl: 'https://icons.example',
  addedAt: 1,
})

/** Servers named "broken" refuse, and the attempt to connect "replaced" is taken over by another. */
function userWithServers(...servers: CustomMcpServer[]) {
  const statuses = new McpServerStatuses({ now: Date.now })
  const lines: string[] = []
  const connected = new Map<string, string>()
  const renewed = new Set(servers.map(({ id }) => id))
  const mcpServers = new CustomMcpServers({
    customMcpServerStore: {
      list: () => servers,
      add(added) {
        const stored = { ...added, id: added.name, addedAt: 1 }
        servers.push(stored)
        return stored
      },
      changeSecret(id, secret) {
        servers.find((stored) => stored.id === id)!.oauthClientSecret = secret
      },
      delete: (id) => servers.splice(servers.findIndex((stored) => stored.id === id) >>> 0, 1).length > 0,
    },
    mcpClient: {
      getConnectionState: (id) => (connected.has(id) ? 'connected' : 'disconnected'),
      getAllDiscoveredTools: () => [...connected.keys()].map((serverId) => ({ serverId, tool: { name: 'echo' } })),
      disconnect: async (id) => void connected.delete(id),
    },
    mcpOAuthManager: {
      async connectWithAuth(id, config: McpServerConfig, startedBy) {
        if (id === 'broken') throw new Error('refused')
        if (id === 'replaced') throw new AbortedError()
        connected.set(id, `${('authToken' in config && config.authToken) || 'no token'}, by the ${startedBy}`)
      },
      cancelRefreshTimer: (id) => void renewed.delete(id),
    },
    mcpServerStatuses: statuses,
    log: (line) => lines.push(line),
  })
  return { mcpServers, servers, connected, renewed, statuses, lines }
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

test('a server that could not be reached is connected later, but none that the user has to see to', async () => {
  const { mcpServers, connected, statuses } = userWithServers(
    ...['offline', 'failing', 'locked', 'left'].map((id) => server(id)),
  )
  const error = { code: 'offline', message: '', isRetryable: true } as const
  statuses.updateMcpStatus('offline', { status: 'error', error })
  statuses.updateMcpStatus('failing', {
    status: 'error',
    error: { ...error, code: 'endpoint-5xx', isRetryable: false },
  })
  statuses.updateMcpStatus('locked', {
    status: 'error',
    error: { ...error, code: 'auth-required', isRetryable: false },
  })
  statuses.updateMcpStatus('left', { status: 'not-connected' })
  await mcpServers.reconnectLostServers()
  assert.deepEqual([...connected.keys()], ['offline', 'failing'])
})

const additions = [
  {
    added: server('new'),
    result: { ok: true, toolNames: ['echo'], server: { url: 'https://new.example' } },
    stored: ['old', 'new'],
  },
  { added: { ...server('other'), url: server('old').url }, result: { ok: true, duplicate: true }, stored: ['old'] },
  { added: server('broken'), result: { ok: false, error: 'refused' }, stored: ['old'] },
  { added: server('replaced'), result: { ok: false }, stored: ['old', 'replaced'] },
  { added: { ...server('file'), url: 'file:///etc/passwd' }, result: { ok: false }, stored: ['old'] },
]
for (const { added, result, stored } of additions) {
  test(`after adding "${added.name}" the user has ${stored.join(' and ')}`, async () => {
    const { mcpServers, servers } = userWithServers(server('old'))
    assert.partialDeepStrictEqual(await mcpServers.addCustomMcpServer(added), result)
    assert.deepEqual(
      servers.map(({ id }) => id),
      stored,
    )
  })
}

test('a server that is added again with a new key is connected with that from then on', async () => {
  const { mcpServers, servers, connected } = userWithServers(server('keyed', 'old key'))
  await mcpServers.addCustomMcpServer({ ...server('again', 'new key'), url: server('keyed').url })
  assert.equal(connected.get('keyed'), 'new key, by the user')
  assert.deepEqual(
    servers.map(({ id, oauthClientSecret }) => [id, oauthClientSecret]),
    [['keyed', 'new key']],
  )
})

test('a deleted server comes back neither with its next token nor with an attempt that had just begun', async () => {
  const { mcpServers, servers, connected, renewed } = userWithServers(server('old'))
  await mcpServers.hydrateCustomMcpServers()
  const attempt = assert.rejects(mcpServers.reconnectCustomMcpServer(server('old')), AbortedError)
  await mcpServers.deleteCustomMcpServer('old')
  await attempt
  assert.deepEqual([servers, [...connected], [...renewed]], [[], [], []])
})

test('pages see neither the secret nor the path of a server, nor ask others for the icon of a private one', () => {
  const shown = toPublicCustomMcpServer(server('keyed', 'client secret'))
  assert.deepEqual([shown.url, shown.oauthClientSecret], ['https://keyed.example', null])
  assert.equal(toPublicCustomMcpServer({ ...server('odd'), url: 'secret' }).url, '[redacted]')
  assert.equal(toPublicCustomMcpServer({ ...server('home'), url: 'http://10.0.0.1/mcp' }).iconUrl, null)
})
