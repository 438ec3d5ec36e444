import type OpenAI from 'openai'
import { isLocalOllamaModel } from '../../window-bridge/models/model-ids.ts'
import type { ModelKind } from '../../window-bridge/models/model-kinds.ts'
import type { ProviderType } from '../../window-bridge/providers.ts'

export const OLLAMA_PROVIDER_ID = 'tarvio-ollama'

/** An account on a model API that speaks OpenAI's chat protocol. */
export type ProviderEntry = {
  /** A built-in id such as `user-openai`, or that of a custom endpoint, which begins with `custom-api:`. */
  id: string
  name: string
  type: ProviderType
  /** The lowest is tried first. */
  priority: number
  /** Never left to the client library, whose default would send the key to another company. */
  baseURL: string
  /** Of an endpoint of the user's, as they have written it. */
  ownAddress?: string
  /** Written as the provider writes them. */
  models: string[]
  /** Chat unless said otherwise. */
  kind?: ModelKind
  /** Empty while it cannot be decrypted, because the system's keyring is locked or a new one. */
  apiKey: string
  isActive: boolean
  rateLimited: boolean
  /** Epoch milliseconds. */
  rateLimitedUntil?: number
  /** Rate limits in a row. */
  failCount: number
  authFailed?: boolean
  /** Why it is limited, when it is no mere rate limit. */
  offline?: boolean
  /** It is, because something answers there whose certificate is not trusted. */
  untrusted?: boolean
  quotaExhausted?: boolean
  /** The user can pay at any moment, so it is soon tried again. */
  creditSpent?: boolean
  upgradeUrl?: string
}

/** Loads the client library on the first call; the client never retries by itself. */
export type OpenClient = () => Promise<OpenAI>

export type ProviderClient = {
  client: OpenClient
  /** The id as the provider writes it. */
  model: string
  providerId: string
}

export function isCustomEndpoint(providerId: string): boolean {
  return providerId.startsWith('custom-api:')
}

/**
 * Whether the model answers on the user's own machine. Its id alone does not tell: services that the user adds have models
 * of the same families, such as "deepseek-chat".
 */
export function isLocalCall(providerId: string, model: string | undefined): boolean {
  return isLocalOllamaModel(model) && !isCustomEndpoint(providerId)
}

export type RateLimitReport = {
  retryAfterMs?: number
  model?: string
  quotaExhausted?: boolean
  creditSpent?: boolean
  upgradeUrl?: string
}
