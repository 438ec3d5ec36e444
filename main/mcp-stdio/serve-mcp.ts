/**
 * The part that all MCP servers of the app have in common: they talk to the program that started them over its two streams,
 * and differ in their tools only.
 */
import type { Readable, Writable } from 'node:stream'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { readMeantArguments } from '../model-text/meant-arguments.ts'
import { MessageFraming } from './message-framing.ts'

export type McpTool = { name: string; description: string; inputSchema: object }

export type McpServer = {
  name: string
  version: string
  /** What its tools are for: some clients show their models no more than this until they search for a tool. */
  instructions: string
  listTools(): McpTool[] | Promise<McpTool[]>
  /** Answers the reply's `result`. The signal fires when the client takes the call back. */
  callTool(name: string, args: Record<string, unknown>, signal: AbortSignal): Promise<object>
}

/** Chooses the code of the reply; any other error gets the general one. */
export class McpError extends Error {
  readonly code: number

  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

export const MCP_METHOD_NOT_FOUND = -32601
const TOOL_FAILED = -32000
const PROTOCOL_VERSION = '2024-11-05'

/** Returns when the input has ended and every answer is written. */
export async function serveMcp(server: McpServer, input: Readable, output: Writable): Promise<void> {
  const framing = new MessageFraming()
  const running = new Set<Promise<void>>()
  const requests = new Map<unknown, AbortController>()
  const schemas: Schemas = new Map()
  const receive = (text: string) => {
    for (const message of parseMessages(text)) {
      const answered = answer(message).finally(() => running.delete(answered))
      running.add(answered)
    }
  }
  const answer = async (message: Record<string, unknown>) => {
    const { id, method } = message
    const params = isRecord(message.params) ? message.params : {}
    if (!isText(id) && !isNumber(id)) {
      if (method === 'notifications/cancelled') requests.get(params.requestId)?.abort()
      return
    }
    const request = new AbortController()
    requests.set(id, request)
    const reply = await handle({ server, schemas }, method, params, request.signal).then(
      (result) => ({ result }),
      (error) => ({
        error: { code: error instanceof McpError ? error.code : TOOL_FAILED, message: errorMessage(error) },
      }),
    )
    requests.delete(id)
    const text = framing.write(JSON.stringify({ jsonrpc: '2.0', id, ...reply }))
    await new Promise((written) => output.write(text, written)) // also when the reader has gone
  }

  try {
    for await (const bytes of input) for (const text of framing.read(bytes)) receive(text)
    receive(framing.readRest())
  } catch {
    // The client has gone without ending its input, which says the same.
  }
  await Promise.all(running)
}

/** Those of the tools that the client has seen, by their names. */
type Schemas = Map<string, object>

async function handle(
  { server, schemas }: { server: McpServer; schemas: Schemas },
  method: unknown,
  params: Record<string, unknown>,
  signal: AbortSignal,
): Promise<object> {
  switch (method) {
    case 'initialize': {
      const { protocolVersion } = params
      return {
        protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : PROTOCOL_VERSION,
        capabilities: { tools: {} },
        serverInfo: { name: server.name, version: server.version },
        instructions: server.instructions,
      }
    }
    case 'ping':
      return {}
    case 'tools/list': {
      const tools = await server.listTools()
      for (const { name, inputSchema } of tools) schemas.set(name, inputSchema)
      return { tools }
    }
    case 'tools/call': {
      const name = isText(params.name) ? params.name : ''
      const args = isRecord(params.arguments) ? params.arguments : {}
      return server.callTool(name, readMeantArguments(args, schemas.get(name) ?? {}), signal)
    }
    default:
      throw new McpError(MCP_METHOD_NOT_FOUND, `Method not found: ${method}`)
  }
}

/** A list is a batch, each of whose messages is answered by itself. What is not JSON is skipped. */
function parseMessages(text: string): Record<string, unknown>[] {
  try {
    const value: unknown = JSON.parse(text)
    return (Array.isArray(value) ? value : [value]).filter(isRecord)
  } catch {
    return []
  }
}
