/** Risky tool calls of an agent wait here until the user has decided. */
import type { WindowHost } from '../../../../desktop/desktop-shell.ts'
import type { ApprovalRequest } from '../../../../window-bridge/agents.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig, AgentStatus } from '../../agent-config.ts'

const APPROVAL_TIMEOUT_MS = 5 * 60_000
const SHOWN_OF_DESCRIPTION = 120

export type ApprovalSubject = Pick<ApprovalRequest, 'toolName' | 'toolDescription' | 'parameters'>

/** One for all agents: each hears of every decision, so an id must never stand for two requests. */
export class ApprovalIds {
  readonly #now: () => number
  #last = 0

  constructor(now: () => number) {
    this.#now = now
  }

  next(): string {
    this.#last = Math.max(this.#now(), this.#last + 1)
    return `approval-${this.#last}`
  }
}

type Dependencies = {
  config: AgentConfig
  approvalIds: ApprovalIds
  setStatus: (status: AgentStatus, detail?: string) => void
  getLastOutput: () => string
  windows: Pick<WindowHost, 'all'>
  notify: (notification: { title: string; body: string; click(): void }) => void
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class Approvals {
  readonly #dependencies: Dependencies
  readonly #pending = new Map<string, (approved: boolean) => void>()
  /** Running, unless the agent only looks back on a run that has ended. */
  #statusBefore: AgentStatus = 'running'

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** False when the user denies, does not answer in time, or the run ends first. */
  async requestApproval(subject: ApprovalSubject, signal: AbortSignal): Promise<boolean> {
    if (signal.aborted) return false
    const { approvalIds, setStatus, getLastOutput, config } = this.#dependencies
    const approvalId = approvalIds.next()
    const decision = Promise.withResolvers<boolean>()
    if (this.#pending.size === 0) this.#statusBefore = config.status
    this.#pending.set(approvalId, decision.resolve)
    const deny = () => decision.resolve(false)
    const timer = setTimeout(deny, APPROVAL_TIMEOUT_MS)
    signal.addEventListener('abort', deny, { once: true })
    setStatus('pending_approval', `Awaiting approval: ${cutText(subject.toolDescription, SHOWN_OF_DESCRIPTION)}`)
    this.#ask(approvalId, subject)

    const isApproved = await decision.promise
    clearTimeout(timer)
    signal.removeEventListener('abort', deny)
    this.#pending.delete(approvalId)
    // Who was stopped meanwhile stays so.
    if (this.#pending.size === 0 && config.status === 'pending_approval') setStatus(this.#statusBefore, getLastOutput())
    return isApproved && !signal.aborted
  }

  /** Ids of other agents, and of requests that have ended, are passed over. */
  resolveApproval(approvalId: string, approved: boolean): void {
    this.#pending.get(approvalId)?.(approved)
  }

  #ask(approvalId: string, { toolName, toolDescription, parameters }: ApprovalSubject) {
    const { config, windows, notify, broadcastToWindows, now, log } = this.#dependencies
    broadcastToWindows('tarvio:agent-approval-request', {
      approvalId,
      agentId: config.id,
      agentName: config.name,
      agentColor: config.color,
      toolName,
      toolDescription,
      parameters,
      timestamp: now(),
    })
    if (windows.all().some(({ focused }) => focused)) return
    try {
      notify({ title: `${config.name} needs approval`, body: toolDescription, click: () => windows.all()[0]?.show() })
    } catch (error) {
      log(`"${config.name}" could not notify the user of an approval: ${errorMessage(error)}`)
    }
  }
}
