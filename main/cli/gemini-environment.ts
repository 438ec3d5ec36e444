import { MAIN_CHAT_MCP_IDENTITY } from './mcp-config.ts'

/**
 * No server has this name. Otherwise all those of its settings are there, and Tarvio's own are trusted there: what they do needs
 * no consent.
 */
export const GEMINI_WITHOUT_SERVERS = '--allowed-mcp-server-names=none'

/**
 * Otherwise it ends in a folder that its user has not trusted. `GEMINI_CLI_TRUST_WORKSPACE` would do, too, but let the settings of any
 * downloaded folder run programs at once, also in place of Tarvio's own servers.
 */
export const GEMINI_ARGUMENTS = ['--skip-trust', '--output-format', 'stream-json']

/** Its MCP servers act for the main chat. Keys are left out, so that it works as the signed-in Google user. */
export const GEMINI_ENVIRONMENT: NodeJS.ProcessEnv = {
  TARVIO_AGENT_ID: MAIN_CHAT_MCP_IDENTITY.agentId,
  TARVIO_AGENT_NAME: MAIN_CHAT_MCP_IDENTITY.agentName,
  GOOGLE_API_KEY: undefined,
  GEMINI_API_KEY: undefined,
}

/** Its shell tool waits for whatever holds the output, and ends with Gemini what that has put into the background itself. */
export const GEMINI_SERVER_RULE =
  'Start a server, or any command that shall go on by itself, with `&` and its output in a file: `command > command.log 2>&1 &`. Without the file you wait for its end and cannot answer; with is_background it ends when you do.'
