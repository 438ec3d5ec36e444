import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CONNECTOR_CATALOG } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { CustomMcpServer } from '../mcp/index.ts'
import { buildConnectorStateList } from './connector-list.ts'
import { ConnectorMcpLinks } from './connector-mcp-links.ts'

/** Linear offers its tools by a server of its own here. */
const catalog = CONNECTOR_CATALOG.map((connector) =>
  connector.id === 'linear' ? { ...connector, mcpServerUrl: 'https://mcp.linear.example' } : connector,
)
const state = (id: string) => ({ id, connected: true, accessToken: null }) as ConnectorState

test("the pages' list holds services with their health, and the user's own servers with their icons", () => {
  const server = (id: string, url: string) => ({ id, url, name: id, iconUrl: null, addedAt: 5 }) as CustomMcpServer
  const list = buildConnectorStateList({
    catalog,
    connectorManager: { listPublicStates: () => [state('gmail'), state('linear')] },
    healthDaemon: {
      getHealth: (connectorId) => ({ connectorId, state: 'stale', lastChecked: 1, lastError: 'why' }),
    },
    mcpClient: {
      getConnectionState: (id) => (id === 'custom:a' ? 'connected' : 'error'),
      getAllDiscoveredTools: () => [{ serverId: 'custom:a', tool: { name: 'find' } }],
    },
    customMcpServerStore: {
      list: () => [server('custom:a', 'https://a.example.com/secret'), server('custom:b', 'http://10.0.0.1/')],
    },
  })
  assert.deepEqual(
    list.map(({ id, connected, health, mcpState, mcpToolCount }) => [id, connected, health, mcpState, mcpToolCount]),
    [
      ['gmail', true, 'stale', undefined, undefined],
      ['linear', true, 'stale', 'error', 0],
      ['custom:a', true, undefined, 'connected', 1],
      ['custom:b', false, undefined, 'error', 0],
    ],
  )
  assert.match(list[2]!.iconUrl!, /domain=a\.example\.com&sz=64$/)
  assert.equal(list[3]!.iconUrl, null)
})

function createLinks() {
  const seen = {
    connects: 0,
    disconnected: [] as string[],
    marked: [] as string[],
    account: 'a',
    isDisconnected: false,
  }
  const connecting = Promise.withResolvers<void>()
  const links = new ConnectorMcpLinks({
    catalog,
    connectorManager: { ensureFreshAccessToken: async () => 'token', getPublicState: state },
    mcpClient: { disconnect: async (id) => void seen.disconnected.push(id), getAllDiscoveredTools: () => [] },
    mcpOAuthManager: {
      connectWithAuth(_id, config) {
        assert.deepEqual(config, {
          url: 'https://mcp.linear.example',
          transport: 'streamable-http',
          authToken: 'token',
        })
        seen.connects++
        return connecting.promise
      },
    },
    mcpConnectionPrefs: {
      clearUserDisconnected() {},
      shouldAutoReconnect: () => !seen.isDisconnected,
      markConnected: (id) => seen.marked.push(id),
    },
    getCurrentAccountId: () => seen.account,
    broadcastConnectorStates() {},
    log() {},
  })
  return { links, seen, connecting }
}

test("a service's own MCP server is connected once", async () => {
  const { links, seen, connecting } = createLinks()
  const calls = [links.connectConnectorMcp('linear'), links.connectConnectorMcp('linear')]
  connecting.resolve()
  await Promise.all([...calls, links.connectConnectorMcp('gmail')])
  assert.deepEqual([seen.connects, seen.marked, seen.disconnected], [1, ['linear'], []])
})

const changes = { 'has disconnected it': { isDisconnected: true }, 'has signed out': { account: 'b' } }
for (const [change, fields] of Object.entries(changes)) {
  test(`a service's MCP server is let go when the user ${change} meanwhile`, async () => {
    const { links, seen, connecting } = createLinks()
    const connected = links.connectConnectorMcp('linear')
    await new Promise(setImmediate)
    Object.assign(seen, fields)
    connecting.resolve()
    await connected
    assert.deepEqual([seen.marked, seen.disconnected], [[], ['linear']])
  })
}
