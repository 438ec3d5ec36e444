/**
 * The models that agents run on. An agent's model runs inside the app or in one of the coding CLIs, and each of these takes
 * models of its own.
 */
import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import { isGeminiModel, isOllamaModel, isY4Model, runsInOllama } from '../../window-bridge/models/model-ids.ts'
import { findBuiltinProvider } from './builtin-providers.ts'
import { isCustomEndpoint, OLLAMA_PROVIDER_ID } from './provider-entry.ts'
import type { ProviderManager } from './provider-manager.ts'

export const AGENT_ADAPTER_TYPES = ['openai_inprocess', 'claude_local', 'codex_local', 'gemini_local'] as const
export type AgentAdapterType = (typeof AGENT_ADAPTER_TYPES)[number]

export const DEFAULT_AGENT_MODEL = 'claude-sonnet-4-6'
export const DEFAULT_CLAUDE_LOCAL_MODEL = 'claude-sonnet-4-6'
export const DEFAULT_CODEX_LOCAL_MODEL = 'gpt-5.5'
export const DEFAULT_GEMINI_LOCAL_MODEL = 'gemini-2.5-flash'
export const DEFAULT_OLLAMA_CLOUD_MODEL = 'qwen3.5:cloud'

/** The best first. */
const VENDOR_DEFAULTS = [
  ['anthropic', DEFAULT_CLAUDE_LOCAL_MODEL],
  ['openai', DEFAULT_CODEX_LOCAL_MODEL],
  ['google', DEFAULT_GEMINI_LOCAL_MODEL],
] as const

export const CLAUDE_LOCAL_MODELS: readonly string[] = [
  'claude-opus-4-7',
  'claude-sonnet-4-6',
  'claude-haiku-4-5',
  'sonnet',
  'opus',
  'haiku',
]
export const CODEX_LOCAL_MODELS: readonly string[] = ['gpt-5.5', 'gpt-5.4', 'gpt-5.4-mini', 'gpt-5.3-codex', 'gpt-5.2']
export const GEMINI_LOCAL_MODELS: readonly string[] = ['gemini-2.5-flash', 'gemini-2.5-pro']

/** For what is asked again and again behind the user's back, the cheapest first. */
export const SMALL_TASK_MODELS: readonly string[] = [
  'gemini-2.5-flash-lite',
  'gemini-2.5-flash',
  'gpt-5.4-nano',
  'claude-haiku-4-5',
  'claude-sonnet-4-6',
]

const CHEAPEST_FIRST_PATTERNS = [
  /nano\b/i,
  /haiku/i,
  /flash-?lite/i,
  /mini\b/i,
  /o\d-mini\b/i,
  /flash(?!-lite)\b/i,
  /sonnet/i,
  /pro\b/i,
  /o\d(?!-mini)/i,
  /opus/i,
]

// ---- which model to take

export function pickCheapestModel(models: readonly string[]): string | undefined {
  for (const pattern of CHEAPEST_FIRST_PATTERNS) {
    const model = models.find((id) => pattern.test(id))
    if (model) return model
  }
  return models[0]
}

/** What small tasks, such as judging a message, run on in place of the agent's own model. */
export function getAdapterDefaultModel(adapterType: string, model = '') {
  switch (adapterType) {
    case 'claude_local':
      return { adapterType, model: pickCheapestModel(CLAUDE_LOCAL_MODELS)! }
    case 'codex_local':
      return { adapterType, model: pickCheapestModel(CODEX_LOCAL_MODELS)! }
    case 'gemini_local':
      return { adapterType, model: pickCheapestModel(GEMINI_LOCAL_MODELS)! }
    case 'openai_inprocess':
      return { adapterType, model: model.trim() || DEFAULT_AGENT_MODEL }
    default:
      return null
  }
}

/** For the small questions around an agent's runs. The providers' lists leave out some models that agents run on. */
export function pickServedModel(
  model: string,
  providerManager: Pick<ProviderManager, 'getClient'>,
): string | undefined {
  return (providerManager.getClient(model) ?? providerManager.getClient())?.model
}

/** For a new agent, by the keys that the user has. The user's own endpoint or Ollama may serve none of the usual models. */
export function pickDefaultModel(providerManager: Pick<ProviderManager, 'listProviders'>): string {
  const all = providerManager.listProviders().filter(({ isActive }) => isActive)
  const usable = all.filter(({ authFailed }) => !authFailed)
  const active = usable.length > 0 ? usable : all
  let ownModel: string | undefined
  for (const [vendor, model] of VENDOR_DEFAULTS) {
    const serving = active.filter(({ type }) => type.startsWith(vendor))
    if (serving.some(({ id, models }) => !isCustomEndpoint(id) || models.includes(model))) return model
    ownModel ??= serving.find(({ kind = 'chat' }) => kind === 'chat')?.models[0]
  }
  const inOllama = active.find(({ type }) => type === 'ollama')?.models ?? []
  const ofOllama = inOllama.find((model) => model === DEFAULT_OLLAMA_CLOUD_MODEL) ?? inOllama[0]
  return ownModel ?? ofOllama ?? DEFAULT_AGENT_MODEL
}

// ---- models that run inside the app

/** Whose key the model needs. */
export function getModelProviderFamily(model: string): 'openai' | 'google' {
  return isGeminiModel(model) && !isOllamaModel(model) ? 'google' : 'openai'
}

/** For an agent whose key is missing; empty for models that need none. */
export function missingProviderKeyMessage(model: string): string {
  if (runsInOllama(model)) return ''
  if (isGeminiModel(model)) {
    return (
      'Error: No Google Gemini key available. Add a Google key in Settings > AI Providers or switch this agent to ' +
      'gemini_local.'
    )
  }
  return 'Error: No OpenAI API key available. Add an OpenAI key in Settings > AI Providers.'
}

/** A model as the agent loop wants it described. The app's own ledger knows the prices. */
export function buildAgentLoopModel(model: string) {
  const id = isY4Model(model) ? DEFAULT_OLLAMA_CLOUD_MODEL : model
  const { supportsVision, contextWindow, maxTokens } = getModelCapabilities(id)
  const common = {
    id,
    name: id,
    api: 'openai-completions' as const,
    input: supportsVision ? (['text', 'image'] as const) : (['text'] as const),
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  }
  if (runsInOllama(id)) {
    return {
      ...common,
      provider: 'openai',
      baseUrl: baseUrlOf(OLLAMA_PROVIDER_ID),
      reasoning: false,
      contextWindow,
      maxTokens,
    }
  }
  const provider = getModelProviderFamily(id)
  return {
    ...common,
    provider,
    baseUrl: baseUrlOf(`user-${provider}`),
    reasoning: /gpt-5\.|gemini-2\.5|gemini-3|o3|o4/i.test(id),
    contextWindow: 128_000,
    maxTokens: 16_384,
  }
}

function baseUrlOf(providerId: string): string {
  return findBuiltinProvider(providerId)!.baseURL
}
