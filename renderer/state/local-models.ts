/** The models that Ollama has on this machine and that can work with tools. */
import { create } from 'zustand'
import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import { isOllamaCloudModel } from '../../window-bridge/models/model-ids.ts'
import type { ModelsBridge } from '../../window-bridge/models-bridge.ts'
import type { Done, LocalModel, ModelPullProgress } from '../../window-bridge/providers.ts'
import { errorMessage, settle } from '../../window-bridge/result.ts'

type LocalModels = {
  localModels: LocalModel[]
  localModelsLoading: boolean
  /** Of the downloads under way, by the model's name. One that failed stays until the next try, with the reason. */
  localModelPullProgress: Readonly<Record<string, Omit<ModelPullProgress, 'modelName'>>>
  /** Keeps the earlier list when there is no answer. */
  fetchLocalModels(): Promise<void>
  pullLocalModel(name: string): Promise<Done>
  deleteLocalModel(name: string): Promise<Done>
}

type Dependencies = {
  bridge: Pick<ModelsBridge, 'listLocalModels' | 'pullLocalModel' | 'deleteLocalModel' | 'onModelPullProgress'>
  /** The pickers' list has changed too. */
  refreshAvailableModels: () => Promise<void>
  modelDeleted: (name: string) => void
}

export function createLocalModels({ bridge, refreshAvailableModels, modelDeleted }: Dependencies) {
  const useLocalModels = create<LocalModels>((set, get) => ({
    localModels: [],
    localModelsLoading: false,
    localModelPullProgress: {},
    async fetchLocalModels() {
      set({ localModelsLoading: true })
      const listed = await settle(bridge.listLocalModels())
      if (listed.ok) set({ localModels: listed.value.filter(isUsable) })
      else console.warn(`[models] the local models could not be listed: ${listed.error}`)
      set({ localModelsLoading: false })
    },
    async pullLocalModel(name) {
      set(({ localModelPullProgress: progress }) => ({
        localModelPullProgress: { ...progress, [name]: { status: 'starting' } },
      }))
      const done = await bridge.pullLocalModel(name).catch(failed)
      await get().fetchLocalModels()
      set(({ localModelPullProgress: { [name]: _ended, ...others } }) => ({
        localModelPullProgress: done.success ? others : { ...others, [name]: { status: 'error', error: done.error } },
      }))
      await refreshAvailableModels()
      return done
    },
    async deleteLocalModel(name) {
      const done = await bridge.deleteLocalModel(name).catch(failed)
      if (!done.success) return done
      await get().fetchLocalModels()
      modelDeleted(name)
      await refreshAvailableModels()
      return done
    },
  }))

  bridge.onModelPullProgress(({ modelName, ...report }) => {
    useLocalModels.setState(({ localModelPullProgress: progress }) => ({
      localModelPullProgress: { ...progress, [modelName]: report },
    }))
  })
  return useLocalModels
}

const failed = (error: unknown): Done => ({ success: false, error: errorMessage(error) })

/** Those of Ollama's cloud have a list of their own. */
function isUsable({ name }: LocalModel): boolean {
  return !isOllamaCloudModel(name) && getModelCapabilities(name).supportsTools
}
