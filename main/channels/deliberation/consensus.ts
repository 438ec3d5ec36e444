/*
 * Pure helpers over a deliberation's consensus state: one tells whether it is settled, the others
 * return a changed copy and leave the given state untouched.
 */
import type { ConsensusState, ParticipantPosition } from '../../../window-bridge/channels.ts'

/** Somebody supports it, and of those who are still there, nobody blocks it or is undecided. */
export function hasDeliberationConsensus(
  { participants, positions }: ConsensusState,
  present: readonly string[],
): boolean {
  // An agent without a recorded position counts as open, so it holds up consensus while it is
  // present.
  const stanceOf = (agentId: string) => positions[agentId]?.position ?? 'open'
  // Support also counts from a participant who has left. With nobody present, the second check
  // passes by itself.
  return (
    participants.some((agentId) => stanceOf(agentId) === 'support') &&
    present.every((agentId) => !['block', 'open'].includes(stanceOf(agentId)))
  )
}

export function withPosition(state: ConsensusState, agentId: string, position: ParticipantPosition): ConsensusState {
  return { ...state, positions: { ...state.positions, [agentId]: position }, turnCount: state.turnCount + 1 }
}

export function withoutPause({ pausedReason: _, ...state }: ConsensusState): ConsensusState {
  return state
}
