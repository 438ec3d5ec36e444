/** Open models leak the marks between which they were taught to speak. */
const TEMPLATE_TOKENS = [
  /<\|im_start\|>(?:user|assistant|system)?\s*/g,
  /<\|im_end\|>\s*/g,
  /<\|?turn\|?>(?:user|assistant|model|system)?\s*/gi,
  /<\|begin_of_text\|>/g,
  /<\|start_header_id\|>(?:user|assistant|system)?<\|end_header_id\|>\s*/g,
  /<\|eot_id\|>/g,
  /<start_of_turn>(?:user|model|assistant)?\s*/g,
  /<end_of_turn>\s*/g,
]
/** The end of a text that may turn out to be such a mark, or the role and the blanks behind one. */
const PERHAPS_TOKEN = /(?:<\|start_header_id\|>[a-z]*)?<\|?[a-z_]*\|?(?:>[a-z]*\s*)?$/i

export function stripChatTemplateTokens(text: string): string {
  return TEMPLATE_TOKENS.reduce((rest, token) => rest.replace(token, ''), text)
}

/** Strips them from a text that comes in pieces, which may end anywhere. */
export class TemplateTokenFilter {
  #kept = ''

  /** Answers what can be shown by now. */
  add(piece: string): string {
    const text = this.#kept + piece
    const end = text.search(PERHAPS_TOKEN)
    this.#kept = end < 0 ? '' : text.slice(end)
    return stripChatTemplateTokens(end < 0 ? text : text.slice(0, end))
  }

  /** When no more text comes. */
  takeRest(): string {
    const rest = stripChatTemplateTokens(this.#kept)
    this.#kept = ''
    return rest
  }
}
