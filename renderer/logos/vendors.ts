/** Which company's mark stands for a model or a provider. Undefined where none does. */

export type Vendor =
  | 'claude'
  | 'openai'
  | 'gemini'
  | 'qwen'
  | 'minimax'
  | 'gemma'
  | 'glm'
  | 'kimi'
  | 'meta'
  | 'mistral'
  | 'deepseek'
  | 'microsoft'
  | 'nvidia'

/** The first that fits decides. */
const VENDORS_OF_MODELS: readonly [Vendor, RegExp][] = [
  ['claude', /^claude/],
  ['openai', /^(gpt-|codex$|o\d)/],
  ['gemini', /^gemini-/],
  ['qwen', /^qwen/],
  ['minimax', /^minimax/],
  ['gemma', /^gemma/],
  ['glm', /^(glm|z)-/],
  ['kimi', /^kimi/],
  ['meta', /^llama/],
  ['mistral', /^(mistral|ministral)/],
  ['deepseek', /^deepseek/],
  ['microsoft', /^phi/],
  ['nvidia', /^nemotron/],
]
const VENDORS_OF_LOCAL_MODELS: readonly [Vendor, RegExp][] = [
  ['meta', /^llama/],
  ['mistral', /^mistral/],
  ['microsoft', /^phi/],
  ['gemma', /^gemma/],
  ['qwen', /^qwen/],
  ['openai', /^gpt/],
  ['deepseek', /^deepseek/],
]
const VENDORS_OF_PROVIDERS: Readonly<Record<string, Vendor>> = {
  'user-openai': 'openai',
  'user-google': 'gemini',
  'user-anthropic': 'claude',
}

export function vendorOfModel(modelId: string): Vendor | undefined {
  return firstFit(VENDORS_OF_MODELS, modelId.trim())
}

export function vendorOfLocalModel(name: string): Vendor | undefined {
  return firstFit(VENDORS_OF_LOCAL_MODELS, name)
}

export function vendorOfProvider(providerId: string): Vendor | undefined {
  return Object.hasOwn(VENDORS_OF_PROVIDERS, providerId) ? VENDORS_OF_PROVIDERS[providerId] : undefined
}

function firstFit(vendors: readonly [Vendor, RegExp][], name: string): Vendor | undefined {
  return vendors.find(([, beginning]) => beginning.test(name.toLowerCase()))?.[0]
}
