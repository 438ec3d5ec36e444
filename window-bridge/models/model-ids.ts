/** What a model's id says about where it runs. */

/** Stands for no model of its own: each request to it is routed to one of three cloud models (`y4-routing.ts`). */
export const LEGACY_TARVIO_Y4_MODEL = 'tarvio-y4'

const OLLAMA_FAMILY_PREFIXES =
  /^(llama\d|mistral:|mixtral:|phi\d|qwen|codellama:|deepseek|gemma\d|llava:|starcoder|yi:)/i

/** Google's API writes its ids with "models/" before them, and that of Anthropic some with their day behind them. */
export function normalizeModelIdForLookup(id: string): string {
  return id
    .trim()
    .replace(/^models\//i, '')
    .replace(/^(claude-.+)-\d{8}$/i, '$1')
}

export function isY4Model(id: string): boolean {
  return id === LEGACY_TARVIO_Y4_MODEL
}

/** True for what the Ollama daemon serves, on this machine or from its cloud. */
export function isOllamaModel(model: unknown): model is string {
  if (typeof model !== 'string') return false
  const id = model.trim()
  return isY4Model(id) || /:cloud(?!\w)/.test(id) || OLLAMA_FAMILY_PREFIXES.test(id)
}

/** Also true for OpenAI's open models, whose ids look like those of its service. In Ollama's cloud they have a budget. */
export function runsInOllama(model: unknown): model is string {
  return isOllamaModel(model) || (typeof model === 'string' && /^\s*gpt-oss:/i.test(model))
}

/** A model on the user's own machine: it costs nothing, has no rate limit and needs no turn of its own. */
export function isLocalOllamaModel(model: unknown): boolean {
  return runsInOllama(model) && !isY4Model(model.trim()) && !isOllamaCloudModel(model.trim())
}

export function isOllamaCloudModel(id: string): boolean {
  return /[:-]cloud$/.test(id)
}

export function isClaudeModel(id: string): boolean {
  return /^\s*claude/i.test(id)
}

export function isGeminiModel(id: string): boolean {
  return /^\s*gemini-/i.test(id)
}

export function isOpenAiModel(id: string): boolean {
  return /^\s*(gpt-|o\d)/i.test(id)
}
