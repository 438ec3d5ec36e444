/** What the pages see of the model providers. No key ever crosses to them. */
import type { ModelKind } from './models/model-kinds.ts'
import type { Result } from './result.ts'

export type CustomProviderType = 'openai-compatible' | 'anthropic-compatible' | 'google-compatible'
export type ProviderType = 'openai-key' | 'google-key' | 'anthropic-key' | 'ollama' | CustomProviderType

/** One line of the model list. */
export type ProviderModel = {
  model: string
  /** The provider's name. */
  provider: string
  providerId: string
  type: ProviderType
  /** The provider takes the user's key no more. */
  isRefused?: boolean
  /** It never got the key, since that cannot be read here. */
  isKeyLocked?: boolean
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

export type CustomApiDiscovery = { baseUrl: string; apiKey: string; providerType: CustomProviderType }
export type CustomApiTest = CustomApiDiscovery & { modelId: string }
export type NewCustomApi = CustomApiTest & {
  name: string
  kind?: ModelKind
  /** Saves the model although the endpoint says that it has none of that name. */
  force?: boolean
}
export type CustomApiAddResult =
  { ok: true; provider: CustomApi } | { ok: false; error: string; testResult?: CustomApiTestResult }

export type CustomApiTestResult = {
  ok: boolean
  failure?: 'network' | 'auth' | 'not_found' | 'model_missing' | 'other'
  message?: string
  status?: number
  /** Whether the endpoint's own list holds the tested model. */
  modelConfirmed?: boolean
  /** The sorted ids that the endpoint lists. */
  models?: string[]
  /** The address under which the endpoint answered; it may differ from the typed one by a final "/v1". */
  baseUrl?: string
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

export type Done = { success: true } | { success: false; error: string }

export type ProviderRequests = {
  'dori:get-providers': () => ProviderSummary[]
  'dori:get-available-models': () => ProviderModel[]
  'dori:add-provider-key': (providerId: string, apiKey: string) => Done
  'dori:remove-provider-key': (providerId: string) => Done
  'dori:save-selected-model': (model: string) => void
  'dori:get-saved-model': () => string | null
  'model:list-local': () => LocalModel[]
  'model:pull': (model: string) => Done
  'model:delete': (model: string) => Done
  'tarvio:custom-api-test': (endpoint: CustomApiTest) => CustomApiTestResult
  'tarvio:custom-api-discover-models': (endpoint: CustomApiDiscovery) => CustomApiTestResult
  'tarvio:custom-api-add': (endpoint: NewCustomApi) => CustomApiAddResult
  'tarvio:custom-api-list': () => CustomApi[]
  'tarvio:custom-api-delete': (id: string) => Result
}

export type ProviderPushes = {
  'model:pull-progress': [progress: ModelPullProgress]
  /** Without a page: the keyring was unlocked. */
  'model:list-changed': []
}
