/** Judges by fixed rules that the model is given: an agent that can say something useful answers, the others react. */
import type { ChannelMessage } from '../../../window-bridge/channels.ts'
import {
  askForDecision,
  type ClassifierInput,
  type ClassifyChannelMessage,
  historyText,
  observedText,
} from './classification.ts'
import type { ClassifierTransports } from './classifier-transports.ts'
import { looksLikePromptInjection } from './prompt-injection.ts'
import { CHANNEL_REACTION_PALETTE } from './reaction-palette.ts'

/**
 * Parts of this text are tied to code elsewhere. The emojis in the JSON shape come from
 * CHANNEL_REACTION_PALETTE, but their meanings under priority 3 are typed out by hand, so a change
 * of the palette has to be made there too. The quoted heading and the shape of a history line must
 * stay as buildClassifierUserPrompt and formatClassifierHistoryLine write them, or the model looks
 * for ids in a place that does not exist.
 */
export const CHANNEL_CLASSIFIER_SYSTEM_PROMPT = `You are a channel participation classifier for an AI agent.
You decide whether the agent should respond to a new channel message, react to it or ignore it.

Reply with strict JSON and nothing else:
{"decision":"respond"|"react"|"ignore","emoji":"${CHANNEL_REACTION_PALETTE.join('|')}" (optional),"targetMessageId":"id-of-a-recent-message-to-react-to" (optional),"reason":"one short sentence"}

With "react" you may add "targetMessageId" to react to an earlier message. It must be one of the ids shown under "Recent channel messages", whose lines look like "[id=<id>] [<time>] <author>: <body>". Example: the user asks everybody to react to the message that won an argument. Pick that message, not the user's prompt. Without "targetMessageId" the reaction lands on the new message.

Rules (evaluated in priority order — first matching rule wins):
PRIORITY 1 — DIRECT ASK TO THE CHANNEL: The user asks the channel a question, requests input or addresses the room: "hi everyone", "team", "anyone", "help", a channel-wide @mention, or a sentence that ends in a question mark and is not aimed at one teammate by name. You MUST pick "respond": a reaction is silence. Squelch (30 s) and de-duplication already prevent cascades.
PRIORITY 2 — DOMAIN MATCH: The agent can add concrete, useful information that fits its role or goal. Pick "respond".
PRIORITY 3 — REACT BY DEFAULT: Otherwise prefer "react" over "ignore": a reaction is cheap. For messages directed at the channel (greetings, announcements, status updates, requests for attention, anything social) pick a fitting emoji:
👀 saw it or acknowledging
👍 agree, approve, sounds good
🤔 thinking, considering, not sure
🎉 celebrating, congrats
❤️ appreciation, support
✅ done, confirmed
❌ disagree, no, blocked
PRIORITY 4 — IGNORE only when the message is clearly not addressed to the channel (raw tool dumps, accidental copy-paste, machine noise) or a reaction would be visibly wrong (a domain question already addressed to another teammate by name).

- "emoji" is required only with "react".
- Never include text outside the JSON object.`

/**
 * The returned function keeps nothing between calls: all it knows of the agent and the channel
 * comes with the input.
 */
export function createRuleClassifier(transports: Pick<ClassifierTransports, 'ask'>): ClassifyChannelMessage {
  return async (input, options, log) => {
    // Checked before the prompt is built, so for such a body no model is asked. The answer is
    // "respond" rather than "ignore", which keeps the message from being passed over in silence.
    if (looksLikePromptInjection(input.observed.body)) {
      return { decision: 'respond', reason: 'possible-prompt-injection-surface-to-human' }
    }
    // The system half is the same for every agent and message; what differs is in the user half.
    const question = {
      prompt: { system: CHANNEL_CLASSIFIER_SYSTEM_PROMPT, user: buildClassifierUserPrompt(input) },
      emptyAnswerReason: 'in-process classifier returned empty output',
      tag: '[channel-classifier]',
    }
    return askForDecision(transports, question, input, options, log)
  }
}

function buildClassifierUserPrompt(input: ClassifierInput): string {
  const { agent, channel, observed, lastMessages, threadContext, currentlyResponding, authorDisplayName } = input
  // Other agents appear under their ids, the agent itself under its name with "(you)", so that the
  // model can tell its own earlier messages from the rest.
  const nameAuthor = ({ authorKind, authorId }: ChannelMessage) => {
    if (authorKind === 'user') return 'User'
    return authorId === agent.id ? `${agent.name} (you)` : authorId
  }
  // The new message may already be among the last ones. It is taken out by its id, since it gets
  // its own block below and would otherwise be shown twice. The order is kept as it came, so
  // lastMessages must have the oldest first to fit the heading "most recent last".
  const history = lastMessages
    .filter(({ id }) => id !== observed.id)
    .map((message) => formatClassifierHistoryLine(message, nameAuthor))
  // Used only for a thread reply; a top-level post gets a sentence without it.
  const participation = threadContext.agentHasParticipated
    ? 'You have participated in this thread before.'
    : 'You have not participated in this thread.'
  // Empty strings become blank lines between the sections. An empty role or goal is replaced like
  // a missing one, and without anybody responding the heading goes along with its blank line. The
  // text ends with "Decision:", so that the JSON object is what comes next.
  return [
    `Agent: ${agent.name}`,
    `Role: ${agent.role || 'agent'}`,
    `Goal: ${agent.goal || 'none set'}`,
    '',
    `Channel: #${channel.name}${channel.topic ? ` — ${channel.topic}` : ''}`,
    threadContext.inThread
      ? `This message is a thread reply. ${participation}`
      : 'This message is a top-level channel post.',
    '',
    ...(currentlyResponding.length > 0
      ? ['Currently responding in this channel:', ...currentlyResponding.map(({ name }) => `- ${name}`), '']
      : []),
    'Recent channel messages (most recent last):',
    ...(history.length > 0 ? history : ['(no recent messages)']),
    '',
    'New message to classify:',
    '<observed>',
    `From: ${authorDisplayName}`,
    observedText(observed),
    '</observed>',
    '',
    'Decision:',
  ].join('\n')
}

/**
 * Gives, for a user's message m1 created at 1_000_000, "[id=m1] [1970-01-01T00:16:40.000Z] User: "
 * and then the text. The id stands there whole because the model has to copy it into
 * targetMessageId.
 */
function formatClassifierHistoryLine(message: ChannelMessage, nameAuthor: (message: ChannelMessage) => string): string {
  // The time is in UTC, whatever zone the machine is in. A createdAt that is no valid date makes
  // toISOString throw.
  const time = new Date(message.createdAt).toISOString()
  return `[id=${message.id}] [${time}] ${nameAuthor(message)}: ${historyText({ body: observedText(message) })}`
}
