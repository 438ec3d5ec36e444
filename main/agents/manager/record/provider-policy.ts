/** What an agent runs on: the nearest way and model that work. The log says what was changed. */
import { isClaudeModel, isGeminiModel, isOpenAiModel } from '../../../../window-bridge/models/model-ids.ts'
import type { ProviderType } from '../../../../window-bridge/providers.ts'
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

/** Plans with companies, on which their coding CLIs run. */
const PLANS = [
  { cli: 'claude', adapterType: 'claude_local', usualModel: DEFAULT_CLAUDE_LOCAL_MODEL, has: isOfClaude },
  { cli: 'codex', adapterType: 'codex_local', usualModel: DEFAULT_CODEX_LOCAL_MODEL, has: isOpenAiModel },
  { cli: 'gemini', adapterType: 'gemini_local', usualModel: DEFAULT_GEMINI_LOCAL_MODEL, has: isGeminiModel },
] as const

/** For an agent as it is stored. */
export function applyAgentProviderPolicy(config: AgentConfig, services: Omit<Dependencies, 'signIns'>): void {
  // `chooseWay` has seen that no coding CLI can run it.
  if (config.adapterType === 'openai_inprocess' && needsNoCli(config.model, services)) return
  route(config, services)
}

/**
 * For a model that was just chosen. Where its coding CLI is missing, or nobody is signed in to it, the agent runs with the
 * user's key for the model or on another plan of theirs. That may change the model only where nobody has named it.
 */
export function chooseWay(config: AgentConfig, isModelNamed: boolean, services: Dependencies): void {
  const { providerManager, signIns } = services
  const { model } = config
  // A coding CLI would go on with a model of its own.
  const isOwnAlone = providerManager.isCustomApiModel(model) && !PLANS.some(({ has }) => has(model))
  if (isOwnAlone) config.adapterType = 'openai_inprocess'
  route(config, services)
  const plans = PLANS.filter(({ cli }) => signIns.mayRun(cli))
  if (plans.some(({ adapterType, has }) => adapterType === config.adapterType && has(config.model))) return
  const hasOpenAiKey = hasKey('openai-key', services)
  if (needsNoCli(model, services) || (isOpenAiModel(model) && hasOpenAiKey)) {
    Object.assign(config, { adapterType: 'openai_inprocess', model })
  } else if (!providerManager.hasModel(model) || lacksCli(config, services)) {
    const plan = plans.find(({ has }) => has(model))
    if (plan) Object.assign(config, { adapterType: plan.adapterType, model })
    else if (plans[0] && !isModelNamed) {
      Object.assign(config, { adapterType: plans[0].adapterType, model: plans[0].usualModel })
    } else if (hasOpenAiKey && !isModelNamed) {
      Object.assign(config, { adapterType: 'openai_inprocess', model: DEFAULT_CODEX_LOCAL_MODEL })
    }
    route(config, services)
  }
}

type Accounts = Pick<Dependencies, 'providerManager' | 'signIns'>

/** Whether the agent's model can be asked, as far as the app knows. */
export function canWork({ adapterType, model }: AgentConfig, { providerManager, signIns }: Accounts): boolean {
  const plan = PLANS.find((each) => each.adapterType === adapterType)
  if (plan) return signIns.mayRun(plan.cli)
  return providerManager.listProviders().some(({ models, authFailed }) => !authFailed && models.includes(model))
}

/** Its coding CLI is missing on this computer, or nobody is signed in to it. */
export function lacksCli({ adapterType }: AgentConfig, { signIns }: Pick<Accounts, 'signIns'>): boolean {
  const plan = PLANS.find((each) => each.adapterType === adapterType)
  return plan !== undefined && !signIns.mayRun(plan.cli)
}

/** Whether the user has any model, also where its key is refused. */
export function hasAnyModel({ providerManager, signIns }: Accounts): boolean {
  return (
    PLANS.some(({ cli }) => signIns.mayRun(cli)) ||
    providerManager.listProviders().some(({ models }) => models.length > 0)
  )
}

/** Claude Code also knows short names. */
export function isOfClaude(model: string): boolean {
  return isClaudeModel(model) || CLAUDE_LOCAL_MODELS.includes(model)
}

/** The user has a key with which the app itself can ask a model that otherwise runs in a coding CLI. */
function needsNoCli(model: string, services: Pick<Dependencies, 'providerManager'>): boolean {
  return services.providerManager.isCustomApiModel(model) || (isGeminiModel(model) && hasKey('google-key', services))
}

function hasKey(wanted: ProviderType, { providerManager }: Pick<Dependencies, 'providerManager'>): boolean {
  return providerManager.listProviders().some(({ type }) => type === wanted)
}

function route(config: AgentConfig, { providerManager, log }: Omit<Dependencies, 'signIns'>): void {
  // Until the user's providers are known, a model of theirs may only seem to be missing.
  const areKnown = providerManager.listProviders().length > 0
  const hasModel = (model: string) => !areKnown || providerManager.hasModel(model)
  const { adapterType, model, notes } = normalizeAgentModelRouting(config, { hasModel })
  Object.assign(config, { adapterType, model })
  for (const note of notes) log(`[agent-policy] ${config.name}: ${note}`)
}
