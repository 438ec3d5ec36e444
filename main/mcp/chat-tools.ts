import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { BuiltinTool } from '../engine/index.ts'
import { fitsAnswer } from '../engine/tools/fits-answer.ts'
import { keepWhole } from '../engine/tools/keep-whole.ts'
import { MAY_BE_DONE } from '../unanswered-act.ts'
import type { McpClient } from './mcp-client.ts'
import { buildMcpToolName } from './tool-names.ts'
import { readMcpResult } from './tool-results.ts'

/** The tools of the user's MCP servers, as the main chat's models get them. */
export function mcpToolsToChatTools(client: Pick<McpClient, 'getAllDiscoveredTools' | 'callTool'>): BuiltinTool[] {
  return client.getAllDiscoveredTools().map(({ serverId, tool }) => ({
    name: buildMcpToolName(serverId, tool.name),
    description: tool.description || `MCP tool ${tool.name} on ${serverId}`,
    parameters: readMcpToolParameters(tool.inputSchema),
    async execute(args, { signal }) {
      const result = await client.callTool(serverId, tool.name, args, signal)
      if (result.isError === true && result.code === 'TIMEOUT') return { ...result, note: MAY_BE_DONE }
      return 'content' in result ? readableResult(result) : result
    },
    mcpOwner: { serverId, toolName: tool.name },
  }))
}

async function readableResult(result: Record<string, unknown>) {
  const { text, data, pictures } = await readMcpResult(result)
  const isWhole = fitsAnswer(text)
  return {
    ...(!isWhole && (await keepWhole(text))),
    ...(result['isError'] === true && { isError: true }),
    content: [...(text ? [{ type: 'text', text: isWhole ? text : data }] : []), ...pictures],
  }
}

/** Models refuse a schema that is not one of an object. */
export function readMcpToolParameters(schema: unknown): BuiltinTool['parameters'] {
  if (!isRecord(schema)) return { type: 'object', properties: {}, required: [] }
  const { properties, required } = schema
  return {
    ...schema,
    type: 'object',
    properties: isRecord(properties) ? (properties as Record<string, object>) : {},
    required: Array.isArray(required) ? required.filter(isText) : [],
  }
}
