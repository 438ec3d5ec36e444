/**
 * Services refuse a request with more than 128 tools, and the user's MCP servers may have a hundred each. One tool then stands
 * for all that have no room.
 */
import { isText } from '../../../window-bridge/shapes.ts'
import { readMeantArguments } from '../../model-text/meant-arguments.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'

type Tool = { name: string; description: string; parameters: object }

/** The one for `tools`. */
export function declareFurtherTools(tools: Tool[]) {
  return {
    name: 'use_mcp_tool',
    description:
      "Has the other tools of the user's MCP servers, which had no room of their own. Call it with the name alone to read what the tool does and takes, and then with its arguments.",
    parameters: {
      type: 'object' as const,
      properties: {
        name: { type: 'string', enum: [...new Set(tools.map(({ name }) => name))] },
        // Of no type: some models write the object itself, others its text.
        arguments: { description: 'Those of the tool, as a JSON object, such as {"id": 7}, or {} for none.' },
      },
      required: ['name'],
    },
  }
}

/** Finds the tool that is called, or answers what the model has to know first. */
export function readFurtherCall<Called extends Tool>(tools: Called[], call: Record<string, unknown>) {
  const tool = tools.find(({ name }) => name === call['name'])
  if (!tool) return { told: { error: `There is no tool "${call['name']}".` } }
  const { description, parameters } = tool
  const given = call['arguments']
  if (!given) return { told: { description, parameters } }
  const args = parseToolArguments(isText(given) ? given : JSON.stringify(given))
  return args
    ? { tool, args: readMeantArguments(args, parameters) }
    : { told: { error: 'The arguments are no valid JSON object, so nothing was done.', parameters } }
}
