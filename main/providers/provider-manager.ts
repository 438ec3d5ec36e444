/**
 * The registry of chat providers: the user's accounts on model APIs, the local Ollama daemon and the user's own endpoints.
 * It picks a provider for each call, and passes over those that failed lately.
 */
import type { SystemHost } from '../../desktop/desktop-shell.ts'
import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import { isOllamaCloudModel, isY4Model, normalizeModelIdForLookup } from '../../window-bridge/models/model-ids.ts'
import type { ProviderModel } from '../../window-bridge/providers.ts'
import type { JsonRecordFile } from '../files/json-record-file.ts'
import { readStoredSecret, storeSecret } from '../files/stored-secret.ts'
import { outsideAddress } from '../outside-address.ts'
import { findBuiltinProvider, OLLAMA_PLACEHOLDER_KEY } from './builtin-providers.ts'
import { chatClient } from './chat-client.ts'
import type { CustomApiProvider } from './custom-api-store.ts'
import { diagnoseUnavailable, type ProviderDiagnosis } from './failure-texts.ts'
import {
  isCustomEndpoint,
  isLocalCall,
  OLLAMA_PROVIDER_ID,
  type OpenClient,
  type ProviderClient,
  type ProviderEntry,
  type RateLimitReport,
} from './provider-entry.ts'
import { SavedProviders } from './saved-providers.ts'

const SECOND_MS = 1_000
const FIRST_RATE_LIMIT_MS = 10 * SECOND_MS
const MAX_RATE_LIMIT_MS = 60 * SECOND_MS
const QUOTA_LIMIT_MS = 24 * 60 * 60 * SECOND_MS
const OFFLINE_MS = 5 * SECOND_MS
const CUSTOM_API_PRIORITY = 20

type Dependencies = {
  preferences: JsonRecordFile
  secrets: SystemHost['secrets']
  isOllamaSignedIn: () => boolean
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

export class ProviderManager {
  readonly #dependencies: Dependencies
  readonly #saved: SavedProviders
  /** In the order in which the ids were first added. */
  readonly #providers = new Map<string, { entry: ProviderEntry; client: OpenClient }>()
  /** What Ollama has on this machine, whoever is signed in. */
  #localModels: readonly string[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#saved = new SavedProviders(dependencies.preferences)
  }

  // ---- the registry

  /** Registers Ollama and all providers with a saved key. Those that were there start anew, without their failures. */
  initialize(): void {
    const { secrets } = this.#dependencies
    this.registerOllama()
    for (const { id, apiKey: stored, encrypted, models } of this.#saved.list()) {
      this.#addBuiltinProvider(id, readStoredSecret(secrets, { stored, encrypted }) ?? '', models)
    }
  }

  /** Does nothing while it could serve no model. */
  registerOllama(): void {
    const models = this.#ollamaModels()
    if (models.length) this.#addBuiltinProvider(OLLAMA_PROVIDER_ID, OLLAMA_PLACEHOLDER_KEY, models)
  }

  /** Lets Ollama serve the models on this machine too, also when it is registered anew. */
  offerLocalModels(installed: string[]): void {
    this.#localModels = installed
    const ollama = this.#providers.get(OLLAMA_PROVIDER_ID)?.entry
    if (ollama) ollama.models = this.#ollamaModels()
    else this.registerOllama()
  }

  /** Custom endpoints are registered again by the caller. */
  resetForAccountProfile(): void {
    this.#providers.clear()
    this.initialize()
  }

  addProvider(entry: ProviderEntry): void {
    const { id, baseURL, apiKey } = entry
    this.#dependencies.log(`[providers] client for ${id}: ${baseURL}, key of ${apiKey.length} characters`)
    this.#providers.set(id, { entry, client: chatClient(entry) })
    if (!apiKey) this.reportAuthFailed(id)
  }

  removeProvider(id: string): void {
    this.#providers.delete(id)
  }

  hasProvider(id: string): boolean {
    return this.#providers.has(id)
  }

  registerCustomApi({ id, name, providerType, apiKey, baseUrl, modelId, kind }: CustomApiProvider): void {
    this.addProvider({
      id,
      name,
      type: providerType,
      priority: CUSTOM_API_PRIORITY,
      apiKey,
      baseURL: outsideAddress(baseUrl),
      ownAddress: baseUrl,
      models: [modelId],
      kind,
      ...UNTRIED,
    })
  }

  /** The live records. */
  listProviders(): ProviderEntry[] {
    return Array.from(this.#providers.values(), ({ entry }) => entry)
  }

  // ---- who serves a model

  /** Without a model, the best provider answers with its default model. */
  getClient(model?: string, { skip }: { skip?: ReadonlySet<string> } = {}): ProviderClient | null {
    const candidates = this.#activeProviders()
      .filter(({ entry }) => !skip?.has(entry.id))
      .filter(({ entry }) => isLocalCall(entry.id, model) || !(this.#isRateLimited(entry) || entry.authFailed))
    for (const { entry, client } of candidates) {
      const served = model ? findModel(entry, model) : defaultModelForProvider(entry)
      if (served) return { client, model: served, providerId: entry.id }
    }
    return null
  }

  /** What answers when nothing was chosen. While no provider can be called, it is the model to ask a diagnosis for. */
  getDefaultModel(): string | undefined {
    const defaultModels = () => this.#activeProviders().map(({ entry }) => defaultModelForProvider(entry))
    return this.getClient()?.model ?? defaultModels().find(Boolean)
  }

  /** Any other provider when none serves the model. */
  getClientForModel(model: string): Omit<ProviderClient, 'model'> | null {
    const found = this.getClient(model) ?? this.getClient()
    return found && { client: found.client, providerId: found.providerId }
  }

  hasModel(model: string): boolean {
    return this.listProviders().some((entry) => entry.isActive && findModel(entry, model))
  }

  isCustomApiModel(model: string): boolean {
    return this.listProviders().some((entry) => entry.isActive && isCustomEndpoint(entry.id) && findModel(entry, model))
  }

  /** The user's own endpoint for a model that nobody else lists, with the model's id as the endpoint writes it. */
  findOwnEndpoint(model: string): { entry: ProviderEntry; model: string } | null {
    const serving = this.listProviders().flatMap((entry) => {
      const served = entry.isActive && findModel(entry, model)
      return served ? [{ entry, model: served }] : []
    })
    return serving.every(({ entry }) => isCustomEndpoint(entry.id)) ? (serving[0] ?? null) : null
  }

  getAvailableModels(): ProviderModel[] {
    return this.listProviders()
      .filter(({ isActive }) => isActive)
      .flatMap(({ id, name, type, models, authFailed, apiKey }) =>
        models.map((model) => ({
          model,
          provider: name,
          providerId: id,
          type,
          ...(authFailed && { isRefused: true, isKeyLocked: !apiKey }),
        })),
      )
  }

  /** Why no provider can serve the model. */
  diagnoseUnavailable(model: string): ProviderDiagnosis {
    const serving = this.listProviders().filter((entry) => findModel(entry, model))
    return diagnoseUnavailable(model, serving, this.#dependencies.now())
  }

  /** The user's key for OpenAI, Google or Anthropic, else an empty text. Those of custom endpoints go nowhere else. */
  getApiKeyForType(type: string): string {
    const vendor = type === 'openai' || type === 'anthropic' ? type : 'google'
    const provider = this.listProviders()
      .filter((entry) => entry.isActive && entry.type === `${vendor}-key`)
      .filter((entry) => !this.#isRateLimited(entry) && !entry.authFailed)
      .sort((one, other) => one.priority - other.priority)
      .at(0)
    const { environment, log } = this.#dependencies
    const apiKey = provider?.apiKey || (vendor === 'anthropic' && environment['ANTHROPIC_API_KEY']) || ''
    log(
      `[providers] key for ${type}: ${apiKey ? 'found' : 'missing'}, ` +
        `provider ${provider?.id ?? 'none'}, ${apiKey.length} characters`,
    )
    return apiKey
  }

  /** How long to wait before the provider is worth a call; 0 also where only the user can help. */
  getPauseMs(id: string, model: string): number {
    const entry = this.#providers.get(id)?.entry
    if (!entry || isLocalCall(id, model) || !this.#isRateLimited(entry)) return 0
    if (entry.quotaExhausted || entry.creditSpent) return 0
    return (entry.rateLimitedUntil ?? 0) - this.#dependencies.now()
  }

  // ---- what the user chose

  /** The caller initializes the providers again afterwards. */
  saveUserProvider(id: string, apiKey: string): void {
    const provider = findBuiltinProvider(id)
    if (!provider || provider.type === 'ollama') return
    const { type, models } = provider
    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, apiKey)
    this.#saved.save({ id, type, apiKey: stored, models, encrypted })
  }

  removeUserProvider(id: string): void {
    this.#saved.remove(id)
  }

  saveSelectedModel(model: string): void {
    this.#saved.selectedModel = model
  }

  getSavedModel(): string | null {
    return this.#saved.selectedModel
  }

  // ---- how the calls went

  /** Whether it is still the same account: how a call went with an earlier key says nothing of the one that is there now. */
  follow(id: string): () => boolean {
    const provider = this.#providers.get(id)
    return () => this.#providers.get(id) === provider
  }

  reportSuccess(id: string): void {
    this.#update(id, {
      rateLimited: false,
      rateLimitedUntil: undefined,
      failCount: 0,
      authFailed: false,
      ...NO_REASON,
    })
  }

  reportRateLimit(
    id: string,
    { retryAfterMs = 0, model, quotaExhausted, creditSpent = false, upgradeUrl }: RateLimitReport,
  ): void {
    const entry = this.#providers.get(id)?.entry
    if (!entry || isLocalCall(id, model)) return
    const { now, log } = this.#dependencies
    // Calls that were under way together fail together, and count once.
    const failCount = this.#isRateLimited(entry) ? Math.max(entry.failCount, 1) : entry.failCount + 1
    const backOff = FIRST_RATE_LIMIT_MS * 2 ** (failCount - 1)
    const limitMs = quotaExhausted
      ? QUOTA_LIMIT_MS
      : Math.min(retryAfterMs > 0 ? retryAfterMs : backOff, MAX_RATE_LIMIT_MS)
    const reason = { ...NO_REASON, creditSpent, ...(quotaExhausted && { quotaExhausted, upgradeUrl }) }
    this.#update(id, { rateLimited: true, failCount, rateLimitedUntil: now() + limitMs, ...reason })
    if (quotaExhausted) {
      log(`[providers] ${id} quota exhausted${upgradeUrl ? ` (${upgradeUrl})` : ''}`)
    } else {
      log(`[providers] ${id} rate-limited (429) for ${Math.round(limitMs / SECOND_MS)}s`)
    }
  }

  reportOffline(id: string, { model, isUntrusted = false }: { model: string; isUntrusted?: boolean }): void {
    if (!this.hasProvider(id) || isLocalCall(id, model)) return
    const rateLimitedUntil = this.#dependencies.now() + OFFLINE_MS
    this.#update(id, { rateLimited: true, rateLimitedUntil, ...NO_REASON, offline: true, untrusted: isUntrusted })
    this.#dependencies.log(`[providers] ${id} marked offline for ${OFFLINE_MS / SECOND_MS}s`)
  }

  /** Each of the user's endpoints serves one model, so that many have the same key. Some refuse it for one model alone. */
  reportAuthFailed(id: string, { isForAll = true } = {}): void {
    const refused = this.#providers.get(id)?.entry
    if (!refused) return
    const hasItsKey = ({ baseURL, apiKey }: ProviderEntry) => baseURL === refused.baseURL && apiKey === refused.apiKey
    const entries = isForAll ? this.listProviders().filter(hasItsKey) : [refused]
    for (const entry of entries) entry.authFailed = true
    this.#dependencies.log(`[providers] ${id} auth failed — disabled until key updated`)
  }

  /** The best first. */
  #activeProviders() {
    return [...this.#providers.values()]
      .filter(({ entry }) => entry.isActive)
      .sort((one, other) => one.entry.priority - other.entry.priority)
  }

  #update(id: string, changes: Partial<ProviderEntry>) {
    const provider = this.#providers.get(id)
    if (provider) Object.assign(provider.entry, changes)
  }

  /** Ends a limit whose time has passed. One that would last longer than any can was set before the clock went back. */
  #isRateLimited(entry: ProviderEntry): boolean {
    const { rateLimitedUntil: end, offline, quotaExhausted } = entry
    const remainingMs = end === undefined ? undefined : end - this.#dependencies.now()
    const longestMs = offline ? OFFLINE_MS : quotaExhausted ? QUOTA_LIMIT_MS : MAX_RATE_LIMIT_MS
    if (remainingMs !== undefined && (remainingMs <= 0 || remainingMs > longestMs)) entry.rateLimited = false
    return entry.rateLimited
  }

  /** Those of its cloud are for users who have signed in to it. Without them, one that only embeds could answer chats. */
  #ollamaModels(): string[] {
    if (!this.#dependencies.isOllamaSignedIn()) {
      return this.#localModels.filter((id) => !isOllamaCloudModel(id) && getModelCapabilities(id).supportsTools)
    }
    const builtIn = findBuiltinProvider(OLLAMA_PROVIDER_ID)?.models ?? []
    return [...new Set([...builtIn, ...this.#localModels])]
  }

  #addBuiltinProvider(id: string, apiKey: string, models?: readonly string[]) {
    const provider = findBuiltinProvider(id)
    if (provider) this.addProvider({ ...provider, models: [...(models ?? provider.models)], apiKey, ...UNTRIED })
  }
}

const NO_REASON = { offline: false, untrusted: false, quotaExhausted: false, creditSpent: false, upgradeUrl: undefined }
const UNTRIED = { isActive: true, rateLimited: false, failCount: 0 }

function findModel({ models }: ProviderEntry, model: string): string | undefined {
  const wanted = normalizeModelIdForLookup(model)
  return models.find((listed) => normalizeModelIdForLookup(listed) === wanted)
}

/** Nothing for endpoints that serve no chat model: a call that names no model is always a chat. */
function defaultModelForProvider({ id, models, kind = 'chat' }: ProviderEntry): string | undefined {
  if (kind !== 'chat') return undefined
  if (id === OLLAMA_PROVIDER_ID) {
    const preferred = ['qwen3.5:cloud', 'gemma4:31b-cloud'].find((model) => models.includes(model))
    return preferred ?? models.find((model) => !isY4Model(model)) ?? models[0]
  }
  if (id === 'user-openai' || id === 'tarvio-openai') {
    return models.find((model) => model !== 'gpt-5.4-mini') ?? models[0]
  }
  return models[0]
}
