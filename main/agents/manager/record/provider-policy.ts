import { isClaudeModel, isGeminiModel } from '../../../../window-bridge/models/model-ids.ts'
import type { CliSignIns } from '../../../programs/cli-sign-ins.ts'
import { normalizeAgentModelRouting } from '../../../providers/agent-model-routing.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import type { AgentConfig } from '../../agent-config.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'hasModel' | 'isCustomApiModel' | 'listProviders'>
  signIns: Pick<CliSignIns, 'mayRun'>
  log: (message: string) => void
}

/** For a new agent: whoever has both a plan and a key pays nothing more for what runs on the plan. */
export function preferPlan(config: AgentConfig, { signIns }: Pick<Dependencies, 'signIns'>): void {
  if (config.adapterType !== 'openai_inprocess') return
  if (isClaudeModel(config.model) && signIns.mayRun('claude')) config.adapterType = 'claude_local'
  if (isGeminiModel(config.model) && signIns.mayRun('gemini')) config.adapterType = 'gemini_local'
}

/** Gives the agent the nearest way and model that work. The log says what was changed. */
export function applyAgentProviderPolicy(
  config: AgentConfig,
  { providerManager, log }: Omit<Dependencies, 'signIns'>,
): void {
  // Until the user's providers are known, a model of theirs may only seem to be missing.
  const areKnown = providerManager.listProviders().length > 0
  const { adapterType, model, notes } = normalizeAgentModelRouting(config, {
    hasModel: (model) => !areKnown || providerManager.hasModel(model),
    isCustomApiModel: (model) => providerManager.isCustomApiModel(model),
  })
  Object.assign(config, { adapterType, model })
  for (const note of notes) log(`[agent-policy] ${config.name}: ${note}`)
}
