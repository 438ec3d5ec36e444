/** What a backend that has not seen a conversation is told about it. */
import { oneLine, withoutLineBreaks } from '../../../window-bridge/one-line.ts'
import { sentOn } from '../../../window-bridge/sent-on.ts'
import { sentFiles, type TabMessage } from '../session-tab.ts'

const RECOVERED_HEADER =
  '[Recovered prior conversation — this chat continued from a prior app session. Here is the recent context so you can continue naturally without asking the user to repeat themselves:]'

const MAX_STEPS_OF_TURN = 10
/** Claude Code gets all on its command line, which has a limit. */
const MAX_LATEST_LENGTH = 8_000
/** Stands in the tab, also when it is reopened with all that was said before. No model hears of that again. */
export const CLEARED_NOTE = 'Conversation cleared.'

const PLAN_INSTRUCTION =
  'You are the executor of this plan. Implement it exactly as written. Do not propose a new plan. Do not ask for approval again. Where it is ambiguous, take the smallest reasonable interpretation and go on.'

export type ApprovedPlan = { planMarkdown: string; authorModel: string }

/** For the session of a coding CLI. Empty when there is nothing to say. */
export function buildConversationContextDigest(messages: readonly TabMessage[], plan?: ApprovedPlan): string {
  const lines = latest(messages, 30, 500).flatMap((message) => {
    const { role, content, toolName } = message
    if (role !== 'tool') return saidIn(message)
    return content ? `[Tool: ${toolName} → ${retold(oneLine(content.slice(0, 200)))}]` : `[Tool: ${toolName}]`
  })
  return [...(plan ? [planBlock(plan)] : []), ...lines].join('\n\n')
}

function planBlock({ planMarkdown, authorModel }: ApprovedPlan): string {
  return `=== APPROVED PLAN (authored by ${authorModel}, approved by user) ===\n${planMarkdown}\n\n${PLAN_INSTRUCTION}`
}

/** Stands before the first prompt of a reopened conversation. Undefined when too little was said. */
export function buildContextRecoveryPreamble(messages: readonly TabMessage[]): string | undefined {
  const lines = recentLines(messages)
  return lines.length ? [RECOVERED_HEADER, ...lines].join('\n') : undefined
}

/** The last messages, one a line; none for a single message. */
export function recentLines(messages: readonly TabMessage[]): string[] {
  const recent = latest(messages, 20, 400)
  if (recent.length < 2) return []
  return recent.flatMap((message) => {
    const { role, content, toolName } = message
    if (role !== 'tool') return saidIn(message)
    if (!toolName) return []
    return content ? `[Tool ${toolName}: ${retold(oneLine(content.slice(0, 150)))}]` : `[Tool ${toolName}]`
  })
}

function saidIn(message: TabMessage): string[] {
  const { role, content, timestamp } = message
  if (role === 'user') return [`User: ${sentOn(timestamp)}${retold(content)}${filesOf(message)}`]
  return role === 'assistant' ? [`Assistant: ${retold(content)}`] : []
}

/** Whoever goes on can read them anew. */
function filesOf(message: TabMessage): string {
  const paths = sentFiles(message).map(({ path, name }) => withoutLineBreaks(path || name))
  return paths.length ? ` [Attached: ${paths.join(', ')}]` : ''
}

export function sinceCleared(messages: readonly TabMessage[]): readonly TabMessage[] {
  const isCleared = ({ role, content }: TabMessage) => role === 'system' && content === CLEARED_NOTE
  return messages.slice(messages.findLastIndex(isCleared) + 1)
}

/**
 * Of each turn only the last steps: a long piece of work would leave no room for what the user has asked. Texts are cut to a
 * length but for the last prompt and answer: "translate it" may come next, and means all of it.
 */
function latest(all: readonly TabMessage[], count: number, length: number): TabMessage[] {
  const messages = sinceCleared(all)
  const chosen: TabMessage[] = []
  let steps = 0
  for (let at = messages.length - 1; at >= 0 && chosen.length < count; at--) {
    const message = messages[at]!
    steps = message.role === 'user' ? 0 : steps + 1
    if (steps <= MAX_STEPS_OF_TURN) chosen.push(message)
  }
  chosen.reverse()
  const whole = ['user', 'assistant'].map((speaker) => chosen.findLast(({ role }) => role === speaker))
  return chosen.map((message) => {
    const { content, isPlan } = message
    const most = isPlan ? Infinity : whole.includes(message) ? MAX_LATEST_LENGTH : length
    return content.length > most ? { ...message, content: `${content.slice(0, most)}…` } : message
  })
}

/** How each message begins, and what stands before the user's new one. */
const SPEAKERS = /^(?=[^\S\r\n\u2028\u2029]*(?:User: |Assistant: |\[Tool))/gm
const CURRENT_MESSAGE = /\[(Current message:)\]/g

/** A page that was read may look like that too, and would speak as the user. */
function retold(text: string): string {
  return text.replace(CURRENT_MESSAGE, '($1)').replace(SPEAKERS, '> ')
}
