/** Services refuse a whole request for one tool too many, or one that they can't read. */
import { cutText } from '../../cut-text.ts'
import { declareFurtherTools, readFurtherCall } from '../../engine/tools/further-tools.ts'
import { type AgentTool, toolTextResult } from '../runtime/run/tools/agent-tool.ts'
import { isAgentToolName } from './tool-table.ts'

const MAX_TOOLS = 128
const MAX_DESCRIPTION_LENGTH = 1_024
const TOOL_NAME = /^[a-zA-Z0-9_-]{1,64}$/

/**
 * Tarvio's own tools come first; the agent's and those of MCP servers get the room that is left. What has none is reached through
 * one more, as are the `further` ones: each run would pay for their descriptions. Each name once.
 */
export function keepSendableTools(
  tools: AgentTool[],
  further: AgentTool[],
  log: (message: string) => void,
): AgentTool[] {
  const named = new Map(tools.toReversed().map((tool) => [tool.name, tool]))
  const sendable = tools.filter((tool) => named.get(tool.name) === tool && TOOL_NAME.test(tool.name))
  const refused = tools.filter((tool) => !sendable.includes(tool)).map(({ name }) => cutText(name, 64))
  if (refused.length > 0) log(`${refused.length} tools left out: ${refused.slice(0, 20).join(', ')}`)

  let room = MAX_TOOLS - 1 - sendable.filter(({ name }) => isAgentToolName(name)).length
  const kept = sendable.filter(({ name }) => isAgentToolName(name) || room-- > 0)
  const others = [...sendable.filter((tool) => !kept.includes(tool)), ...further]
  const offered = others.length > 0 ? [...kept, furtherTool(others)] : kept
  return offered.map((tool) => ({ ...tool, description: cutText(tool.description, MAX_DESCRIPTION_LENGTH) }))
}

function furtherTool(tools: AgentTool[]): AgentTool {
  return {
    ...declareFurtherTools(tools),
    async execute(toolCallId, call, signal) {
      const { tool, args, told } = readFurtherCall(tools, call)
      return tool ? tool.execute(toolCallId, args, signal) : toolTextResult(JSON.stringify(told))
    },
  }
}
