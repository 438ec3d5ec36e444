/** Services refuse a whole request for one tool too many, or one that they can't read. */
import { cutText } from '../../cut-text.ts'
import type { AgentTool } from '../runtime/run/tools/agent-tool.ts'
import { isAgentToolName } from './tool-table.ts'

const MAX_TOOLS = 128
const MAX_DESCRIPTION_LENGTH = 1_024
const TOOL_NAME = /^[a-zA-Z0-9_-]{1,64}$/

/** Tarvio's own tools come first; the agent's and those of MCP servers get the room that is left. Each name once. */
export function keepSendableTools(tools: AgentTool[], log: (message: string) => void): AgentTool[] {
  const named = new Map(tools.toReversed().map((tool) => [tool.name, tool]))
  const sendable = tools.filter((tool) => named.get(tool.name) === tool && TOOL_NAME.test(tool.name))
  let room = MAX_TOOLS - sendable.filter(({ name }) => isAgentToolName(name)).length
  const kept = sendable.filter(({ name }) => isAgentToolName(name) || room-- > 0)
  const leftOut = tools.filter((tool) => !kept.includes(tool)).map(({ name }) => cutText(name, 64))
  if (leftOut.length > 0) log(`${leftOut.length} tools left out: ${leftOut.slice(0, 20).join(', ')}`)
  return kept.map((tool) => ({ ...tool, description: cutText(tool.description, MAX_DESCRIPTION_LENGTH) }))
}
