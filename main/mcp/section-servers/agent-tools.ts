/** The tools of an MCP server in the form in which agents have theirs. */
import type { McpToolRecord } from '../../../window-bridge/mcp-servers.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AgentTool } from '../../agents/runtime/run/tools/agent-tool.ts'
import { cutText } from '../../cut-text.ts'
import { readFailure } from '../mcp-errors.ts'
import { shortenToolName } from '../tool-names.ts'
import type { AgentMcpClient } from './agent-mcp-client.ts'
import { jsonSchemaToToolParameters } from './tool-parameters.ts'

const MAX_NAME_PART_LENGTH = 80
const MAX_RESULT_LENGTH = 5_000

export function mcpToolsToAgentTools(
  tools: McpToolRecord[],
  client: Pick<AgentMcpClient, 'callTool'>,
  serverName: string,
): AgentTool[] {
  return tools.map(({ name, title, description, inputSchema }) => ({
    name: shortenToolName(`mcp_${agentMcpToolName(serverName)}_${agentMcpToolName(name)}`, `${serverName}:${name}`),
    label: `${serverName}: ${title || name}`,
    description: description || `MCP tool from ${serverName}`,
    parameters: jsonSchemaToToolParameters(inputSchema),
    async execute(_toolCallId, args, signal) {
      try {
        const result = await client.callTool(name, args, signal)
        const text = renderMcpToolResult(result)
        return {
          content: [{ type: 'text', text }],
          ...(isRecord(result) && { details: result }),
          ...(isRecord(result) && result['isError'] === true && { isError: true }),
        }
      } catch (error) {
        const message = readFailure(error)
        return {
          content: [{ type: 'text', text: `MCP tool error: ${message}` }],
          details: { error: message },
          isError: true,
        }
      }
    },
  }))
}

function agentMcpToolName(text: string): string {
  const name = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
  return name.slice(0, MAX_NAME_PART_LENGTH) || 'tool'
}

export function renderMcpToolResult(result: unknown): string {
  const text = readText(result)
  return text.length > MAX_RESULT_LENGTH ? `${cutText(text, MAX_RESULT_LENGTH)}\n[...truncated]` : text
}

function readText(result: unknown): string {
  if (isText(result)) return result
  if (!isRecord(result)) return JSON.stringify(result, null, 2) ?? String(result)
  const { content, structuredContent } = result
  const items = (Array.isArray(content) ? content : []).filter(isRecord)
  const texts = items
    .map(({ type, text, resource }) => (type === 'text' ? text : isRecord(resource) && resource['text'])) // a file is a resource
    .filter(isText)
    .map((text) => text.trim())
    .filter(Boolean)
  const others = items.length > 0 ? { ...result, content: items.map(withoutBytes) } : result
  return texts.join('\n\n') || JSON.stringify(structuredContent ?? others, null, 2)
}

/** In base64, a picture tells a model nothing, and costs as much as pages of text. */
function withoutBytes({ data: _data, resource, ...item }: Record<string, unknown>) {
  return { ...item, ...(isRecord(resource) && { resource: { ...resource, blob: undefined } }) }
}
