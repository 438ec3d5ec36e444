/** Never leaves half an emoji, which strict readers of JSON refuse. */
export function cutText(text: string, length: number): string {
  const cutsPair = /[\uD800-\uDBFF]/.test(text.charAt(length - 1)) && /[\uDC00-\uDFFF]/.test(text.charAt(length))
  return text.slice(0, cutsPair ? length - 1 : length)
}
