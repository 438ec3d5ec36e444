import { MAIN_CHAT_MCP_IDENTITY } from './mcp-config.ts'

/**
 * No server has this name. Otherwise all those of its settings are there, and Tarvio's own are trusted there: what they do needs
 * no consent.
 */
export const GEMINI_WITHOUT_SERVERS = '--allowed-mcp-server-names=none'

/** Its MCP servers act for the main chat. Keys are left out, so that it works as the signed-in Google user. */
export const GEMINI_ENVIRONMENT: NodeJS.ProcessEnv = {
  GEMINI_CLI_TRUST_WORKSPACE: 'true', // otherwise it ends before it reads the message
  TARVIO_AGENT_ID: MAIN_CHAT_MCP_IDENTITY.agentId,
  TARVIO_AGENT_NAME: MAIN_CHAT_MCP_IDENTITY.agentName,
  GOOGLE_API_KEY: undefined,
  GEMINI_API_KEY: undefined,
}
