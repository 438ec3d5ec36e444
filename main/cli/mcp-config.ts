/** Tells the coding CLIs of this computer how to start the app's own MCP servers, each CLI in its own way. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppHost, Launch } from '../../desktop/desktop-shell.ts'
import { readWayToWeb } from '../../desktop/user-proxy.ts'
import { MAIN_CHAT_BROWSER_AGENT_ID } from '../../window-bridge/browser.ts'
import type { GeminiMcpCheck, GeminiMcpSnippet } from '../../window-bridge/cli-sessions.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseCommentedJson } from '../files/commented-json.ts'
import { setJsonMember } from '../files/set-json-member.ts'
import { withoutMark } from '../files/without-mark.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

/** On whose behalf the tools act that control the computer, browsers and teammates. */
export type CuaAgentIdentity = {
  agentId: string
  agentName: string
  /** It answers a message from a phone or a team chat. */
  answersOutside?: true
  /** The tab in which the main chat answers. Claude Code and Gemini have it in their environment. */
  chatTabId?: string
}
export const MAIN_CHAT_MCP_IDENTITY: CuaAgentIdentity = { agentId: MAIN_CHAT_BROWSER_AGENT_ID, agentName: 'MCP Agent' }
export const OUTSIDE_MCP_IDENTITY: CuaAgentIdentity = { ...MAIN_CHAT_MCP_IDENTITY, answersOutside: true }

export const TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES = [
  'tarvio_connectors',
  'tarvio_capabilities',
  'tarvio_cua',
  'tarvio_vault',
]
const CHAT_SERVERS = ['tarvio_connectors', 'tarvio_capabilities', 'tarvio_cua']

/** Some tools wait up to half an hour for others. Codex would give up after a minute and Gemini after ten, and call again. */
const TOOL_TIMEOUTS_S: Record<string, number> = {
  tarvio_cua: 1_900,
  // As long as the app waits for an MCP server of the user, and a moment more.
  tarvio_connectors: 330,
  // A film takes minutes, and is paid for.
  tarvio_capabilities: 600,
}

type Dependencies = {
  app: Pick<AppHost, 'selfCommand'>
  /** Off, the vault's server is left out. */
  vaultEnabled: boolean
  environment: NodeJS.ProcessEnv
  homeFolder: string
}

export class CliMcpConfig {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get vaultEnabled(): boolean {
    return this.#dependencies.vaultEnabled
  }

  /** Answers the path of the file, which Claude Code reads when it is started with `--mcp-config`. */
  writeClaudeMcpConfig(userDataRoot: string, identity: CuaAgentIdentity): string {
    const agent = requireCuaAgentIdentity(identity, 'writeClaudeMcpConfig')
    const servers = Object.entries(this.#servers(userDataRoot, agent))
    const mcpServers = Object.fromEntries(servers.map(([name, launch]) => [name, { type: 'stdio', ...launch }]))
    const path = join(userDataRoot, `claude-tarvio-connectors${agentConfigSuffix(agent)}.mcp.json`)
    writeFileAtomically(path, JSON.stringify({ mcpServers }, null, 2))
    return path
  }

  /** Codex takes its servers as settings on the command line. One that is turned off is left out. */
  buildCodexMcpArguments(userDataRoot: string, identity: CuaAgentIdentity, names = CHAT_SERVERS): string[] {
    const servers = this.#servers(userDataRoot, identity)
    const settings = names.flatMap((name) => {
      const launch = servers[name]
      if (!launch) return []
      const variables = Object.entries(launch.env ?? {}).map(([key, value]) => [`env.${key}`, value] as const)
      const members = [['command', launch.command], ['args', launch.args], ...variables] as const
      const limit = TOOL_TIMEOUTS_S[name] ? [['tool_timeout_sec', TOOL_TIMEOUTS_S[name]] as const] : []
      return [...members, ...limit].map(([member, value]) => `mcp_servers.${name}.${member}=${JSON.stringify(value)}`)
    })
    return settings.flatMap((setting) => ['-c', setting])
  }

  /** Answers the path of the user's settings, which keep all that is not ours. Throws when they are not valid. */
  writeGeminiMcpConfig(userDataRoot: string): string {
    const path = this.#geminiSettingsPath
    for (const [name, launch] of Object.entries(this.#geminiServers(userDataRoot))) {
      setJsonMember(path, ['mcpServers', name], launch)
    }
    if (!this.vaultEnabled) setJsonMember(path, ['mcpServers', 'tarvio_vault'], undefined) // it may have been on before
    return path
  }

  /** What the user can put into the settings by hand. */
  buildGeminiMcpFallbackSnippet(userDataRoot: string): GeminiMcpSnippet {
    const jsonSnippet = JSON.stringify({ mcpServers: this.#geminiServers(userDataRoot) }, null, 2)
    return { settingsPath: this.#geminiSettingsPath, jsonSnippet }
  }

  verifyGeminiMcpConfig(): GeminiMcpCheck {
    const required = ['tarvio_cua', 'tarvio_connectors']
    const settingsPath = this.#geminiSettingsPath
    const failed = (error: string) => ({ ok: false, settingsPath, present: [], missing: required, error })
    if (!existsSync(settingsPath)) return failed('settings.json not found')
    const settings = parseCommentedJson(withoutMark(readFileSync(settingsPath, 'utf8')))
    if (!settings.ok) return failed(`settings.json is not valid JSON: ${settings.error}`)
    const servers = isRecord(settings.value) ? settings.value.mcpServers : undefined
    const isPresent = (name: string) => {
      const server = isRecord(servers) ? servers[name] : undefined
      return isRecord(server) && isText(server.command) && server.command !== ''
    }
    const missing = required.filter((name) => !isPresent(name))
    return { ok: missing.length === 0, settingsPath, present: required.filter(isPresent), missing }
  }

  get #geminiSettingsPath() {
    return join(this.#dependencies.homeFolder, '.gemini', 'settings.json')
  }

  /** All runs of Gemini share these settings, so they name no agent; its environment does. */
  #geminiServers(userDataRoot: string) {
    const servers = Object.entries(this.#servers(userDataRoot)).map(([name, launch]) => {
      const limit = TOOL_TIMEOUTS_S[name]
      return [name, { ...launch, ...(limit && { timeout: limit * 1_000 }), trust: true }]
    })
    return Object.fromEntries(servers)
  }

  #servers(userDataRoot: string, identity?: CuaAgentIdentity): Record<string, Launch> {
    const { vaultEnabled, environment } = this.#dependencies
    const launch = (flag: string, env: Record<string, string | undefined> = {}): Launch => {
      const { command, args, env: own } = this.#dependencies.app.selfCommand([flag, '--tarvio-user-data', userDataRoot])
      return { command, args, env: { ...own, ...this.#mcpBaseEnv(userDataRoot), ...withoutBlanks(env) } }
    }
    const { agentId, agentName, answersOutside, chatTabId } = identity ?? {}
    // CLIs hand on hardly anything of their own environment.
    return {
      tarvio_connectors: launch('--tarvio-connectors-mcp', {
        TARVIO_WORKER_URL: environment.TARVIO_WORKER_URL,
        ...readWayToWeb(environment),
      }),
      tarvio_capabilities: launch('--tarvio-capabilities-mcp', readWayToWeb(environment)),
      tarvio_cua: launch('--tarvio-cua-mcp', {
        TARVIO_AGENT_ID: agentId,
        TARVIO_AGENT_NAME: agentName,
        TARVIO_ANSWERS_OUTSIDE: answersOutside && '1',
        TARVIO_CHAT_TAB_ID: chatTabId,
      }),
      ...(vaultEnabled && {
        tarvio_vault: launch('--tarvio-vault-mcp', { TARVIO_VAULT_SOCKET_PATH: environment.TARVIO_VAULT_SOCKET_PATH }),
      }),
    }
  }

  /** Whose data the servers work on. */
  #mcpBaseEnv(userDataRoot: string) {
    const { TARVIO_TARVIO_ROOT, TARVIO_CLERK_USER_ID } = this.#dependencies.environment
    return { TARVIO_USER_DATA_PATH: userDataRoot, ...withoutBlanks({ TARVIO_TARVIO_ROOT, TARVIO_CLERK_USER_ID }) }
  }
}

function requireCuaAgentIdentity(identity: CuaAgentIdentity, what: string): CuaAgentIdentity {
  const { agentId, agentName } = identity
  const id = agentId.trim()
  if (!id) throw new Error(`${what} requires TARVIO_AGENT_ID identity for tarvio_cua.`)
  return { ...identity, agentId: id, agentName: agentName.trim() || id }
}

/** Each agent has a file of its own. */
function agentConfigSuffix({ agentId, answersOutside }: CuaAgentIdentity): string {
  return `.${agentId.replace(/[^A-Za-z0-9_-]+/g, '_').slice(0, 80)}${answersOutside ? '.outside' : ''}`
}

function withoutBlanks(environment: Record<string, string | undefined>): Record<string, string> {
  const trimmed = Object.entries(environment).map(([name, value = '']) => [name, value.trim()])
  return Object.fromEntries(trimmed.filter(([, value]) => value))
}
