/** Which agents have just ended their work, for a while each. */
import { create } from 'zustand'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'

const TOAST_DURATION = 8_000
/** Those that came together leave one after the other. */
const BETWEEN_TWO_MS = 500

export type AgentOutcome = { id: string; agentName: string; hasFailed: boolean; output: string; timestamp: number }

type AgentOutcomes = {
  /** Oldest first. */
  outcomes: AgentOutcome[]
  dismiss(id: string): void
}

type Dependencies = { bridge: Pick<AgentsBridge, 'onAgentStatusUpdate'>; now: () => number }

export function createAgentOutcomes({ bridge, now }: Dependencies) {
  const statuses = new Map<string, AgentStatusRow['status']>()
  let leaving: ReturnType<typeof setTimeout>

  return create<AgentOutcomes>((set, get) => {
    function show(outcomes: AgentOutcome[]) {
      set({ outcomes })
      clearTimeout(leaving)
      const [oldest] = outcomes
      if (!oldest) return
      const remaining = oldest.timestamp + TOAST_DURATION - now()
      leaving = setTimeout(() => get().dismiss(oldest.id), Math.max(BETWEEN_TWO_MS, remaining))
    }

    bridge.onAgentStatusUpdate((agents) => {
      const ended = agents.filter(({ id, status }) => {
        const wasRunning = statuses.get(id) === 'running'
        statuses.set(id, status)
        return wasRunning && (status === 'idle' || status === 'failed')
      })
      if (ended.length) show([...get().outcomes, ...ended.map((agent) => toOutcome(agent, now()))])
    })
    return {
      outcomes: [],
      dismiss: (id) => show(get().outcomes.filter((outcome) => outcome.id !== id)),
    }
  })
}

function toOutcome({ name, status, lastOutput = '' }: AgentStatusRow, timestamp: number): AgentOutcome {
  const id = crypto.randomUUID()
  return { id, agentName: name, hasFailed: status === 'failed', output: lastOutput, timestamp }
}
