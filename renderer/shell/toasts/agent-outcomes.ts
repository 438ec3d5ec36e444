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
  /** When the last run of each has ended. Its status alone does not tell how: a failed agent rests like any other. */
  const endings = new Map<string, number | undefined>()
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
      const ended = agents.filter(({ id, lastRunFinishedAt, lastRunStatus }) => {
        const isNews = endings.has(id) && endings.get(id) !== lastRunFinishedAt
        endings.set(id, lastRunFinishedAt)
        return isNews && (lastRunStatus === 'completed' || lastRunStatus === 'failed')
      })
      if (ended.length) show([...get().outcomes, ...ended.map((agent) => toOutcome(agent, now()))])
    })
    return {
      outcomes: [],
      dismiss: (id) => show(get().outcomes.filter((outcome) => outcome.id !== id)),
    }
  })
}

function toOutcome({ name, lastRunStatus, lastOutput = '' }: AgentStatusRow, timestamp: number): AgentOutcome {
  const id = crypto.randomUUID()
  return { id, agentName: name, hasFailed: lastRunStatus === 'failed', output: lastOutput, timestamp }
}
