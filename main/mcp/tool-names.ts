import { createHash } from 'node:crypto'

/** OpenAI refuses a request in which a tool has a longer name. */
const MAX_TOOL_NAME_LENGTH = 64
const KEPT_LENGTH = 55

/** How the chat's models and the coding CLIs know a tool of an MCP server. */
export function buildMcpToolName(serverId: string, toolName: string): string {
  const name = `mcp_${clean(serverId) || 'server'}_${clean(toolName) || 'tool'}`
  return shortenToolName(name, `${serverId}:${toolName}`)
}

/** Names with the same beginning stay apart by what they were made of. */
export function shortenToolName(name: string, origin: string): string {
  if (name.length <= MAX_TOOL_NAME_LENGTH) return name
  const hash = createHash('sha1').update(origin).digest('hex').slice(0, 8)
  return `${name.slice(0, KEPT_LENGTH).replace(/_+$/, '')}_${hash}`
}

function clean(text: string): string {
  return text
    .replace(/[^A-Za-z0-9_-]+/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
}
