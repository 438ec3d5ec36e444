/** Whose model runs an agent, and what it is called. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { LEGACY_TARVIO_Y4_MODEL } from '../../../window-bridge/models/model-ids.ts'

/** Runs agents that name no model. */
export const DEFAULT_AGENT_MODEL = 'claude-sonnet-4-6'

const MODEL_MAP = new Map([
  [LEGACY_TARVIO_Y4_MODEL, 'Tarvio Y4 (legacy)'],
  [DEFAULT_AGENT_MODEL, 'Claude Sonnet 4.6'],
  ['claude-opus-4-7', 'Claude Opus 4.7'],
  ['claude-haiku-4-5', 'Claude Haiku 4.5'],
  ['gpt-5.5', 'GPT-5.5'],
  ['gpt-5.4', 'GPT-5.4'],
  ['gpt-5.4-mini', 'GPT-5.4 mini'],
  ['gpt-5.4-nano', 'GPT-5.4 nano'],
  ['gpt-5.2-nano', 'GPT-5.2 nano'],
  ['gpt-5.3-nano', 'GPT-5.3 nano'],
])

/** `tarvio` stands for all others: models of the cloud, of this computer and of the user's own endpoints. */
export type AgentProviderFamily = 'claude' | 'gemini' | 'openai' | 'tarvio'

type Runner = Partial<Pick<AgentStatusRow, 'model' | 'adapterType'>>

export function getAgentModelProvider({ model, adapterType }: Runner): AgentProviderFamily {
  const id = (model ?? '').toLowerCase()
  if (!id || adapterType === 'claude_local' || /claude|sonnet|opus/.test(id)) return 'claude'
  if (adapterType === 'gemini_local' || id.includes('gemini')) return 'gemini'
  if (adapterType === 'codex_local' || /codex|^gpt-|^o\d/.test(id)) return 'openai'
  return 'tarvio'
}

export function brandModel(modelId: string | undefined): string {
  return MODEL_MAP.get(modelId || DEFAULT_AGENT_MODEL) ?? modelId!
}

const FAMILY_LABELS = { claude: 'Claude', gemini: 'Gemini', openai: 'ChatGPT' }

export function getAgentProviderLabel(agent: Runner): string {
  const family = getAgentModelProvider(agent)
  return family === 'tarvio' ? brandModel(agent.model) : FAMILY_LABELS[family]
}
