import { MAIN_CHAT_MCP_IDENTITY } from './mcp-config.ts'

/** Its MCP servers act for the main chat. Keys are left out, so that it works as the signed-in Google user. */
export const GEMINI_ENVIRONMENT: NodeJS.ProcessEnv = {
  GEMINI_CLI_TRUST_WORKSPACE: 'true', // otherwise it ends before it reads the message
  TARVIO_AGENT_ID: MAIN_CHAT_MCP_IDENTITY.agentId,
  TARVIO_AGENT_NAME: MAIN_CHAT_MCP_IDENTITY.agentName,
  GOOGLE_API_KEY: undefined,
  GEMINI_API_KEY: undefined,
}
