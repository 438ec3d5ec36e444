/** How an agent turns to the user outside of its answers. */
import { cutText } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { toolErrorResult, toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutor, AgentToolExecutors } from '../agent-tool-executor.ts'

/**
 * Applies to message_main only; the other tools here pass their text on uncut.
 */
const MAX_MESSAGE_LENGTH = 500
const CUT_MESSAGE = 'They see its first 500 characters alone: send what was behind them in another message.'

export function createUserMessageTools() {
  return {
    notify_user: exceptInReviews('notify_user', ({ title, body }, { parts }) => {
      parts.agent.hooks.tellUser(`${textOf(title)}: ${textOf(body)}`)
      return 'Notification sent'
    }),

    message_main: exceptInReviews('message_main', ({ message }, { parts }) => {
      const text = textOf(message)
      parts.agent.hooks.tellUser(cutText(text, MAX_MESSAGE_LENGTH))
      const sent = 'Message sent to user inbox. They will see it on the Overview page.'
      // Measured on the uncut text: 500 characters get the plain answer, 501 add the note, so the
      // agent knows that the rest did not arrive.
      return text.length > MAX_MESSAGE_LENGTH ? `${sent} ${CUT_MESSAGE}` : sent
    }),

    // Not wrapped in exceptInReviews, so an agent can ask for help during a review too. The
    // request goes two ways: as an event with its urgency to the windows, and as plain text
    // through tellUser.
    request_help({ message, urgency = 'medium' }, { parts }) {
      const { config, hooks } = parts.agent
      const content = textOf(message)
      parts.services.broadcastToWindows('tarvio:agent-help-request', {
        agentId: config.id,
        agentName: config.name,
        color: config.color,
        timestamp: parts.services.now(),
        content,
        urgency: urgency as 'low' | 'medium' | 'high',
      })
      hooks.tellUser(content)
      return 'Help request sent to user.'
    },

    react_to_message(params, { run, parts }) {
      // Checked first, because a reaction needs a user message to stand on.
      if (!run.isUserChatReply) {
        return toolRefusal('react_to_message is only available when responding to a user chat message.')
      }
      // Trimmed before the check, so an emoji of spaces alone is refused like a missing one.
      const emoji = textOf(params['emoji']).trim()
      if (!emoji) return toolRefusal('No emoji provided. Call react_to_message with a single emoji character.')
      parts.reports.react(run, emoji)
      // The model is asked again after a tool call, so the answer itself has to tell it to add no
      // text.
      return `Reaction ${emoji} delivered to the user's message. The user can see the emoji pill under their bubble — that IS your response. DO NOT produce any text reply this turn. End your turn now with no further output.`
    },
  } satisfies AgentToolExecutors
}

/** A reviewer answers with its decision. */
function exceptInReviews(name: string, execute: AgentToolExecutor): AgentToolExecutor {
  // The source is read at each call, not when the tools are made. In a review, execute is not
  // called at all, so nothing reaches the user.
  return (params, setting) =>
    setting.run.context.source === 'review_request'
      ? toolErrorResult(
          `${name} is not available during review requests. Call review_delivery with approve, reject, or pass_through.`,
        )
      : execute(params, setting)
}
