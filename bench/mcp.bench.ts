/*
 * Measures what the app's own MCP layer adds to the protocol. For calls, its client and the
 * official one talk to the same local server and take turns at the same echo tool. For the tools
 * of a model turn, the conversion runs on made-up lists from 100 and from 10 servers, without a
 * network, which shows how the cost grows with their number.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { McpClient, McpServerStatuses, mcpToolsToChatTools } from '../main/mcp/index.ts'
import { startMcpServer } from '../main/mcp/mcp-server-fixture.ts'
import { createMcpTransport } from '../main/mcp/transports/mcp-transport.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 100
const TOOLS = 20

export async function measure(): Promise<Figure[]> {
  return [await measureCall(), await measureTools()]
}

async function measureCall(): Promise<Figure> {
  const server = await startMcpServer('streamable-http')
  const client = new McpClient({
    createTransport: (config, handlers) =>
      createMcpTransport(config, handlers, { fetch, environment: {}, log: console.error }),
    statuses: new McpServerStatuses({ now: Date.now }),
    now: Date.now,
    log() {},
  })
  const official = new Client({ name: 'bench', version: '1' })
  // Both clients connect before the clock starts, so the handshake is not part of a call.
  try {
    await client.connect('a', { transport: 'streamable-http', url: server.url })
    await official.connect(new StreamableHTTPClientTransport(new URL(server.url)))
    const [measured, yardstickMeasured] = await timeInTurns(
      ROUNDS,
      () => client.callTool('a', 'echo', { text: 'hello' }),
      () => official.callTool({ name: 'echo', arguments: { text: 'hello' } }),
    )
    return {
      figure: 'a call of a tool of an MCP server',
      measured: measured!,
      yardstick: 'by the official client alone',
      yardstickMeasured: yardstickMeasured!,
    }
  } finally {
    // The clients close before the server stops, so they do not lose it in the middle of a
    // connection.
    await client.closeAll()
    await official.close()
    server.stop()
  }
}

async function measureTools(): Promise<Figure> {
  // With 20 tools per server this gives lists of 2,000 and 200. Index 45 belongs to server-2,
  // since 45 / 20 is rounded down.
  const [hundred, ten] = [100, 10].map((count) => {
    const tools = Array.from({ length: count * TOOLS }, (_, index) => ({
      serverId: `custom:server-${Math.floor(index / TOOLS)}`,
      tool: { name: `tool ${index}`, inputSchema: { type: 'object', properties: { text: { type: 'string' } } } },
    }))
    return { getAllDiscoveredTools: () => tools, callTool: async () => ({}) }
  })
  // The lists exist beforehand, so the time is that of the conversion. Ten times the tools should
  // be read against the yardstick with that factor in mind.
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    () => mcpToolsToChatTools(hundred!),
    () => mcpToolsToChatTools(ten!),
  )
  return {
    figure: `the tools of one model turn from 100 MCP servers of ${TOOLS} tools`,
    measured: measured!,
    yardstick: 'from 10',
    yardstickMeasured: yardstickMeasured!,
  }
}
