/*
 * Connects a server, lists its tools and disconnects it, and measures how long each step takes. A
 * failure skips the steps up to the teardown, which runs in either case.
 */
import type { McpSelfTestResult, McpServerConfig } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { McpClient } from '../mcp-client.ts'
import type { McpServerStatuses } from '../status/mcp-server-statuses.ts'

const SAMPLE_SIZE = 10

/** Never fails. The server is disconnected afterwards, also when it was connected before. */
export async function selfTestMcpServer(
  client: Pick<McpClient, 'connect' | 'discoverTools' | 'disconnect'>,
  statuses: Pick<McpServerStatuses, 'getMcpStatus'>,
  serverId: string,
  config: McpServerConfig,
): Promise<McpSelfTestResult> {
  // Filled step by step, so a failure keeps what was measured before it: if the listing fails,
  // connectMs is real and the rest stays zero or empty.
  const result = { connectMs: 0, listToolsMs: 0, toolsSample: [] as string[], totalTools: 0 }
  let error: McpSelfTestResult['error']
  try {
    result.connectMs = (await timed(() => client.connect(serverId, config))).milliseconds
    const listing = await timed(() => client.discoverTools(serverId))
    result.listToolsMs = listing.milliseconds
    result.toolsSample = listing.answer.slice(0, SAMPLE_SIZE).map(({ name }) => name)
    result.totalTools = listing.answer.length
  } catch (failure) {
    error = { code: 'self-test-failed', message: errorMessage(failure) }
  }
  // An error of the disconnect is swallowed and changes neither `ok` nor an earlier error. The
  // status below is read after it.
  const { milliseconds: teardownMs } = await timed(() => client.disconnect(serverId).catch(() => {}))
  return { serverId, ok: !error, ...result, teardownMs, status: statuses.getMcpStatus(serverId), error }
}

/**
 * Work that fails gives no time: its error passes through.
 */
async function timed<Answer>(work: () => Promise<Answer>): Promise<{ answer: Answer; milliseconds: number }> {
  const startedAt = performance.now()
  const answer = await work()
  return { answer, milliseconds: Math.round(performance.now() - startedAt) }
}
