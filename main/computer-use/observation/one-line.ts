/** For names that others have given: with line breaks in them they would write lines of their own into what a model reads. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ')
}
