/** Gives the connected services to the coding CLIs: they start it for each run and talk to it over its two streams. */
import type { Readable, Writable } from 'node:stream'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { serveMcp } from '../mcp-stdio/serve-mcp.ts'
import { asRecord } from './chat-tools.ts'
import type { ConnectedApps } from './connected-apps.ts'
import type { ConnectorHealthDaemon } from './connector-health-daemon.ts'
import type { ConnectorsService } from './connectors-service.ts'

/** Some CLIs give a server up after ten seconds, and would then have no tools at all. */
const MAX_LISTING_DELAY_MS = 5_000

type Dependencies = {
  connectorsService: Pick<ConnectorsService, 'getConnectedToolSpecs' | 'callTool' | 'healthKeyOfTool'>
  connectedApps: Pick<ConnectedApps, 'refresh'>
  healthDaemon: Pick<ConnectorHealthDaemon, 'probeOnFirstUse'>
  /** Connects the user's own MCP servers. Never rejects. */
  beforeListTools: () => Promise<void>
  /** Throws when the tools are not for whoever is signed in now. */
  beforeCall: () => void
  version: string
  input: Readable
  output: Writable
}

/** Returns when the CLI has ended its side. */
export function runConnectorsMcpServer(dependencies: Dependencies): Promise<void> {
  const { connectorsService, connectedApps, healthDaemon, beforeListTools, beforeCall, version, input, output } =
    dependencies
  return serveMcp(
    {
      name: 'tarvio-connectors',
      version,
      instructions: 'Has tools only for services that the user has connected, such as mail, calendar and files.',
      async listTools() {
        await atMost(MAX_LISTING_DELAY_MS, Promise.all([beforeListTools(), connectedApps.refresh()]))
        return connectorsService.getConnectedToolSpecs()
      },
      async callTool(name, args) {
        beforeCall()
        const key = connectorsService.healthKeyOfTool(name, args)
        if (key !== null) await healthDaemon.probeOnFirstUse(key)
        const result = await connectorsService.callTool(name, args)
        // Of an MCP server, it has the right form already: pictures would else arrive as text.
        if (name.startsWith('mcp_') && isRecord(result) && Array.isArray(result['content'])) return result
        const text = isText(result) ? result : JSON.stringify(result, null, 2)
        return { content: [{ type: 'text', text }], structuredContent: asRecord(result) }
      },
    },
    input,
    output,
  )
}

async function atMost(delayMs: number, work: Promise<unknown>) {
  const { promise, resolve } = Promise.withResolvers<void>()
  const timeout = setTimeout(resolve, delayMs)
  await Promise.race([work, promise])
  clearTimeout(timeout)
}
