/** What the main chat engine is told beside the prompt. */
import { accessNote, findConnector } from '../../../window-bridge/connector-catalog.ts'
import type { SessionState } from '../session-store-types.ts'
import type { SessionTab } from '../session-tab.ts'
import { recentLines } from './conversation-digest.ts'
import { followsCli } from './outgoing-prompt.ts'

const MODE_SWITCHED = 'Prior conversation from a different mode — here is what happened before you took over:'
const RECOVERED = 'Recovered prior conversation — here is the recent context for this chat:'

/** `before` is the tab as it was before this prompt. */
export function promptForEngine(
  prompt: string,
  before: SessionTab,
  { chatMode, connectors }: Pick<SessionState, 'chatMode' | 'connectors'>,
): string {
  // A tab that has no asked mode yet counts as asked in the present one, which is no switch.
  const { askedChatMode = chatMode } = before
  const isModeSwitched = askedChatMode !== chatMode || followsCli(before)
  // An engine that has a session and was asked last in this mode gets no retelling; otherwise the
  // recent lines go along.
  const lines = isModeSwitched || !before.claudeSessionId ? recentLines(before.messages) : []
  // A single earlier message yields no lines, so such a prompt goes on to the services below.
  // Retold history and the list of services never go together.
  if (lines.length) {
    return `[${isModeSwitched ? MODE_SWITCHED : RECOVERED}]\n${lines.join('\n')}\n\n[Current message:]\n${prompt}`
  }
  const services = connectors
    .filter(({ connected }) => connected)
    .map(({ id, displayName, userEmail, health }) => {
      // The catalog's name comes first, then the display name; an empty one falls through to the
      // id.
      return `- ${findConnector(id)?.name ?? (displayName || id)}${userEmail ? ` (${userEmail})` : ''}${accessNote(health)}`
    })
  return services.length ? `[Connected services in Tarvio]\n${services.join('\n')}\n\n${prompt}` : prompt
}
