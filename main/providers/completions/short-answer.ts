/** For models that think before they answer: their thoughts count, too. */
const THINKING_TOKENS = 4_000
const ANSWERS_AT_ONCE = /^(?:claude-|gpt-[34]|gemini-(?:1\.|2\.0)|llama|mistral|mixtral|gemma|phi)/i

type ShortAnswer = { max_completion_tokens: number; temperature?: number }

/** How to ask for an answer of a few lines. A model that thinks needs room to get there, and seldom takes a temperature. */
export function shortAnswer(model: string, tokens: number, temperature: number): ShortAnswer {
  return ANSWERS_AT_ONCE.test(model)
    ? { max_completion_tokens: tokens, temperature }
    : { max_completion_tokens: THINKING_TOKENS }
}

/** The same for a caller who sets the temperature itself. */
export function roomForShortAnswer(model: string, tokens: number): number {
  return shortAnswer(model, tokens, 0).max_completion_tokens
}

/** For answers of many lines. */
const MANY_THINKING_TOKENS = 16_000
/** They think at length and take any such number, which others refuse. */
const THINKS_AT_LENGTH = /^(?:gpt-5|gemini-(?:2\.5|[3-9]))|[:-]cloud$/i

/** Tokens for an answer of so many, which thoughts would else use up: it would be paid for and break off. */
export function roomForLongAnswer(model: string, tokens: number): number {
  return THINKS_AT_LENGTH.test(model) ? tokens + MANY_THINKING_TOKENS : tokens
}
