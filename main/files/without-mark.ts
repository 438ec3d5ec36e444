/** Some editors, on Windows above all, begin a text with a mark that nobody sees, and that is no JSON. */
export function withoutMark(text: string): string {
  return text.replace(/^\uFEFF/, '')
}
