/** Ready-made agents that the user can bring in. */
import type { AgentSpec } from './agent-specs.ts'

export type AgentCatalogEntry = {
  id: string
  name: string
  description: string
  author: string
  category: string
  /** Ids of services without which it can't do its work. */
  requiredConnectors: string[]
  tags: string[]
  source: 'official' | 'community'
  /** The service that it is made for. */
  vendor?: string
  repoUrl: string
  /** MCP servers that go well with it; nothing installs them. */
  recommendedMcps: string[]
  stars?: number
  /** The agent itself. */
  config: AgentSpec
}

export type AgentCatalogRequests = {
  'tarvio:agent-marketplace-list': (request?: { forceRefresh?: boolean }) => {
    entries: AgentCatalogEntry[]
    error: string | null
  }
}
