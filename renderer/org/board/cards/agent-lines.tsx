/*
 * Draws the inside of a card for both seats and workers: avatar, name with an optional role badge,
 * model with its glyph, and a dot for the state. It returns a fragment, so the card around it
 * provides the box and the layout.
 */
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import { isRunning } from '../../../agents/agent-health.ts'
import { StatusDot } from '../../../kit/index.ts'
import { AgentAvatar } from '../../agent-avatar.tsx'
import { RoleBadge } from '../../role-badge.tsx'
import { ModelGlyph } from './model-glyph.tsx'

/**
 * The card chooses the sizes: a worker passes 13, 9 and 4, a seat 20 to 24, 14 or 15, and 5.
 */
type AgentLinesProps = { agent: AgentStatusRow; avatar: number; glyph: number; dot: 4 | 5; showsRole?: boolean }

/** Who the card belongs to, on what the agent runs, and whether it is at work. */
export function AgentLines({ agent, avatar, glyph, dot, showsRole = false }: AgentLinesProps) {
  const { id, name, model } = agent
  // Running wins over the stored status. States other than running and failed get no dot.
  const state = isRunning(agent) ? 'running' : agent.status
  return (
    <>
      <AgentAvatar agentId={id} agentName={name} size={avatar} />
      <span className="board-agent">
        <span className="board-agent-name">
          {name} {showsRole && <RoleBadge agentId={id} />}
        </span>
        <span className="board-agent-model">
          <ModelGlyph model={model} size={glyph} />
          <span>{model}</span>
        </span>
      </span>
      {(state === 'running' || state === 'failed') && (
        <span role="img" aria-label={state}>
          <StatusDot state={state === 'running' ? 'complete' : 'error'} size={dot} />
        </span>
      )}
    </>
  )
}
