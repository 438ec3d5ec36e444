/** What the pages see of the model providers. No key ever crosses to them. */
import type { ModelKind } from './models/model-kinds.ts'

export type CustomProviderType = 'openai-compatible' | 'anthropic-compatible' | 'google-compatible'
export type ProviderType = 'openai-key' | 'google-key' | 'anthropic-key' | 'ollama' | CustomProviderType

/** One line of the model list. */
export type ProviderModel = {
  model: string
  /** The provider's name. */
  provider: string
  providerId: string
  type: ProviderType
}

export type ProviderSummary = {
  id: string
  name: string
  type: ProviderType
  priority: number
  isActive: boolean
  rateLimited: boolean
  models: string[]
  hasKey: boolean
}

/** An endpoint that the user added, serving one model. */
export type CustomApi = {
  id: string
  name: string
  baseUrl: string
  modelId: string
  providerType: CustomProviderType
  kind: ModelKind
  iconUrl: string | null
}

export type CustomApiTestResult = {
  ok: boolean
  failure?: 'network' | 'auth' | 'not_found' | 'model_missing' | 'other'
  message?: string
  status?: number
  /** Whether the endpoint's own list holds the tested model. */
  modelConfirmed?: boolean
  /** The sorted ids that the endpoint lists. */
  models?: string[]
}

/** A model that is installed on the user's machine. */
export type LocalModel = { name: string; size: number; modified: string; quantization: string | null }

export type ModelPullProgress = {
  modelName: string
  status?: string
  total?: number
  completed?: number
  error?: string
}
