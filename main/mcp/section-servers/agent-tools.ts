/** The tools of an MCP server in the form in which agents have theirs. */
import type { McpToolRecord } from '../../../window-bridge/mcp-servers.ts'
import { settle } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AgentTool, AgentToolResult } from '../../agents/runtime/run/tools/agent-tool.ts'
import { markCut } from '../../cut-text.ts'
import { keepWhole } from '../../engine/tools/keep-whole.ts'
import { toFittingJson } from '../../engine/turn/tool-output.ts'
import { pictureForModels } from '../../files/smaller-picture.ts'
import { jsonSchemaToToolParameters } from '../../providers/completions/plain-parameters.ts'
import { MAY_BE_DONE } from '../../unanswered-act.ts'
import type { McpClient } from '../mcp-client.ts'
import { readFailure } from '../mcp-errors.ts'
import { buildMcpToolName, shortenToolName } from '../tool-names.ts'
import { type McpPicture, readMcpResult } from '../tool-results.ts'
import type { AgentMcpClient } from './agent-mcp-client.ts'

/**
 * Holds for the server's part and the tool's part alike, so `shortenToolName` gets at most 165
 * characters: `mcp_`, 80, `_` and 80.
 */
const MAX_NAME_PART_LENGTH = 80
const MAX_RESULT_LENGTH = 5_000
/** Of an agent's `execute_command`. */
const SHOWN_OF_OUTPUT = 3_000

export function mcpToolsToAgentTools(
  tools: McpToolRecord[],
  client: Pick<AgentMcpClient, 'callTool'>,
  serverName: string,
): AgentTool[] {
  // The second argument carries the names as they were written, since cleaning loses differences:
  // `Docs API` and `docs-api` both become `docs_api`.
  return tools.map(({ name, title, description, inputSchema }) => ({
    name: shortenToolName(`mcp_${agentMcpToolName(serverName)}_${agentMcpToolName(name)}`, `${serverName}:${name}`),
    label: `${serverName}: ${title || name}`,
    description: description || `MCP tool from ${serverName}`,
    parameters: parametersOf(inputSchema),
    async execute(_toolCallId, args, signal) {
      try {
        // The server knows the tool by its own `name`, not by the shortened one that the model
        // uses.
        const result = await client.callTool(name, args, signal)
        return {
          content: await renderMcpToolResult(result),
          ...(isRecord(result) && { details: result }),
          ...(isRecord(result) && result['isError'] === true && { isError: true }),
        }
      } catch (error) {
        // A failed call becomes a result that the model can read, instead of an exception in the
        // agent's run.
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

/**
 * Keyed by the schema object itself: an equal copy is converted anew, and an entry can go once its
 * schema is no longer used.
 */
const knownParameters = new WeakMap<object, object>()

/** Each run of each agent asks for those of all servers. */
function parametersOf(schema: unknown): object {
  const known = isRecord(schema) && knownParameters.get(schema)
  if (known) return known
  const parameters = jsonSchemaToToolParameters(schema)
  if (isRecord(schema)) knownParameters.set(schema, parameters)
  return parameters
}

/** Those of the servers that the user has added for everybody. */
export function userMcpTools(client: Pick<McpClient, 'getAllDiscoveredTools' | 'callTool'>): AgentTool[] {
  return client.getAllDiscoveredTools().flatMap(({ serverId, tool }) => {
    const callTool = async (name: string, args: object, signal: AbortSignal) => {
      const result = await client.callTool(serverId, name, args, signal)
      // A failure may also come back as a value with a `code`. Thrown here, it reaches the model
      // through the `catch` of `execute`. An error without `code` is the tool's own answer and
      // passes as a result.
      if (!('code' in result) || result.isError !== true) return result
      throw new Error(result.code === 'TIMEOUT' ? `The server gave no answer. ${MAY_BE_DONE}` : String(result.message))
    }
    const name = buildMcpToolName(serverId, tool.name)
    // Replaces the name that `mcpToolsToAgentTools` has built; the label keeps `serverId`.
    return mcpToolsToAgentTools([tool], { callTool }, serverId).map((ofAgent) => ({ ...ofAgent, name }))
  })
}

/**
 * `Docs API` becomes `docs_api`, and `!` leaves nothing and becomes `tool`. A run of other
 * characters gives a single underscore, so removing one at each end is enough.
 */
function agentMcpToolName(text: string): string {
  const name = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
  return name.slice(0, MAX_NAME_PART_LENGTH) || 'tool'
}

/** Of a long text the beginning, and of a long list something of each entry as far as that is enough. */
export async function renderMcpToolResult(result: unknown): Promise<AgentToolResult['content']> {
  const { text, data, pictures } = await readMcpResult(result)
  const shown = await Promise.all(pictures.map(showPicture))
  // Empty text is dropped beside pictures but kept when there are none, so that the content has at
  // least one entry.
  if (text.length <= MAX_RESULT_LENGTH) return text || !shown.length ? [{ type: 'text', text }, ...shown] : shown
  const { note } = await keepWhole(text, SHOWN_OF_OUTPUT)
  // Plain text is cut at 5,000 characters. Other data is first fitted as JSON, so that late
  // entries of a list can still show.
  const start = markCut(isText(data) ? data : toFittingJson(data, MAX_RESULT_LENGTH), MAX_RESULT_LENGTH)
  return [{ type: 'text', text: `${start}\n${note}` }, ...shown]
}

async function showPicture({ data }: McpPicture): Promise<AgentToolResult['content'][number]> {
  // A picture that fails turns into a line of text, so the others and the answer's text still
  // arrive.
  const picture = await settle(pictureForModels(Buffer.from(data, 'base64')))
  return picture.ok
    ? { type: 'image', data: picture.value.toString('base64'), mimeType: 'image/jpeg' }
    : { type: 'text', text: `[A picture that cannot be read: ${picture.error}]` }
}
