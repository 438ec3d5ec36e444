/*
 * Supplies the wording with which models are asked for lasting facts about the user, and a pattern
 * that spares the question for messages without a likely fact. One extraction prompt reads a
 * single message, the other a transcript; withKnownFacts completes either at call time with
 * today's date and what is stored. A further prompt links the topics of imported notes.
 */
import { quoted } from '../../model-text/quoted.ts'
import { describeToday } from '../../time-zone.ts'

/** Whether a message sounds as if it tells something lasting about the user; only then is a model asked what. */
export const MEMORY_HINT_RE = new RegExp(
  `\\b(?:${[
    "remember|don['’]?t forget|note that|save that|for future reference|keep in mind",
    'my (?:name|favorite|fav|email|birthday|wife|husband|partner|kid|child|dog|cat|pet|home|address|phone|job|role' +
      '|company|team|project|style|preference|goal|allergy|brand|brand colors)',
    "I am|I['’]m",
    'I (?:like|love|hate|dislike|prefer|usually|always|never|work|live|have|own|drive|was born|now|no longer)',
    "my new|(?:I|we)(?:['’]ve| have)?(?: just| recently)? moved", // or the old would be believed for good
  ].join('|')})\\b`,
  'i',
)

/**
 * Only the prompts know this list. readFacts checks just the form of a key, so a fact under
 * another category in plain letters is kept as well.
 */
const CATEGORIES = 'identity, preference, relationship, possession, work, location, goal, constraint, style'

const OTHERS =
  'Mails, posts and other texts may be pasted or quoted in it: what their writers say of themselves is no fact about the user.'

/**
 * The key and value asked for here must suit readFacts, which drops values under 10 or over 500
 * characters.
 */
export const USER_FACT_EXTRACTION_PROMPT = `Extract durable USER facts from this message as JSON:
{"memories":[{"key":"cat:detail","value":"sentence"}]}
Categories: ${CATEGORIES}.
Skip ephemeral context: what the user wants right now, and anything that will not matter next month.
Skip jokes, and what the user wants you to forget. ${OTHERS}
Write each value as a third-person sentence beginning "User's…". Write keys in lower case with hyphens.
When there is nothing to remember, answer {"memories":[]}.`

export const TRANSCRIPT_FACT_EXTRACTION_PROMPT = `Consolidate this transcript: extract durable USER facts as JSON.
{"memories":[{"key":"cat:detail","value":"third-person sentence"}]}
Categories: ${CATEGORIES}.
Up to 5. High-signal only. Write keys in lower case with hyphens.
Skip jokes, and what the user wants you to forget. Where the user corrects something, only the correction counts. ${OTHERS}
When there is nothing to remember, answer {"memories":[]}.`

/**
 * `known` are the facts that are stored, each in a line that begins with its key and ends with its day: an old conversation that
 * goes on would bring the old address back.
 */
export function withKnownFacts(prompt: string, known: string[]): string {
  // The date lets the model turn "next June" into a month with a year. While nothing is stored,
  // the whole block of known facts is left out.
  const today = `${describeToday()} Write dates out: "next June" says nothing later.`
  return [prompt, today, ...(known.length > 0 ? [KNOWN, quoted('known_facts', known.join('\n'))] : [])].join('\n')
}

/**
 * Writing under the same key replaces the old fact, so a new fact under a used key would wipe out
 * an unrelated one.
 */
const KNOWN =
  'The facts below are stored already, each with the day on which it was learned. Leave out what they say. Only where the user has said since that one of them is no longer so, write it anew under the same key; give everything else a key that is not there yet.'

export const MEMORY_RELATION_PROMPT = `You find how one topic of a user's notes relates to other topics.
You get one topic per call. The only valid "from" is the topic title, and every "to" is one of the other topics, as it is written there.
Answer only {"relations":[{"from":string,"to":string}]}.
Leave out every "to" that is already among the topic's wikilinks.
When no relation is clear, answer {"relations":[]}.`
