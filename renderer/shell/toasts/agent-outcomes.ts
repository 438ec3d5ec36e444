/** Which agents have just ended their work, for a while each. */
import { create } from 'zustand'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'
import { stripMd } from '../../deliveries/plain-text.ts'

const TOAST_DURATION = 8_000
/** More would cover the window. */
const MAX_OUTCOMES = 4
/** Agents among themselves, and where the user reads the answer anyway. Only their failures are news. */
const QUIET_SOURCES = [
  'agent_message',
  'peer_message',
  'channel_mention',
  'channel_deliberation',
  'review_request',
  'task_checkin',
]
/** Those that came together leave one after the other. */
const BETWEEN_TWO_MS = 500

export type AgentOutcome = {
  id: string
  agentId: string
  agentName: string
  hasFailed: boolean
  output: string
  timestamp: number
}

type AgentOutcomes = {
  /** Oldest first, and only the last of each agent. */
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
      const ended = agents.filter(({ id, status, lastRunFinishedAt, lastRunStatus, lastRunSource = '' }) => {
        const hasEnded = endings.has(id) && endings.get(id) !== lastRunFinishedAt
        endings.set(id, lastRunFinishedAt)
        const hasSpentBudget = lastRunStatus === 'blocked' && status === 'paused'
        const isNews =
          lastRunStatus === 'completed'
            ? !QUIET_SOURCES.includes(lastRunSource)
            : lastRunStatus === 'failed' || hasSpentBudget
        return hasEnded && isNews
      })
      if (ended.length === 0) return
      const others = get().outcomes.filter(({ agentId }) => !ended.some(({ id }) => id === agentId))
      show([...others, ...ended.map((agent) => toOutcome(agent, now()))].slice(-MAX_OUTCOMES))
    })
    return {
      outcomes: [],
      dismiss: (id) => show(get().outcomes.filter((outcome) => outcome.id !== id)),
    }
  })
}

function toOutcome(agent: AgentStatusRow, timestamp: number): AgentOutcome {
  const { id: agentId, name: agentName, lastRunStatus, blockedReason, lastOutput = '' } = agent
  const hasFailed = lastRunStatus !== 'completed'
  const output = stripMd(blockedReason ?? lastOutput) // one that was not let begin has said nothing new
  return { id: crypto.randomUUID(), agentId, agentName, hasFailed, output, timestamp }
}
