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
/**
 * Not the same rules as for model ids: `gpt` needs no hyphen here, while `ministral` finds
 * nothing.
 */
const VENDORS_OF_LOCAL_MODELS: readonly [Vendor, RegExp][] = [
  ['meta', /^llama/],
  ['mistral', /^mistral/],
  ['microsoft', /^phi/],
  ['gemma', /^gemma/],
  ['qwen', /^qwen/],
  ['openai', /^gpt/],
  ['deepseek', /^deepseek/],
]
/**
 * Looked up by the exact id, with neither trimming nor a change of case.
 */
const VENDORS_OF_PROVIDERS: Readonly<Record<string, Vendor>> = {
  'user-openai': 'openai',
  'user-google': 'gemini',
  'user-anthropic': 'claude',
}

/** By the name under which the user saved an endpoint. */
const VENDORS_OF_BRANDS: Readonly<Record<string, Vendor>> = {
  anthropic: 'claude',
  claude: 'claude',
  openai: 'openai',
  chatgpt: 'openai',
  gpt: 'openai',
  google: 'gemini',
  gemini: 'gemini',
  qwen: 'qwen',
  alibaba: 'qwen',
  minimax: 'minimax',
  glm: 'glm',
  zhipu: 'glm',
  kimi: 'kimi',
  moonshot: 'kimi',
  gemma: 'gemma',
  meta: 'meta',
  llama: 'meta',
  mistral: 'mistral',
  ministral: 'mistral',
  microsoft: 'microsoft',
  phi: 'microsoft',
  deepseek: 'deepseek',
}

/**
 * Trims, and leaves the case to `firstFit`: " CLAUDE-sonnet-4-6 " is tested as
 * "claude-sonnet-4-6". A blank id becomes empty and fits no pattern, since each asks for at least
 * one character.
 */
export function vendorOfModel(modelId: string): Vendor | undefined {
  return firstFit(VENDORS_OF_MODELS, modelId.trim())
}

/**
 * Expects a name without spaces in front, because the patterns are tied to its beginning.
 */
export function vendorOfLocalModel(name: string): Vendor | undefined {
  return firstFit(VENDORS_OF_LOCAL_MODELS, name)
}

export function vendorOfProvider(providerId: string): Vendor | undefined {
  // Without `hasOwn`, an id such as "constructor" would find what every object inherits and pass
  // for a vendor.
  return Object.hasOwn(VENDORS_OF_PROVIDERS, providerId) ? VENDORS_OF_PROVIDERS[providerId] : undefined
}

export function vendorOfBrand(brand: string): Vendor | undefined {
  // The whole name has to fit, not just its beginning: " OpenAI " gives `openai`, but "openai
  // work" gives undefined.
  const name = brand.trim().toLowerCase()
  return Object.hasOwn(VENDORS_OF_BRANDS, name) ? VENDORS_OF_BRANDS[name] : undefined
}

/**
 * Patterns are written in small letters, as the name is lowered before each test. Their order
 * matters only where two fit the same name.
 */
function firstFit(vendors: readonly [Vendor, RegExp][], name: string): Vendor | undefined {
  return vendors.find(([, beginning]) => beginning.test(name.toLowerCase()))?.[0]
}
