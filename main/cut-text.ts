/** Never leaves half an emoji, which strict readers of JSON refuse. */
export function cutText(text: string, length: number): string {
  const cutsPair = /[\uD800-\uDBFF]/.test(text.charAt(length - 1)) && /[\uDC00-\uDFFF]/.test(text.charAt(length))
  return text.slice(0, cutsPair ? length - 1 : length)
}

/** For models: one that took the beginning for all would miss half of the mails, or write a file anew without the rest. */
export function markCut(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length)}\n[truncated]` : text
}
