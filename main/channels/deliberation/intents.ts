/** What the user and the agents mean for a deliberation. All of these take the text as `toPlainWords` gives it. */
import type { DeliberationPosition, DeliberationTurnKind } from '../../../window-bridge/channels.ts'
import { isFollowedBy, wholeWords } from '../plain-words.ts'

/**
 * Keeps very short remarks from opening a deliberation: "team debate" names a group and a topic
 * but has only 11 characters.
 */
const MIN_START_LENGTH = 12

const GROUP = wholeWords(
  'team, everyone, everybody, anyone, anybody, someone, somebody, folks, all, channel, room, guys, people',
)
const TOPIC = wholeWords(
  'strategy, strategies, debate, discuss, brainstorm, decide, decision, conclusion, consensus, plan, plans, options, ' +
    'approach, approaches, ideas, think through, work on, solve, figure out, evaluate, weigh in',
)
/**
 * A phrase from this list is enough by itself, whereas GROUP needs a TOPIC beside it and EACH
 * needs an ACTION.
 */
const SHARED_QUESTION = wholeWords(
  'we need to, lets think, let think, how should we, what should we, need to think, bring back',
)
const EACH = wholeWords('each, every, everyone, all, department, team')
const ACTION = wholeWords('run, research, pull, find, check, look up, bring, respond, weigh in')

const STOP = wholeWords('stop, end, close, quit, cancel, drop')
const STOPPED = wholeWords(
  'talking, discussing, discussion, debate, deliberation, conversation, thread, topic, this, it',
)
/**
 * asWholeText is a function declaration and therefore hoisted. As a const arrow function further
 * down it would throw here when the module loads.
 */
const STOP_ALONE = asWholeText('stop|end|close|quit|cancel|drop')
/**
 * Anchored at the start only: "enough of this" matches, "not enough" does not. The lookahead keeps
 * a longer word that merely begins this way from matching.
 */
const ENOUGH = /^(?:ok |okay )?(?:enough|thats enough|we are done|were done|no more)(?![\p{L}\p{N}_])/u

const PAUSE = wholeWords('pause, hold, park, table')
const PAUSED = wholeWords('discussion, debate, deliberation, conversation, thread, topic, this, it')
/**
 * Of the pause verbs only this one works without an object; "hold" or "table" alone is too
 * ambiguous to match here.
 */
const PAUSE_ALONE = asWholeText('pause')
const HOLD_OFF = wholeWords('hold off')

const CONTINUATION = wholeWords(
  'continue, keep going, carry on, debate, discuss, respond, weigh in, challenge, decide, conclude, final, consensus, ' +
    'somebody decide, someone decide',
)

const BLOCK = wholeWords(
  'block, blocking, cannot support, cant support, do not support, dont support, disagree, not true, incorrect, false, ' +
    'major concern, risk, risky, flawed',
)
const STAND_ASIDE = wholeWords(
  'stand aside, no objection, no objections, defer, neutral, nothing to add, fine either way',
)
const SUPPORT = wholeWords(
  'agree, support, supported, aligned, i am aligned, im aligned, consensus, looks right, recommend, this is the path, ' +
    'this is right',
)

/**
 * Three independent ways in, such as "everyone research prices" through EACH and ACTION, or "how
 * should we price this" through SHARED_QUESTION.
 */
export function isDeliberationStartIntent(words: string): boolean {
  if (words.length < MIN_START_LENGTH) return false
  return (
    (GROUP.test(words) && TOPIC.test(words)) || SHARED_QUESTION.test(words) || (EACH.test(words) && ACTION.test(words))
  )
}

export function isDeliberationStopIntent(words: string): boolean {
  return isFollowedBy(words, STOP, STOPPED) || STOP_ALONE.test(words) || ENOUGH.test(words)
}

export function isDeliberationPauseIntent(words: string): boolean {
  return isFollowedBy(words, PAUSE, PAUSED) || PAUSE_ALONE.test(words) || HOLD_OFF.test(words)
}

export function looksLikeContinuation(words: string): boolean {
  return CONTINUATION.test(words)
}

/** Where an agent stands by what it says in the channel. */
export function classifyDeliberationStance(words: string): {
  position: DeliberationPosition
  kind: DeliberationTurnKind
} {
  // The order decides when several lists match. "do not support" also contains "support", so BLOCK
  // has to be tested before SUPPORT, or a refusal would be recorded as approval.
  if (BLOCK.test(words)) return { position: 'block', kind: 'challenge' }
  if (STAND_ASIDE.test(words)) return { position: 'stand_aside', kind: 'vote' }
  if (SUPPORT.test(words)) return { position: 'support', kind: 'stance' }
  // Words that fit no list leave the agent open, and an open agent that is present prevents
  // consensus.
  return { position: 'open', kind: 'reply' }
}

/** "Stop!" would otherwise count as one more contribution, for which all agents are asked again. */
function asWholeText(verbs: string): RegExp {
  const aside = 'please|ok|okay|now|everyone|everybody|all|team|guys'
  // The verbs go into the pattern as they are, so they must be alternatives in regex syntax, in
  // lower case. "please stop now!" matches, as only fillers surround the verb; "stop the server"
  // does not.
  return new RegExp(`^(?:(?:${aside})[, ]+)*(?:${verbs})(?:[, ]+(?:${aside}))*[.!]*$`)
}
