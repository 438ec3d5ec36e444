/** What the agents of a deliberation are asked to do. */
import type { ChannelMessage, DeliberationSession } from '../../../window-bridge/channels.ts'
import { cutText } from '../../cut-text.ts'
import type { DeliberationSettings } from './deliberation-settings.ts'

const MAX_ISSUE_LENGTH = 180
const TRUNCATED = ' ... [truncated]'
/** What is kept free behind a shortened text. */
const TRUNCATED_ROOM = 32

type GetName = (agentId: string) => string

/** The same for all agents of a round. */
export type DeliberationBriefing = {
  session: DeliberationSession
  channelName: string
  reason: string
  getName: GetName
  /** The oldest first. */
  messages: readonly ChannelMessage[]
  settings: DeliberationSettings
}

/**
 * One text for whoever writes the conclusion. It shares the stance lines and the transcript with
 * the round tasks, so both show the state in the same form.
 */
export function buildConclusionTask(briefing: DeliberationBriefing): string {
  const { session, channelName, settings } = briefing
  return `[#${channelName}] The channel deliberation has consensus. Write the final concise conclusion in the channel.

Deliberation session: ${session.id}
Original prompt:
${clipPromptText(session.goal, settings.promptGoalChars)}

Consensus state:
${stanceLines(briefing) || '- none'}

Recent channel messages:
${formatDeliberationTranscript(briefing)}

Give the final decision in one channel post: why it won, any blocker that still matters, and the next owner or action. A colleague who is to do something hears of it only when you mention them with "@" and their name. Do not reopen the debate unless a clear blocking issue is unresolved.`
}

/** Answers the task of each agent. */
export function buildRoundTasks(briefing: DeliberationBriefing): (agentId: string) => string {
  // Everything that is the same for the whole round is built once, before the inner function is
  // returned. All its agents therefore read the same transcript and stances, even if posts arrive
  // while the tasks are handed out.
  const { session, channelName, reason, settings } = briefing
  const { positions } = session.consensusState
  const opening = `[#${channelName}] Join the active channel deliberation.

Deliberation session: ${session.id}
Round: ${session.round}
Scheduler reason: ${reason}
Original user prompt:
${clipPromptText(session.goal, settings.promptGoalChars)}

Current consensus state:
${stanceLines(briefing) || '- no stances recorded yet'}`
  const closing = `Recent channel messages:
${formatDeliberationTranscript(briefing)}

Do whatever research your role needs, then post a visible contribution in the channel: answer specific claims, add evidence, challenge weak assumptions, concede when another agent is right, or move toward consensus. Do not repeat settled points; advance one open loop. Do not post call-out or nag messages: the channel scheduler wakes the other agents.

After posting, call record_deliberation_position: SUPPORT once you agree with an answer that a colleague has given, OPEN while you hold another one, STAND_ASIDE when you leave it to the others, or BLOCK, with the concrete blocking issue, when you cannot accept what they want. Never write a visible stance or position line in the channel.`
  // Only the stance differs between agents. One without a recorded position is told OPEN, which
  // matches how hasDeliberationConsensus counts it.
  return (agentId) => {
    const stance = (positions[agentId]?.position ?? 'open').toUpperCase()
    return `${opening}\n\nYour current stance: ${stance}\n\n${closing}`
  }
}

/**
 * Follows the order of the participants, so a position of somebody who is not among them does not
 * show. Without participants the result is an empty string, which the callers replace by their own
 * placeholder.
 */
function stanceLines({ session, getName }: DeliberationBriefing): string {
  const { participants, positions } = session.consensusState
  return participants
    .map((agentId) => {
      // The issue is shown whatever the position is, as in "- Anna: BLOCK — too costly"; null or
      // an empty text leaves the dash out.
      const { position = 'open', blockingIssue = null } = positions[agentId] ?? {}
      const issue = blockingIssue ? ` — ${cutText(blockingIssue, MAX_ISSUE_LENGTH)}` : ''
      return `- ${getName(agentId)}: ${position.toUpperCase()}${issue}`
    })
    .join('\n')
}

/** The newest messages that fit, the oldest of them first. */
function formatDeliberationTranscript({ messages, getName, settings }: DeliberationBriefing): string {
  if (messages.length === 0) return '(no recent messages)'
  const lines: string[] = []
  let length = 0
  // Walks from the newest to the oldest, so that the space goes to the latest posts first. The
  // slice is a copy, which keeps reverse from reordering the messages of the briefing.
  for (const { id, authorKind, authorId, body } of messages.slice(-settings.promptMessages).reverse()) {
    const author = authorKind === 'user' ? 'User' : getName(authorId)
    const line = `- ${author} [${id}]: ${clipPromptText(body, settings.promptMessageChars)}`
    length += line.length
    // The newest line goes in even if it exceeds the limit alone. With a limit of 7500 and lines
    // of 3000 each, the third would bring the sum to 9000, so two remain.
    if (lines.length > 0 && length > settings.promptTranscriptChars) break
    lines.unshift(line)
  }
  // Counts both the messages before the slice and those that no longer fitted: of 20 messages with
  // two lines kept, 18 are reported.
  const omitted = messages.length - lines.length
  if (omitted > 0) lines.unshift(`- [${omitted} older message${omitted === 1 ? '' : 's'} omitted]`)
  return lines.join('\n')
}

/**
 * Line breaks become spaces, so each message stays a single line of the transcript. The limit is
 * compared with the text after that.
 */
function clipPromptText(text: string, limit: number): string {
  const line = text.replace(/\s+/g, ' ').trim()
  if (line.length <= limit) return line
  // With a limit of 900, a longer text is cut to 868 before the suffix is added. A limit below 32
  // would go negative without the lower bound of 0.
  return cutText(line, Math.max(0, limit - TRUNCATED_ROOM)).trimEnd() + TRUNCATED
}
