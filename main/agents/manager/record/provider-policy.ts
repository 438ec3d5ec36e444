import { isClaudeModel, isGeminiModel, isOpenAiModel } from '../../../../window-bridge/models/model-ids.ts'
import type { CliSignIns } from '../../../programs/cli-sign-ins.ts'
import { normalizeAgentModelRouting } from '../../../providers/agent-model-routing.ts'
import {
  CLAUDE_LOCAL_MODELS,
  DEFAULT_CLAUDE_LOCAL_MODEL,
  DEFAULT_CODEX_LOCAL_MODEL,
  DEFAULT_GEMINI_LOCAL_MODEL,
} from '../../../providers/agent-models.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import type { AgentConfig } from '../../agent-config.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'hasModel' | 'isCustomApiModel' | 'listProviders'>
  signIns: Pick<CliSignIns, 'mayRun'>
  log: (message: string) => void
}

/** Plans with companies, which their coding CLIs run on. The usual model is taken where nobody has named one. */
const PLANS = [
  { cli: 'claude', adapterType: 'claude_local', has: isOfClaude, usualModel: DEFAULT_CLAUDE_LOCAL_MODEL },
  { cli: 'codex', adapterType: 'codex_local', has: isOpenAiModel, usualModel: DEFAULT_CODEX_LOCAL_MODEL },
  { cli: 'gemini', adapterType: 'gemini_local', has: isGeminiModel, usualModel: DEFAULT_GEMINI_LOCAL_MODEL },
] as const

/** For a new agent, which may have been given a model that the user has neither a plan nor a key for. */
export function preferPlan(
  config: AgentConfig,
  isModelNamed: boolean,
  { providerManager, signIns }: Omit<Dependencies, 'log'>,
): void {
  const { adapterType, model } = config
  if (adapterType !== 'openai_inprocess') return
  const hasOpenAiKey = providerManager.listProviders().some(({ type }) => type === 'openai-key')
  const hasKey = providerManager.hasModel(model) || (isOpenAiModel(model) && hasOpenAiKey)
  const plans = PLANS.filter(({ cli }) => signIns.mayRun(cli))
  const plan = plans.find(({ has }) => has(model))
  if (plan && !(hasKey && isOpenAiModel(model))) config.adapterType = plan.adapterType
  else if (!plan && !hasKey && !isModelNamed && plans[0]) {
    Object.assign(config, { adapterType: plans[0].adapterType, model: plans[0].usualModel })
  }
}

/** For an agent that was given another model, and nothing was said of how to run it. It keeps its own way where that has the model. */
export function followModel(config: AgentConfig, services: Omit<Dependencies, 'log'>): void {
  if (PLANS.some(({ adapterType, has }) => adapterType === config.adapterType && has(config.model))) return
  config.adapterType = 'openai_inprocess'
  preferPlan(config, true, services)
}

/** Claude Code also knows short names. */
function isOfClaude(model: string): boolean {
  return isClaudeModel(model) || CLAUDE_LOCAL_MODELS.includes(model)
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
