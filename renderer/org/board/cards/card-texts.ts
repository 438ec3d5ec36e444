/** Names of units are kept as they were typed, and shown in one way. */
export function toSentenceCase(text: string): string {
  const lower = text.toLocaleLowerCase()
  return lower.charAt(0).toLocaleUpperCase() + lower.slice(1)
}
