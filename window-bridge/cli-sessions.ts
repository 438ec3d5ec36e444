/**
 * Chat tabs that a coding CLI of this computer serves. Starting gives the tab its session, or keeps the live one; sending
 * answers at once, and the run reports in the tab's events. The digest tells a fresh session what was said before; it is
 * empty when nothing was. `prompts` name what the user has asked of all that, and last the message that follows, empty where the
 * user has not written it: a session that lives on knows by them what is news to it. Each CLI takes its arguments in an order of
 * its own.
 */
import type { NormalizedEvent } from './chat.ts'

type CliStartReply = { sessionId: string } | { error: string }
type CodexSendReply = true | { ok: false; reason: 'not_installed' | 'busy' | 'no_auth' }

/** Answers all that has happened, when it is over. Without a session id, a new conversation begins. */
type DaemonSend = (text: string, sessionId?: string, tabId?: string) => NormalizedEvent[]

export type CliSessionRequests = {
  'dori:claude-code-start': (
    tabId: string,
    workingDirectory: string,
    digest: string,
    model: string,
    permissionMode: string,
    prompts?: string[],
  ) => CliStartReply
  /** The two sends that answer a boolean tell whether the prompt was sent. */
  'dori:claude-code-send': (prompt: string, tabId: string) => boolean
  'dori:codex-start': (
    tabId: string,
    digest: string,
    workingDirectory: string,
    model?: string,
    prompts?: string[],
  ) => { success: true }
  /** `images` are paths. */
  'dori:codex-send': (prompt: string, tabId: string, options?: { images: string[] }) => CodexSendReply
  'dori:gemini-start': (
    tabId: string,
    model: string,
    digest: string,
    workingDirectory: string,
    prompts?: string[],
  ) => { success: true }
  /** `files` are paths of what goes with the prompt. */
  'dori:gemini-send': (prompt: string, tabId: string, options?: { permissionMode: string; files?: string[] }) => boolean
  /** Claude Code over a model of Ollama: one session for all tabs, which goes to the tab that started last. */
  'dori:ollama-code-start': (
    tabId: string,
    workingDirectory: string,
    digest: string,
    permissionMode: string,
    model?: string,
    prompts?: string[],
  ) => CliStartReply
  'dori:ollama-code-send': (prompt: string, tabId: string) => boolean
  'dori:claude-code-stop': (tabId: string) => void
  'dori:codex-stop': (tabId: string) => void
  'dori:gemini-stop': (tabId: string) => void
  'dori:ollama-code-stop': () => void
  /** These six ask the CLIs that answer messages from outside. A tab that is named shows the answer too. */
  'dori:claude-daemon-status': () => { alive: boolean }
  'dori:codex-daemon-status': () => { alive: boolean }
  'dori:gemini-daemon-status': () => { alive: boolean }
  'dori:claude-daemon-send': DaemonSend
  'dori:codex-daemon-send': DaemonSend
  'dori:gemini-daemon-send': DaemonSend
  /** Lets the Gemini CLI use Tarvio's own MCP servers. */
  'dori:gemini-mcp-enable': () => { ok: true; settingsPath: string } | { ok: false; error: string }
  'dori:gemini-mcp-verify': () => GeminiMcpCheck
  'dori:gemini-mcp-fallback-snippet': () => GeminiMcpSnippet
}

/** Which of Tarvio's MCP servers stand in the settings of the Gemini CLI. */
export type GeminiMcpCheck = { ok: boolean; settingsPath: string; present: string[]; missing: string[]; error?: string }

/** What the user can add to those settings by hand. The page may open the file for a while. */
export type GeminiMcpSnippet = { settingsPath: string; jsonSnippet: string }

/** What the user's approval says to Claude Code. It then works in the mode that the tab had before it planned. */
export const PROCEED_WITH_PLAN = 'Approved. Proceed with the plan.'
