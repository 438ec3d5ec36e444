/** Risky tool calls of an agent wait here until the user has decided. */
import type { AppWindow, WindowHost } from '../../../../desktop/desktop-shell.ts'
import type { ApprovalRequest } from '../../../../window-bridge/agents.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage, type Result } from '../../../../window-bridge/result.ts'
import { pushToWindow } from '../../../app/page-pushes.ts'
import { cutText } from '../../../cut-text.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import type { AgentConfig, AgentStatus } from '../../agent-config.ts'

const APPROVAL_TIMEOUT_MS = 5 * 60_000
const SHOWN_OF_DESCRIPTION = 120

/** How a sentence goes on that begins with what the agent wanted to do. */
type Refusal = string
const DENIED: Refusal = 'denied by user'
const UNANSWERED: Refusal =
  'not approved: the user has not answered within 5 minutes, which they can only do in Tarvio on their computer'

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
  /** From where the run was asked for, if that was outside the app. */
  getExternalContext: () => ExternalContext | null
  tellOutside: (context: ExternalContext, text: string) => Promise<Result>
  windows: Pick<WindowHost, 'all'>
  notify: (notification: { title: string; body: string; click(): void }) => void
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class Approvals {
  readonly #dependencies: Dependencies
  readonly #pending = new Map<string, { request: ApprovalRequest; decide: (approved: boolean) => void }>()
  /** Running, unless the agent only looks back on a run that has ended. */
  #statusBefore: AgentStatus = 'running'

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** null when the user approves. A run that ends first gets no approval either. */
  async requestApproval(subject: ApprovalSubject, signal: AbortSignal): Promise<Refusal | null> {
    if (signal.aborted) return UNANSWERED
    const { approvalIds, setStatus, getLastOutput, config } = this.#dependencies
    const approvalId = approvalIds.next()
    const decision = Promise.withResolvers<Refusal | null>()
    if (this.#pending.size === 0) this.#statusBefore = config.status
    const request = this.#describe(approvalId, subject)
    this.#pending.set(approvalId, { request, decide: (approved) => decision.resolve(approved ? null : DENIED) })
    const giveUp = () => decision.resolve(UNANSWERED)
    const timer = setTimeout(giveUp, APPROVAL_TIMEOUT_MS)
    signal.addEventListener('abort', giveUp, { once: true })
    setStatus('pending_approval', `Awaiting approval: ${cutText(subject.toolDescription, SHOWN_OF_DESCRIPTION)}`)
    this.#ask(request)

    const refusal = await decision.promise
    clearTimeout(timer)
    signal.removeEventListener('abort', giveUp)
    this.#pending.delete(approvalId)
    // Who was stopped meanwhile stays so.
    if (this.#pending.size === 0 && config.status === 'pending_approval') setStatus(this.#statusBefore, getLastOutput())
    return signal.aborted ? UNANSWERED : refusal
  }

  /** Ids of other agents, and of requests that have ended, are passed over. */
  resolveApproval(approvalId: string, approved: boolean): void {
    this.#pending.get(approvalId)?.decide(approved)
  }

  /** For a page that was opened, or loaded anew, after the agent had asked. */
  tellWindow(window: AppWindow): void {
    for (const { request } of this.#pending.values()) {
      const waitedMs = this.#dependencies.now() - request.timestamp
      pushToWindow(window, 'tarvio:agent-approval-request', { ...request, waitedMs })
    }
  }

  #describe(approvalId: string, { toolName, toolDescription, parameters }: ApprovalSubject): ApprovalRequest {
    const { config, now } = this.#dependencies
    const { id: agentId, name: agentName, color: agentColor } = config
    return { approvalId, agentId, agentName, agentColor, toolName, toolDescription, parameters, timestamp: now() }
  }

  #ask(request: ApprovalRequest) {
    const { config, windows, notify, broadcastToWindows, log } = this.#dependencies
    const { toolDescription } = request
    broadcastToWindows('tarvio:agent-approval-request', request)
    void this.#askOutside(toolDescription)
    if (windows.all().some(({ focused }) => focused)) return
    try {
      notify({ title: `${config.name} needs approval`, body: toolDescription, click: () => windows.all()[0]?.show() })
    } catch (error) {
      log(`"${config.name}" could not notify the user of an approval: ${errorMessage(error)}`)
    }
  }

  /** Whoever has sent the agent to work from a phone may be near the computer, too. */
  async #askOutside(wanted: string) {
    const { config, getExternalContext, tellOutside, log } = this.#dependencies
    const context = getExternalContext()
    if (!context || context.connector === 'desktop') return
    const text = `${config.name} needs your approval: ${wanted}. You can give it in Tarvio on your computer, within 5 minutes.`
    const told = await tellOutside(context, text)
    if (!told.ok) log(`"${config.name}" could not tell of an approval outside: ${told.error}`)
  }
}
