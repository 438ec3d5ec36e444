/**
 * The MCP server that coding CLIs start to reach the vault. It holds no memories of its own: each tool call goes to the
 * running app, which may also be started later than this server.
 */
import type { Readable, Writable } from 'node:stream'
import { isRecord } from '../../window-bridge/shapes.ts'
import { noteAccount } from '../mcp-stdio/same-account.ts'
import { MCP_METHOD_NOT_FOUND, McpError, serveMcp } from '../mcp-stdio/serve-mcp.ts'
import { VaultRpcClientError } from './rpc-errors.ts'
import { VAULT_MCP_TOOLS } from './vault-mcp-tools.ts'
import { VaultRpcClient } from './vault-rpc-client.ts'

type Options = {
  socketPath: string
  serverVersion: string
  /** null while nobody is signed in. */
  readSignedInUserId: () => string | null
  input: Readable
  output: Writable
}

/** Returns when the CLI has ended its input and has all answers. */
export async function runTarvioVaultMcpServer(options: Options): Promise<void> {
  const client = new VaultRpcClient(options)
  const requireSameAccount = noteAccount(options.readSignedInUserId)
  const server = {
    name: 'tarvio-vault',
    version: options.serverVersion,
    instructions: 'What Tarvio remembers of the user and their work.',
    listTools: () => VAULT_MCP_TOOLS.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
    async callTool(name: string, args: Record<string, unknown>) {
      requireSameAccount()
      return wrapResult(await callVault(client, name, args))
    },
  }
  await serveMcp(server, options.input, options.output)
  await client.close()
}

async function callVault(client: VaultRpcClient, name: string, args: Record<string, unknown>): Promise<unknown> {
  const tool = VAULT_MCP_TOOLS.find((candidate) => candidate.name === name)
  if (!tool) throw new McpError(MCP_METHOD_NOT_FOUND, `tool not found: ${name}`)
  const { method, params } = tool.toCall(args)
  try {
    return await client.call(method, params)
  } catch (error) {
    throw error instanceof VaultRpcClientError ? new McpError(error.code, error.message) : error
  }
}

/** Clients refuse a list as `structuredContent`, so everything but a record is put into one. */
function wrapResult(value: unknown) {
  const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2)
  return { content: [{ type: 'text', text }], structuredContent: isRecord(value) ? value : { result: value } }
}
