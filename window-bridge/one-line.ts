/** For names that others have given: with line breaks in them they would write lines of their own into a prompt or the log. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ')
}

/** Where spaces count, as in ids and selectors. */
export function withoutLineBreaks(text: string): string {
  return text.replace(/[\r\n\u2028\u2029]+/g, ' ')
}
