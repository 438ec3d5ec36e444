import { normalizeAgentModelRouting } from '../../../providers/agent-model-routing.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import type { AgentConfig } from '../../agent-config.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'hasModel' | 'listProviders'>
  log: (message: string) => void
}

/** Gives the agent the nearest way and model that work. The log says what was changed. */
export function applyAgentProviderPolicy(config: AgentConfig, { providerManager, log }: Dependencies): void {
  // Until the user's providers are known, a model of theirs may only seem to be missing.
  const areKnown = providerManager.listProviders().length > 0
  const hasModel = (model: string) => !areKnown || providerManager.hasModel(model)
  const { adapterType, model, notes } = normalizeAgentModelRouting(config, { hasModel })
  Object.assign(config, { adapterType, model })
  for (const note of notes) log(`[agent-policy] ${config.name}: ${note}`)
}
