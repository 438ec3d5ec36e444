const MAX_CHARACTERS = 50_000

/** The part of a page's text that is drawn and edited, and what follows it. */
export type LongText = { beginning: string; rest: string }

/** Texts of megabytes, which agents bring from web pages, would stop the page for minutes. */
export function splitLongText(text: string): LongText {
  if (text.length <= MAX_CHARACTERS) return { beginning: text, rest: '' }
  const lineEnd = text.lastIndexOf('\n', MAX_CHARACTERS - 1) + 1
  const wordEnd = text.lastIndexOf(' ', MAX_CHARACTERS - 1) + 1
  const end = lineEnd || wordEnd || MAX_CHARACTERS
  return { beginning: text.slice(0, end), rest: text.slice(end) }
}
