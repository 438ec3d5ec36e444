/** Agents that wait for the user's word before they use a tool. They are answered one by one, in the order they came. */
import { create } from 'zustand'
import type { ApprovalRequest } from '../../../window-bridge/agents.ts'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import { cutText } from '../../cut-text.ts'
import { withMarksShown, withoutGaps } from '../asked-text.ts'

/** The main process then counts the request as denied, however long it stood behind others here. */
const TIMEOUT_SECONDS = 300

export type WaitingApproval = ApprovalRequest & { expiresAt: number }

type Approvals = {
  waiting: WaitingApproval[]
  /** Does nothing for one that was answered, or whose time is over. */
  respond(approvalId: string, approved: boolean): void
}

type Dependencies = {
  bridge: Pick<AgentsBridge, 'onApprovalRequest' | 'respondToApproval' | 'onAgentStatusUpdate'>
  /** In milliseconds since any moment. */
  now: () => number
}

export function createApprovals({ bridge, now }: Dependencies) {
  const useApprovals = create<Approvals>(() => ({ waiting: [], respond }))

  function respond(approvalId: string, approved: boolean) {
    const approval = useApprovals.getState().waiting.find((waiting) => waiting.approvalId === approvalId)
    if (!approval) return
    const { agentId, agentName, toolName, timestamp } = approval
    withoutWaiting(bridge.respondToApproval({ approvalId, approved, agentId, agentName, toolName, timestamp }))
    drop(approval)
  }
  function drop(gone: WaitingApproval) {
    useApprovals.setState(({ waiting }) => ({ waiting: waiting.filter((approval) => approval !== gone) }))
  }

  bridge.onApprovalRequest((request) => {
    if (useApprovals.getState().waiting.some(({ approvalId }) => approvalId === request.approvalId)) return
    const timeout = TIMEOUT_SECONDS * 1_000 - (request.waitedMs ?? 0)
    const approval = { ...request, expiresAt: now() + timeout }
    useApprovals.setState(({ waiting }) => ({ waiting: [...waiting, approval] }))
    setTimeout(() => drop(approval), timeout)
  })
  // An agent that was stopped or deleted does not wait any more, and no answer would reach it.
  bridge.onAgentStatusUpdate((agents) => {
    const { waiting } = useApprovals.getState()
    const isOver = ({ agentId }: WaitingApproval) =>
      !agents.some(({ id, status }) => id === agentId && status === 'pending_approval')
    if (waiting.some(isOver)) useApprovals.setState({ waiting: waiting.filter((approval) => !isOver(approval)) })
  })
  return useApprovals
}

/** How much of the time to answer is left, as a text and from 1 down to 0. */
export function countDown({ expiresAt }: Pick<WaitingApproval, 'expiresAt'>, now: number) {
  const seconds = Math.max(0, Math.ceil((expiresAt - now) / 1_000))
  const text = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return { text, share: seconds / TIMEOUT_SECONDS }
}

const SHORT_LENGTH = 200

/** The short form ends in "..." where there is more, which the user can look at before answering. */
export function describeParameters(parameters: Record<string, unknown>) {
  return Object.entries(parameters).map(([name, value]) => {
    const whole = withMarksShown(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))
    const text = withoutGaps(whole)
    return { name, whole, short: text.length > SHORT_LENGTH ? `${cutText(text, SHORT_LENGTH)}...` : text }
  })
}
