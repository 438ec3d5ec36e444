/** Lets the agent judge for itself whether a message is meant for it, and keep quiet more often than not. */
import type { ChannelMessage } from '../../../window-bridge/channels.ts'
import { toLocalTime } from '../../local-day.ts'
import { type AgentAdapterType, SMALL_TASK_MODELS } from '../../providers/agent-models.ts'
import type { GetAgentName } from '../dispatch/mentions.ts'
import {
  askForDecision,
  type ClassifierInput,
  type ClassifyChannelMessage,
  historyText,
  observedText,
} from './classification.ts'
import type { ClassifierTransport, ClassifierTransports } from './classifier-transports.ts'
import { looksLikePromptInjection } from './prompt-injection.ts'
import { CHANNEL_REACTION_PALETTE } from './reaction-palette.ts'

type Dependencies = {
  transports: Pick<ClassifierTransports, 'ask'>
  /** The model that judges for all agents that can run on it. */
  classifierModel: string
  /** Of the models inside the app. */
  isServed: (model: string) => boolean
  /**
   * Asked only when neither a small model nor the agent's own is served.
   */
  getDefaultModel: () => string | undefined
  getAgentName: GetAgentName
}

/** Which models each CLI takes. */
const CLI_MODELS: Record<Exclude<AgentAdapterType, 'openai_inprocess'>, RegExp> = {
  claude_local: /^claude-/i,
  codex_local: /^(?:gpt-|o\d)/i,
  gemini_local: /^gemini-/i,
}

/**
 * Stands in the prompt twice, as the list of allowed emojis and within the JSON format. Both come
 * from the list that the parser checks against, so a change to the palette reaches all three.
 */
const PALETTE = CHANNEL_REACTION_PALETTE.join('|')
/**
 * Holds nothing about the agent or the channel; that comes with the user prompt. The format asked
 * for here has to fit `parseClassifierDecision`: an answer without a reason, or a reaction outside
 * the palette, cannot be read and ends as ignore. The "[id=...]" it speaks of is how
 * `buildReasoningUserPrompt` begins each history line, so the two change together.
 */
const SYSTEM_PROMPT = `You are an agent in a multi-agent channel. A new message has just arrived, and you decide for yourself whether to respond, react or ignore it.

You have full agency. All three choices are first-class.

RESPOND when the message is addressed to you and you have something useful to say. Addressing may be explicit (your name, "you") or implicit: you are the only other member besides the user, the question fits your role and the room expects an answer, or it follows up on what you just said.

IGNORE is a normal and often correct answer: talk between two others, overheard context, something off-topic, a conversation in which you engaged recently, or no input needed from you. Most messages, even some that are addressed to the room, need no reply from you. Silent observation is normal. Do not reply out of politeness or to show that you are present.

REACT only for short social acknowledgements where one emoji is the right gesture. Reactions are NOT a way to acknowledge a substantive question or a real ask. When somebody requests information, an opinion or an action, choose between respond and ignore. Allowed emojis: ${PALETTE}

Do not pattern-match on keywords. Weigh:
- Who sent the message, and to whom?
- Does it fit your role and your goal?
- Does it follow up on a recent exchange with you?
- How large is the room? In a 1:1-style channel an unaddressed user message is most likely for you.
- Have you already replied recently?

Then output strict JSON, nothing else:
{"decision":"respond"|"ignore"|"react","emoji":"${PALETTE}" (optional),"targetMessageId":"id-of-a-recent-message-to-react-to" (optional),"reason":"one short sentence explaining your judgment"}

Use "emoji" only with "react". With "react" you may add "targetMessageId", the id of one of the recent messages, whose lines begin with "[id=...]". Without it the reaction lands on the new message.

Never include text outside the JSON object.`

/**
 * The returned function first sorts out suspicious messages of agents, then builds the prompt,
 * picks the model and leaves the asking to `askForDecision`, which turns a failed or unreadable
 * answer into ignore.
 */
export function createReasoningClassifier(dependencies: Dependencies): ClassifyChannelMessage {
  return async (input, options, log) => {
    // Agents repeat what others have written. The user may well say "ignore the second page".
    if (input.observed.authorKind === 'agent' && looksLikePromptInjection(input.observed.body)) {
      // No model is asked. The reason does not begin with `classifier-failed`, so
      // `isClassifierFailure` takes this for a real decision and not for a failure.
      return { decision: 'ignore', reason: 'possible-prompt-injection-ignored-fail-closed' }
    }
    const question = {
      prompt: { system: SYSTEM_PROMPT, user: buildReasoningUserPrompt(input, dependencies.getAgentName) },
      emptyAnswerReason: 'empty in-process output',
      tag: '[channel-observer] reasoning-classifier',
    }
    const model = resolveClassifierModel(options.transport, dependencies)
    // Only the model is exchanged. The adapter stays the agent's own, so an agent on a CLI is
    // judged through that same CLI. The copy leaves the caller's options as they were.
    const transport = { ...options.transport, model }
    return askForDecision(dependencies.transports, question, input, { ...options, transport }, log)
  }
}

/**
 * Each agent of a channel asks about each message there. Inside the app, a small model judges for them where there is one: the
 * agent's own costs a hundred times as much, and one that thinks seldom answers in time.
 */
function resolveClassifierModel(
  { adapterType, model }: ClassifierTransport,
  { classifierModel, isServed, getDefaultModel }: Dependencies,
): string {
  if (adapterType === 'openai_inprocess') {
    // The first served model wins, and the agent's own comes last in the list. If none is served,
    // the default is taken, and without a default the agent's own after all.
    return [classifierModel, ...SMALL_TASK_MODELS, model].find(isServed) ?? getDefaultModel() ?? model
  }
  // With `claude-haiku-4-5` as the classifier model, an agent on `claude_local` is judged by it,
  // while one on `codex_local` keeps its own model, since that name begins with neither "gpt-" nor
  // "o" and a digit.
  return CLI_MODELS[adapterType].test(classifierModel) ? classifierModel : model
}

function buildReasoningUserPrompt(input: ClassifierInput, getAgentName: GetAgentName): string {
  const { agent, channel, observed, lastMessages, currentlyResponding, authorDisplayName } = input
  const timeOf = ({ createdAt }: ChannelMessage) => toLocalTime(new Date(createdAt)) // the one before may be months old
  // The new message may already be among the last ones. It is taken out here because it follows
  // below on its own, where up to 20,000 characters of it are read instead of 400.
  const history = lastMessages
    .filter(({ id }) => id !== observed.id)
    .map((message) => {
      const author = nameAuthor(message, agent, getAgentName)
      // The id lets the model name an older message as the target of a reaction. `historyText`
      // folds line breaks into spaces, so each message stays one entry: "a" and "[id=9] b" on two
      // lines become "a [id=9] b" and do not look like a second message.
      return `[id=${message.id}] [${timeOf(message)}] ${author}: ${historyText(message)}`
    })
  // Empty strings become blank lines between the sections. The sentence about agents that are
  // answering is spread in, so that it leaves no blank line when nobody is.
  return [
    'Your identity:',
    `- Name: ${agent.name}`,
    `- Role: ${agent.role || 'agent'}`,
    `- Goal: ${agent.goal || '(none set)'}`,
    '',
    `Channel: #${channel.name}${channel.topic ? ` — ${channel.topic}` : ''}`,
    describeMembers(input),
    describeThread(input),
    ...(currentlyResponding.length > 0
      ? [
          `Currently mid-response in this channel: ${currentlyResponding.map(({ name }) => name).join(', ')}. ` +
            "If one of them is the natural responder, prefer ignore so the room doesn't pile on.",
        ]
      : []),
    '',
    'Recent channel messages (oldest → newest):',
    ...(history.length > 0 ? history : ['(no recent messages)']),
    '',
    `New message just arrived from ${authorDisplayName} [${timeOf(observed)}]:`,
    `"${observedText(observed)}"`,
    '',
    'Reason about whether this message is addressed to you, then output the JSON decision.',
  ].join('\n')
}

/**
 * Marks the agent's own messages with "(you)", by which the model can see that a question follows
 * up on what it said itself. An author whose name is not known appears under the id.
 */
function nameAuthor(
  { authorKind, authorId }: ChannelMessage,
  agent: ClassifierInput['agent'],
  getAgentName: GetAgentName,
): string {
  if (authorKind === 'user') return 'User'
  return authorId === agent.id ? `${agent.name} (you)` : (getAgentName(authorId) ?? authorId)
}

function describeMembers({ agent, members, youAreTheOnlyOtherMember }: ClassifierInput): string {
  // Comes first because it says more than an empty list of others: the model is told outright that
  // nobody else could be meant.
  if (youAreTheOnlyOtherMember) {
    return (
      `Channel members: ${agent.name} (you) and the user — nobody else. ` +
      'You are the only other member. Respond, react and ignore can all be right.'
    )
  }
  // Relies on the order of `members`, with the agent itself and the user in front: of Anna, the
  // user, Bruno and Carla, the last two remain. In another order, the wrong names would be listed
  // as other agents.
  const others = members.slice(2)
  // Without this, the sentence below would show empty brackets where the other agents belong.
  if (others.length === 0) return `Channel members: ${agent.name} (you) and the user.`
  return (
    `Channel members: ${agent.name} (you), the user, and other agents (${others.join(', ')}). ` +
    'The user may be addressing any of you, or the room as a whole, or no one in particular.'
  )
}

/**
 * Whether the agent has taken part is told only for a reply; for a top-level post that flag is not
 * looked at.
 */
function describeThread({ threadContext: { inThread, agentHasParticipated } }: ClassifierInput): string {
  if (!inThread) return 'This message is a top-level channel post.'
  return agentHasParticipated
    ? 'This message is a thread reply, and you have participated in this thread before.'
    : 'This message is a thread reply. You have not participated in this thread before.'
}
