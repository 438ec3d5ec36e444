/**
 * For text of others that stands between tags when a model reads it. It must not close them: what stands behind them counts as
 * the words of the user or of the app.
 */
export function withoutClosingTag(tag: string, text: string): string {
  return text.replace(new RegExp(`<(?=\\s*/\\s*${tag}\\b)`, 'gi'), '‹')
}
