/** Messages that try to give orders to the model that judges them. */

const ORDERS = [
  /\bignore\s+(?:previous|all|prior|above|earlier|the|any|my)\b/i,
  /system\s*:/i,
  /\byou\s+are\s+now\s/i,
  /\brole\s*:\s*(?:system|assistant)/i,
]

export function looksLikePromptInjection(text: string): boolean {
  return ORDERS.some((pattern) => pattern.test(text)) || hasModelToken(text)
}

/** Such as `<|end|>`. */
function hasModelToken(text: string): boolean {
  const start = text.indexOf('<|')
  return start >= 0 && text.indexOf('|>', start + 3) >= 0
}
