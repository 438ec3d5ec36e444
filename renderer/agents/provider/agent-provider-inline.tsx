/*
 * Shows a small logo for whatever runs an agent. The label serves as tooltip and accessible name,
 * while the glyph is hidden from screen readers so that it is not read twice.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { LEGACY_TARVIO_Y4_MODEL } from '../../../window-bridge/models/model-ids.ts'
import { ClaudeLogoMark, GeminiLogoMark, ModelLogo, OpenAILogoMark } from '../../logos/index.ts'
import { DEFAULT_AGENT_MODEL, getAgentProviderLabel } from './agent-provider.ts'
import { TarvioProviderBadge } from './tarvio-provider-badge.tsx'
import './agent-provider-inline.css'

const ADAPTER_MARKS = new Map([
  ['claude_local', ClaudeLogoMark],
  ['codex_local', OpenAILogoMark],
  ['gemini_local', GeminiLogoMark],
])
const SIZE = 11

/** Stands after the name of an agent. */
export function AgentProviderInline({ agent }: { agent: AgentStatusRow }) {
  const label = getAgentProviderLabel(agent)
  return (
    <span className="agent-provider" role="img" aria-label={`${label} model`} title={label}>
      <span aria-hidden="true">
        <Glyph {...agent} />
      </span>
    </span>
  )
}

/**
 * The adapter outweighs the model: a 'codex_local' agent gets the OpenAI mark whatever model it
 * names. Other adapters are judged by the model.
 */
function Glyph({ adapterType, model }: AgentStatusRow) {
  const AdapterMark = ADAPTER_MARKS.get(adapterType)
  if (AdapterMark) return <AdapterMark size={SIZE} />
  // `||` lets an empty model fall back to the default too, as the label does.
  const id = model || DEFAULT_AGENT_MODEL
  // Trimmed and lowercased for this comparison only; ModelLogo gets the id as it is stored.
  if (id.trim().toLowerCase() === LEGACY_TARVIO_Y4_MODEL) return <TarvioProviderBadge size={SIZE} />
  return <ModelLogo modelId={id} size={SIZE} />
}
