/**
 * Text of others, set between tags for a model to read. It cannot close them: what stands behind them counts as the words of
 * the user or of the app.
 */
export function textBetweenTags(tag: string, text: string, attributes = ''): string {
  const closing = new RegExp(`<(?=\\s*/\\s*${tag}\\b)`, 'gi')
  return `<${tag}${attributes}>\n${text.replace(closing, '‹')}\n</${tag}>`
}
