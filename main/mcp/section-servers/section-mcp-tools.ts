import type { McpToolRecord } from '../../../window-bridge/mcp-servers.ts'
import type { SectionMcpServer } from '../../../window-bridge/organisation.ts'
import type { AgentTool } from '../../agents/runtime/run/tools/agent-tool.ts'
import { classifyMcpError } from '../status/classify-mcp-error.ts'
import { agentMcpServerId, type McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { describeAddress } from '../transports/http-messages.ts'
import { AgentMcpClient, type AgentMcpClientDependencies, type SectionServerAddress } from './agent-mcp-client.ts'
import { mcpToolsToAgentTools } from './agent-tools.ts'

/** For so long a server is not connected anew, whether it could not be reached or has changed its tools. */
const RECONNECT_AFTER_MS = 300_000

type Section = {
  fingerprint: string
  tools: Promise<AgentTool[]>
  clients: AgentMcpClient[]
  connectedAt: number
  /** A server could not be reached, or has other tools by now. */
  isOutdated: boolean
}

type Dependencies = AgentMcpClientDependencies & { statuses: McpServerStatuses; now: () => number }

/** The MCP servers of the organisation's sections. All agents of a section share one set of connections. */
export class SectionMcpTools {
  readonly #dependencies: Dependencies
  readonly #sections = new Map<string, Section>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async getAgentMcpTools(sectionId: string, servers: SectionMcpServer[]): Promise<AgentTool[]> {
    const { now } = this.#dependencies
    const used = servers.filter(({ enabled, url }) => enabled && url.trim()).map(readAddress)
    const fingerprint = JSON.stringify(used.map(({ headers, ...server }) => [server, Object.entries(headers).sort()]))
    const known = this.#sections.get(sectionId)
    const isDueAgain = known?.isOutdated && Math.abs(now() - known.connectedAt) >= RECONNECT_AFTER_MS
    if (known?.fingerprint === fingerprint && !isDueAgain) return known.tools

    this.#sections.delete(sectionId)
    if (known) retireSection(known)
    if (used.length === 0) return []
    const section: Section = {
      fingerprint,
      tools: Promise.resolve([]),
      clients: [],
      connectedAt: now(),
      isOutdated: false,
    }
    this.#sections.set(sectionId, section)
    section.tools = this.#connect(section, used)
    return section.tools
  }

  /** For a server that is not stored yet. */
  async listRemoteMcpTools(url: string, headers: Record<string, string>): Promise<McpToolRecord[]> {
    const client = await AgentMcpClient.open({ name: url, url, headers }, this.#dependencies)
    try {
      return await client.listTools()
    } finally {
      await client.close()
    }
  }

  /** At an account switch and at quit. */
  close(): void {
    for (const section of this.#sections.values()) closeSection(section)
    this.#sections.clear()
  }

  async #connect(section: Section, servers: SectionServerAddress[]): Promise<AgentTool[]> {
    // All at once: an agent waits for them, and one that is silent takes most of a minute.
    const tools = await Promise.all(
      servers.map(async (server) => {
        try {
          return await this.#connectServer(server, section)
        } catch (error) {
          section.isOutdated = true
          const { status } = classifyMcpError(error)
          const place = `${server.name} (${describeAddress(server.url)})`
          this.#dependencies.log(`MCP: Failed to connect to ${place} [${status.code}]: ${status.message}`)
          this.#report(server, { status: 'error', error: status, attemptedNow: true })
          return []
        }
      }),
    )
    return tools.flat()
  }

  async #connectServer(server: SectionServerAddress, section: Section): Promise<AgentTool[]> {
    this.#report(server, { status: 'connecting', retryCount: 0, attemptedNow: true, error: null })
    const onToolsChanged = () => {
      section.isOutdated = true
    }
    const client = await AgentMcpClient.open(server, { ...this.#dependencies, onToolsChanged })
    section.clients.push(client)
    const tools = await client.listTools()
    this.#dependencies.log(`MCP: Discovered ${tools.length} tools from ${server.name}`)
    this.#report(server, { status: 'connected', toolCount: tools.length })
    return mcpToolsToAgentTools(tools, client, server.name)
  }

  #report({ name }: SectionServerAddress, patch: Parameters<McpServerStatuses['updateMcpStatus']>[1]) {
    this.#dependencies.statuses.updateMcpStatus(agentMcpServerId(name), patch)
  }
}

/** The user's key often stands in the address, and models read the name. */
function readAddress({ name, url, headers = {} }: SectionMcpServer): SectionServerAddress {
  return { name: name.trim() || describeAddress(url.trim()), url: url.trim(), headers }
}

/** Agents that began earlier may still be waiting for an answer, and would take what is done for a failure. */
async function retireSection(section: Section) {
  await section.tools
  await Promise.all(section.clients.map((client) => client.whenIdle()))
  await closeSection(section)
}

/** Nobody waits for it: a server may still be on its way. */
async function closeSection({ tools, clients }: Section) {
  await tools
  await Promise.allSettled(clients.map((client) => client.close()))
}
