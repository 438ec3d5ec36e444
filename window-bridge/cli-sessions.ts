/**
 * Chat tabs that a coding CLI of this computer serves. Starting gives the tab its session, or keeps the live one; sending
 * answers at once, and the run reports in the tab's events. The digest tells a fresh session what was said before; it is
 * empty when nothing was. Each CLI takes its arguments in an order of its own.
 */
type CliStartReply = { sessionId: string } | { error: string }
type CodexSendReply = true | { ok: false; reason: 'not_installed' | 'busy' | 'no_auth' }

export type CliSessionRequests = {
  'dori:claude-code-start': (
    tabId: string,
    workingDirectory: string,
    digest: string,
    model: string,
    permissionMode: string,
  ) => CliStartReply
  /** The two sends that answer a boolean tell whether the prompt was sent. */
  'dori:claude-code-send': (prompt: string, tabId: string) => boolean
  'dori:codex-start': (tabId: string, digest: string, workingDirectory: string, model?: string) => { success: true }
  /** `images` are paths. */
  'dori:codex-send': (prompt: string, tabId: string, options?: { images: string[] }) => CodexSendReply
  'dori:gemini-start': (tabId: string, model: string, digest: string, workingDirectory: string) => { success: true }
  'dori:gemini-send': (prompt: string, tabId: string, options?: { permissionMode: string }) => boolean
  /** Claude Code over a model of Ollama: one session for all tabs, which goes to the tab that started last. */
  'dori:ollama-code-start': (
    tabId: string,
    workingDirectory: string,
    digest: string,
    permissionMode: string,
    model?: string,
  ) => CliStartReply
  'dori:ollama-code-send': (prompt: string) => boolean
  /** Lets the Gemini CLI use Tarvio's own MCP servers. */
  'dori:gemini-mcp-enable': () => { ok: true; settingsPath: string } | { ok: false; error: string }
  'dori:gemini-mcp-verify': () => GeminiMcpCheck
  'dori:gemini-mcp-fallback-snippet': () => GeminiMcpSnippet
}

/** Which of Tarvio's MCP servers stand in the settings of the Gemini CLI. */
export type GeminiMcpCheck = { ok: boolean; settingsPath: string; present: string[]; missing: string[]; error?: string }

/** What the user can add to those settings by hand. The page may open the file for a while. */
export type GeminiMcpSnippet = { settingsPath: string; jsonSnippet: string }
