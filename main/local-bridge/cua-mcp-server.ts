/**
 * The MCP server through which a coding CLI sees and operates the user's desktop, and, when it works for an agent, reaches the
 * app's agents, channels and browsers. Those calls go to the running app. The server knows from its environment for whom the
 * CLI works, and says so in place of the model.
 */
import type { Readable, Writable } from 'node:stream'
import { isRecord } from '../../window-bridge/shapes.ts'
import { BROWSER_TOOLS } from '../browser/embedded/eb-tools.ts'
import { readExternalBridgeContext } from '../cli/external-bridge-context.ts'
import { MAIN_CHAT_MCP_IDENTITY } from '../cli/mcp-config.ts'
import type { DesktopMcpTools } from '../computer-use/mcp/desktop-mcp-tools.ts'
import { CUA_MCP_TOOLS } from '../computer-use/mcp/desktop-tool-definitions.ts'
import { DEFAULT_EXTERNAL_CONTEXT, externalTabId } from '../engine/external-context.ts'
import { noteAccount } from '../mcp-stdio/same-account.ts'
import { serveMcp } from '../mcp-stdio/serve-mcp.ts'
import { callMainProcess } from './call-main-process.ts'
import { CUA_TOOLS } from './cua-tools.ts'
import { workInBrowser } from './work-in-browser.ts'

/** A CLI that has ended may still read what is on its way, but not wait for half an hour. */
const LAST_ANSWERS_TIMEOUT_MS = 5_000

type Options = {
  /** Where the running app says how to reach it. */
  folder: string
  environment: NodeJS.ProcessEnv
  serverVersion: string
  /** null while nobody is signed in. */
  readSignedInUserId: () => string | null
  /** Made at the first call of one of them. */
  createDesktopTools: () => Promise<Pick<DesktopMcpTools, 'handleCuaToolCall'>>
  log: (message: string) => void
  input: Readable
  output: Writable
}

/** Returns when the CLI has ended its input and has all answers. */
export async function runTarvioCuaMcpServer({
  folder,
  environment,
  input,
  output,
  createDesktopTools,
  log,
  ...options
}: Options): Promise<void> {
  const { TARVIO_AGENT_ID: agentId = '', TARVIO_AGENT_NAME: agentName = agentId } = environment
  const chatTabId = environment.TARVIO_CHAT_TAB_ID
  const tools = listTools(agentId)
  const browserTools = agentId ? BROWSER_TOOLS : {}
  let desktopTools: ReturnType<Options['createDesktopTools']> | undefined
  const requireSameAccount = noteAccount(options.readSignedInUserId)
  const leaving = new AbortController()
  input.once('end', () => setTimeout(() => leaving.abort(), LAST_ANSWERS_TIMEOUT_MS).unref())
  const server = {
    name: 'tarvio-cua',
    version: options.serverVersion,
    instructions:
      "The user's desktop, a browser for any website, and the user's agents, their channels and deliveries.",
    listTools: () => [
      ...CUA_MCP_TOOLS,
      ...Object.entries({ ...tools, ...browserTools }).map(
        ([name, { description, parameters: properties = {}, required = [] }]) => ({
          name,
          description,
          inputSchema: { type: 'object', properties, required },
        }),
      ),
    ],
    async callTool(name: string, args: Record<string, unknown>, takenBack: AbortSignal) {
      const signal = AbortSignal.any([leaving.signal, takenBack])
      const browserTool = Object.hasOwn(browserTools, name) ? browserTools[name] : undefined
      if (browserTool) {
        requireSameAccount()
        return workInBrowser(folder, browserTool, { agentId, agentName, chatTabId }, args, signal)
      }
      const tool = Object.hasOwn(tools, name) ? tools[name] : undefined
      if (!tool) {
        log(`Tool call: ${name}`) // the arguments may hold a password
        desktopTools ??= createDesktopTools()
        return (await desktopTools).handleCuaToolCall(name, args, signal)
      }
      requireSameAccount()
      const { method, caller } = tool
      const identity = { ...(caller && { [caller.id]: agentId }), ...(caller?.name && { [caller.name]: agentName }) }
      const outside = readOutsideContext(environment)
      const origin = TOLD_ORIGIN.includes(method) ? (outside ?? DEFAULT_EXTERNAL_CONTEXT) : {}
      const chat_tab_id = outside ? externalTabId(outside) : chatTabId
      const told = { ...args, ...identity, ...origin, chat_tab_id }
      return wrapResult(await callMainProcess(folder, method, told, signal))
    },
  }
  log('CUA MCP server started on stdio')
  await serveMcp(server, input, output)
}

function listTools(agentId: string): typeof CUA_TOOLS {
  if (!agentId) return {}
  const offered = Object.entries(CUA_TOOLS).filter(
    ([, { isForAgentsOnly }]) => !isForAgentsOnly || agentId !== MAIN_CHAT_MCP_IDENTITY.agentId,
  )
  return Object.fromEntries(offered)
}

/** Methods that bring something back to where the request came from. */
const TOLD_ORIGIN = ['subscription_create', 'agent_message_teammate']

/**
 * Where the message has come from that the CLI is answering, so that news of an agent go there. It must not be the model's
 * choice: the news are for whoever asks.
 */
function readOutsideContext({ TARVIO_ANSWERS_OUTSIDE, TARVIO_TARVIO_ROOT = '' }: NodeJS.ProcessEnv) {
  return TARVIO_ANSWERS_OUTSIDE ? readExternalBridgeContext(TARVIO_TARVIO_ROOT, Date.now()) : null
}

/** The CLIs show a refusal as a failed call. */
function wrapResult(result: unknown) {
  const hasFailed = isRecord(result) && 'error' in result
  return { content: [{ type: 'text', text: JSON.stringify(result, null, 2) }], ...(hasFailed && { isError: true }) }
}
