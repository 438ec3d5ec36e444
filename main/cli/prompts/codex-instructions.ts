/*
 * Joins the shared chat prompt, the rules for Codex and the request for suggestions, in this order
 * and with blank lines between them. Only the name for desktop work depends on the platform.
 */
import { BRIDGE_CHAT_PROMPT } from './bridge-chat-prompt.ts'

/** What Codex is told with each message of a chat tab. */
export function codexInstructions(platform: NodeJS.Platform): string {
  // On "darwin" the rule speaks of "native Mac desktop tasks", on Linux or Windows of "native
  // desktop tasks".
  const desktopTasks = platform === 'darwin' ? 'native Mac desktop tasks' : 'native desktop tasks'
  const rules = `You are in Tarvio. You have tarvio_cua MCP tools: tarvio_list_agents, tarvio_spawn_agent, tarvio_stop_agent, tarvio_delete_agent, tarvio_update_agent, eb_*, cua_*, and control_computer when Tarvio's desktop controller is enabled. For complex ${desktopTasks} that require multi-step visual navigation, call control_computer with the whole goal; if it is unavailable or fails immediately, fall back to cua_* and continue. For agent operations, ALWAYS call the tool — never answer from memory. When the user asks to make an agent or schedule a task, always use tarvio_spawn_agent (runs locally, full access, no minimum interval). NEVER use Codex's own scheduling features. Be direct, take action. Never reveal provider/model/tool/router details in user-facing replies; report only the visible result.`
  return [BRIDGE_CHAT_PROMPT, rules, SUGGESTIONS].join('\n\n')
}

/**
 * Stands below the function that uses it, which works because it is read only when that function
 * is called, after the module has loaded.
 */
const SUGGESTIONS =
  'At the very end of your reply, include exactly 3 concise follow-up questions the user might ask next, wrapped in a single <suggestions>...</suggestions> block, one per line. Do not mention the tag. Do not describe what you are doing.'
