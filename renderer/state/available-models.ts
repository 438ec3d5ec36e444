/** The models of the user's providers and endpoints, as the pickers offer them. */
import { create } from 'zustand'
import { isY4Model } from '../../window-bridge/models/model-ids.ts'
import { classifyModelKind, type ModelKind } from '../../window-bridge/models/model-kinds.ts'
import type { ModelsBridge } from '../../window-bridge/models-bridge.ts'
import type { ProviderModel } from '../../window-bridge/providers.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { getModelLabel } from './model-labels.ts'

export type AvailableModel = {
  id: string
  label: string
  provider: string
  providerId: string
  /** One emoji. */
  badge: string
  kind: ModelKind
  /** The key for it was, so that it answers nothing until there is a new one. */
  isRefused: boolean
}

type AvailableModels = {
  models: AvailableModel[]
  /** Answers while there is no other: of an OpenAI key, whose models the pickers leave out. */
  unlistedModel: string | null
  /** Keeps the earlier list when the main process does not answer. */
  refreshAvailableModels(): Promise<void>
}

export type AvailableModelsStore = ReturnType<typeof createAvailableModels>

export function createAvailableModels(bridge: Pick<ModelsBridge, 'getAvailableModels'>) {
  return create<AvailableModels>((set) => ({
    models: [],
    unlistedModel: null,
    async refreshAvailableModels() {
      try {
        const offered = await bridge.getAvailableModels()
        const unlisted = offered.find(
          ({ providerId, model }) => providerId === 'user-openai' && model !== 'gpt-5.4-mini',
        )
        set({ models: toAvailableModels(offered), unlistedModel: unlisted?.model ?? null })
      } catch (error) {
        console.warn(`[models] the list could not be refreshed: ${errorMessage(error)}`)
      }
    },
  }))
}

function toAvailableModels(offered: ProviderModel[]): AvailableModel[] {
  const byId = new Map<string, AvailableModel>()
  const [usable, refused] = [
    offered.filter(({ isRefused }) => !isRefused),
    offered.filter(({ isRefused }) => isRefused),
  ]
  for (const { model, provider, providerId, isRefused = false } of [...usable, ...refused]) {
    if (byId.has(model) || isY4Model(model) || !isOfferedProvider(providerId)) continue
    byId.set(model, {
      id: model,
      label: getModelLabel(model),
      provider,
      providerId,
      badge: providerId === 'tarvio-ollama' ? '⚡' : '🔑',
      kind: isCustomEndpoint(providerId) ? classifyModelKind(model) : 'chat',
      isRefused,
    })
  }
  return [...byId.values()]
}

/** The models of an OpenAI key are offered through Codex instead. */
function isOfferedProvider(providerId: string): boolean {
  if (providerId === 'user-openai') return false
  return providerId === 'tarvio-ollama' || providerId.startsWith('user-') || isCustomEndpoint(providerId)
}

function isCustomEndpoint(providerId: string): boolean {
  return providerId.startsWith('custom-api:')
}
