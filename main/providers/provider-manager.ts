import type { ProviderModel } from '../../window-bridge/providers.ts'
import type { OpenClient, ProviderClient, ProviderDiagnosis, ProviderEntry, RateLimitReport } from './provider-entry.ts'

/** The registry of chat providers: who serves which model, and who is failing now. */
export declare class ProviderManager {
  initialize(): void
  resetForAccountProfile(): void

  addProvider(entry: ProviderEntry): void
  removeProvider(id: string): void
  hasProvider(id: string): boolean
  /** The live records, in the order in which they were first added. */
  listProviders(): ProviderEntry[]

  getClient(model?: string, options?: { skip?: ReadonlySet<string> }): ProviderClient | undefined
  getClientForModel(model: string): { client: OpenClient; providerId: string } | undefined
  hasModel(model: string): boolean
  isCustomApiModel(model: string): boolean
  getAvailableModels(): ProviderModel[]
  /** Empty when there is none. */
  getApiKeyForType(type: string): string

  saveUserProvider(id: string, apiKey: string): void
  removeUserProvider(id: string): void
  saveSelectedModel(model: string): void
  getSavedModel(): string | undefined

  reportSuccess(id: string): void
  reportRateLimit(id: string, report: RateLimitReport): void
  reportOffline(id: string, context: { model: string }): void
  reportAuthFailed(id: string): void
  diagnoseUnavailable(model: string): ProviderDiagnosis
}
