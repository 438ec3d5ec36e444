/** An agent as a file, and as what the user pastes to share it. */
import type { AgentSpec } from '../../../window-bridge/agent-specs.ts'

/** Where the community keeps the agents that its members share. */
const COMMUNITY_REGISTRY = 'github.com/tarvio/agent-registry'

export function exportJsonString(config: AgentSpec): string {
  return JSON.stringify(config, null, 2)
}

export function exportFileName({ name }: AgentSpec): string {
  const words = name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  return `${words}.tarvio-agent.json`
}

export function shareSnippet(config: AgentSpec): string {
  const lines = [
    `# Shared agent: ${config.name}`,
    '',
    `Paste this into the Tarvio agent registry (${COMMUNITY_REGISTRY}) to share with the community.`,
    '',
    '```json',
    exportJsonString(config),
    '```',
  ]
  return lines.map((line) => `${line}\n`).join('')
}
