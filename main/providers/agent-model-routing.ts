/** Not every model runs every way: this finds the nearest way and model that work for an agent. */
import { isClaudeModel, isGeminiModel, isOpenAiModel, runsInOllama } from '../../window-bridge/models/model-ids.ts'
import {
  AGENT_ADAPTER_TYPES,
  type AgentAdapterType,
  CLAUDE_LOCAL_MODELS,
  CODEX_LOCAL_MODELS,
  DEFAULT_AGENT_MODEL,
  DEFAULT_CLAUDE_LOCAL_MODEL,
  DEFAULT_CODEX_LOCAL_MODEL,
  DEFAULT_GEMINI_LOCAL_MODEL,
  GEMINI_LOCAL_MODELS,
} from './agent-models.ts'
import type { ProviderManager } from './provider-manager.ts'

/** Retired. */
const LEGACY_INPROCESS_MODELS = ['gpt-5.2-nano', 'gpt-5.3-nano']

/** `notes` tell the user what was changed and why. */
export type AgentModelRouting = { adapterType: AgentAdapterType; model: string; notes: string[] }

export function normalizeAgentModelRouting(
  agent: { adapterType?: AgentAdapterType | undefined; model?: string | undefined },
  providerManager: Pick<ProviderManager, 'hasModel'>,
): AgentModelRouting {
  const notes: string[] = []
  let adapterType = AGENT_ADAPTER_TYPES.find((known) => known === agent.adapterType) ?? 'openai_inprocess'
  let model = agent.model?.trim() || DEFAULT_AGENT_MODEL
  const isForClaude = adapterType === 'claude_local' || isClaudeModel(model)

  if (LEGACY_INPROCESS_MODELS.includes(model)) {
    notes.push(`Migrated legacy model "${model}" → ${DEFAULT_AGENT_MODEL}.`)
    model = DEFAULT_AGENT_MODEL
    if (adapterType === 'openai_inprocess') adapterType = 'gemini_local'
  }

  if (runsInOllama(model)) {
    if (adapterType !== 'openai_inprocess') {
      notes.push(`"${model}" runs via the local Ollama bridge; switching adapter to openai_inprocess.`)
    }
    return { adapterType: 'openai_inprocess', model, notes }
  }

  if (isGeminiModel(model)) {
    if (adapterType === 'openai_inprocess') adapterType = 'gemini_local'
    if (!GEMINI_LOCAL_MODELS.includes(model)) {
      notes.push(`Gemini CLI does not support "${model}". Using ${DEFAULT_GEMINI_LOCAL_MODEL}.`)
      model = DEFAULT_GEMINI_LOCAL_MODEL
    }
    return { adapterType, model, notes }
  }

  if (adapterType === 'gemini_local') {
    notes.push(`Gemini local agents must use a Gemini model. Using ${DEFAULT_GEMINI_LOCAL_MODEL}.`)
    model = DEFAULT_GEMINI_LOCAL_MODEL
  }
  if (isForClaude) {
    adapterType = 'claude_local'
    if (!CLAUDE_LOCAL_MODELS.includes(model)) model = DEFAULT_CLAUDE_LOCAL_MODEL
  }
  if (adapterType === 'codex_local' && !CODEX_LOCAL_MODELS.includes(model)) {
    notes.push(`Codex CLI does not support "${model}". Using ${DEFAULT_CODEX_LOCAL_MODEL}.`)
    model = DEFAULT_CODEX_LOCAL_MODEL
  }
  if (adapterType === 'openai_inprocess' && !isOpenAiModel(model) && !providerManager.hasModel(model)) {
    notes.push(`"${model}" is not supported for in-process execution. Routing to Gemini CLI.`)
    adapterType = 'gemini_local'
    model = DEFAULT_GEMINI_LOCAL_MODEL
  }
  return { adapterType, model, notes }
}
