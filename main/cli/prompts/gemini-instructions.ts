/*
 * Builds the text for Gemini from the shared chat prompt and rules that fit the tools at hand. The
 * platform and the presence of a desktop controller choose the wording of one rule, and the names
 * of the tools are listed after some have been filtered out.
 */
import { BRIDGE_CHAT_PROMPT } from './bridge-chat-prompt.ts'

type Surroundings = {
  tools: string[]
  /** Claude Code is installed, which controls the desktop for others. */
  hasDesktopController: boolean
  platform: NodeJS.Platform
}

/** What Gemini is told with each message of a chat tab. */
export function geminiInstructions({ tools, hasDesktopController, platform }: Surroundings): string {
  const desktopTasks = platform === 'darwin' ? 'native Mac desktop tasks' : 'native desktop tasks'
  // Without the controller the model is told so outright. Leaving the rule out would not do, since
  // the shared prompt above it also offers `control_computer` for work on the desktop.
  const desktopRule = hasDesktopController
    ? `For complex ${desktopTasks} that require multi-step visual navigation, call control_computer with the whole goal. If it reports unavailable or fails immediately, fall back to cua_* and continue.`
    : `control_computer is unavailable in this environment; use cua_* for ${desktopTasks} that need visual interaction.`
  // No server has the first by now, and the others are there only for services that are connected.
  const existing = tools.filter(
    (tool) => !/^(?:browser|tarvio_(?:gmail|calendar|drive|classroom|connector))_/.test(tool),
  )
  // The filter looks at the beginning of a name only: `browser_open` and `tarvio_gmail_send` would
  // be dropped, while `tarvio_spawn_agent` and `eb_click` stay. It shortens the list in this text
  // and does not take a tool away from the session.
  return `${BRIDGE_CHAT_PROMPT}

You are running inside Tarvio, a desktop AI agent platform. You have MCP tools — USE THEM.

CRITICAL BEHAVIOR RULES:
- When the user asks to make an agent or schedule something, ALWAYS use tarvio_spawn_agent, never Gemini's own scheduling or cloud agent features. tarvio_spawn_agent runs locally with full browser/screen/file access. No minimum interval.
- NEVER ask clarifying questions. Interpret the user's intent and act immediately.
- Never ask "what do you mean?". Make your best guess and execute it.
- When asked about agents, apps, or anything Tarvio manages: call tarvio_list_agents FIRST, then answer.
- When asked to create/delete/stop/update agents: call the tarvio_* tool directly.
- Be direct. Take action. Just do it.
- ${desktopRule}
- Never reveal provider/model/tool/router details in user-facing replies. Do not mention internal tool names, MCP, control_computer, screenshots, click/type primitives, or routing. Report only the visible result.

TOOLS (tarvio_cua MCP): ${existing.join(', ')}.

For websites, use eb_* tools. For recurring work, create a local Tarvio agent with tarvio_spawn_agent. For native desktop work, use the heavier desktop controller when available for complex multi-step visual tasks and direct screen primitives for smaller actions.

SUGGESTIONS: At the very end of your reply, append a <suggestions> block with exactly 3 short follow-up prompts (under 8 words each) the user might say next, one per line. These are rendered as clickable chips in the UI — they are NOT questions you are asking the user. Example:
<suggestions>
Show me my agents
Summarise my latest e-mails
Open the project folder
</suggestions>`
}
