/*
 * Builds the group of functions through which a page reaches providers, custom APIs, local models
 * and usage figures. Each entry ties one method name to one channel of the transport; the `on...`
 * entries subscribe to events instead of asking for an answer. No state is kept here.
 */
import type { BridgeTransport } from './bridge-transport.ts'

/**
 * Derived from the factory, so an entry added or renamed below changes this type by itself.
 */
export type ModelsBridge = ReturnType<typeof createModelsBridge>

/**
 * `request` and `subscription` are taken out of the transport and called bare, so they cannot rely
 * on `this`.
 */
export function createModelsBridge({ request, subscription }: BridgeTransport) {
  return {
    getProviders: request('dori:get-providers', 0),
    getAvailableModels: request('dori:get-available-models', 0),
    addProviderKey: request('dori:add-provider-key', 2),
    removeProviderKey: request('dori:remove-provider-key', 1),
    saveSelectedModel: request('dori:save-selected-model', 1),
    getSavedModel: request('dori:get-saved-model', 0),
    customApiAdd: request('tarvio:custom-api-add', 1),
    customApiList: request('tarvio:custom-api-list', 0),
    customApiDelete: request('tarvio:custom-api-delete', 1),
    customApiTest: request('tarvio:custom-api-test', 1),
    customApiDiscoverModels: request('tarvio:custom-api-discover-models', 1),
    listLocalModels: request('model:list-local', 0),
    pullLocalModel: request('model:pull', 1),
    deleteLocalModel: request('model:delete', 1),
    getUsageSummary: request('dori:get-usage-summary', 1),
    getUsageEntries: request('dori:get-usage-entries', 1),
    getAgentTokens: request('tarvio:telemetry-get-agent-tokens', 1),
    exportAgentTokensCsv: request('tarvio:telemetry-export-agent-tokens-csv', 1),

    onModelPullProgress: subscription('model:pull-progress'),
    onModelListChanged: subscription('model:list-changed'),
  }
}
