/** The pages' requests about providers, their keys and their models. */
import type { Done, ProviderSummary } from '../../window-bridge/providers.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import { isSendableKey } from './chat-client.ts'
import type { LocalModels } from './local-models.ts'
import type { ProviderEntry } from './provider-entry.ts'
import type { ProviderManager } from './provider-manager.ts'

type Dependencies = {
  providerManager: ProviderManager
  localModels: LocalModels
  /** A coding CLI offers its model pictures and speech only while there is a key for them. */
  notifyCliConnectorStateChanged: () => void
}

export function answerProviderRequests(answer: AnswerRequest, dependencies: Dependencies) {
  const { providerManager, localModels, notifyCliConnectorStateChanged } = dependencies
  answer('dori:get-providers', () => providerManager.listProviders().map(toSummary))
  answer('dori:get-available-models', () => providerManager.getAvailableModels())
  // Saves first, then drops the entry that the manager holds and initializes again, so that the
  // new key works without a restart. The notification comes last because its receiver may read the
  // providers at once.
  answer('dori:add-provider-key', (providerId, typedKey) =>
    attempt(() => {
      const apiKey = typedKey.trim()
      // Checked after trimming, so a pasted `' sk-secret\n'` passes as `sk-secret`. Throwing here,
      // ahead of every change, leaves an earlier key in use.
      if (!isSendableKey(apiKey))
        throw new Error('This is no API key: it is empty or holds characters that no key has.')
      providerManager.saveUserProvider(providerId, apiKey)
      providerManager.removeProvider(providerId)
      providerManager.initialize()
      notifyCliConnectorStateChanged()
    }),
  )
  answer('dori:remove-provider-key', (providerId) =>
    attempt(() => {
      // The saved record and the manager's entry are separate, and both have to go before the CLIs
      // are told.
      providerManager.removeUserProvider(providerId)
      providerManager.removeProvider(providerId)
      notifyCliConnectorStateChanged()
    }),
  )
  answer('dori:save-selected-model', (model) => providerManager.saveSelectedModel(model))
  answer('dori:get-saved-model', () => providerManager.getSavedModel())

  answer('model:list-local', () => localModels.list())
  answer('model:pull', (model) => localModels.pull(model))
  answer('model:delete', (model) => localModels.delete(model))
}

/**
 * Turns a thrown error into an answer that the page can show. It doesn't wait for promises, so
 * `change` must do its work synchronously: a later rejection would come after `success: true`.
 */
function attempt(change: () => void): Done {
  try {
    change()
    return { success: true }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}

/** The key stays here. */
function toSummary(entry: ProviderEntry): ProviderSummary {
  // Fields are picked by name instead of spread, so a field added to the entry reaches no page
  // until it is listed here. Of the key, a page learns only whether it is empty.
  const { id, name, type, priority, isActive, rateLimited, models, apiKey } = entry
  return { id, name, type, priority, isActive, rateLimited, models, hasKey: apiKey !== '' }
}
