import type { ConsensusState, ParticipantPosition } from '../../../window-bridge/channels.ts'

/** Somebody supports it, and nobody blocks it or is still undecided. */
export function hasDeliberationConsensus({ participants, positions }: ConsensusState): boolean {
  const stances = participants.map((agentId) => positions[agentId]?.position ?? 'open')
  return stances.includes('support') && !stances.includes('block') && !stances.includes('open')
}

export function withPosition(state: ConsensusState, agentId: string, position: ParticipantPosition): ConsensusState {
  return { ...state, positions: { ...state.positions, [agentId]: position }, turnCount: state.turnCount + 1 }
}

export function withoutPause({ pausedReason: _, ...state }: ConsensusState): ConsensusState {
  return state
}
