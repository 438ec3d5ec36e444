/** Runs one agent whose model is called by the app itself. Lives as long as the agent is loaded. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { AppWindow, WindowHost } from '../../../../desktop/desktop-shell.ts'
import { errorMessage, type Result } from '../../../../window-bridge/result.ts'
import type { AgentEventBus, ChannelObserver, MembershipChange, ObservingAgent } from '../../../channels/index.ts'
import type { AutomationTraces } from '../../../computer-use/traces/automation-traces.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { createRecordId } from '../record-id.ts'
import { AgentTasks } from '../tasks/agent-tasks.ts'
import { AgentEventListener } from './agent-event-listener.ts'
import type { AgentParts, RunServices } from './agent-parts.ts'
import { AgentRun, type RunEnd } from './agent-run.ts'
import { AgentRunner } from './agent-runner.ts'
import { AgentStanding } from './agent-standing.ts'
import { openAgentStores } from './agent-stores.ts'
import { type ApprovalIds, type ApprovalSubject, Approvals } from './approvals.ts'
import { type BrowserSessionInfo, OwnBrowser } from './own-browser.ts'
import type { AgentRunResult, RuntimeRunOptions } from './run-options.ts'
import { RunReports } from './run-reports.ts'
import type { AgentRuntimeHooks } from './runtime-hooks.ts'

export type RuntimeAgent = {
  /** The manager's own record, not a copy: both sides change it, and both write it to `config.json`. */
  config: AgentConfig
  agentDir: string
  hooks: AgentRuntimeHooks
}

export type AgentRuntimeServices = RunServices & {
  /** Of the account that is mounted when the agent is loaded. */
  getAgentEventBus: () => AgentEventBus
  createChannelObserver: (agent: ObservingAgent) => ChannelObserver
  automationTraces: Pick<AutomationTraces, 'save'>
  approvalIds: ApprovalIds
  tellOutside: (context: ExternalContext, text: string) => Promise<Result>
  windows: Pick<WindowHost, 'all'>
  notify: (notification: { title: string; body: string; click(): void }) => void
}

export type CreateAgentRuntime = (agent: RuntimeAgent) => AgentRuntime

/** Such as where the agent's folder can't be written. */
type FailedStart = { output: string; tokensUsed: 0; error: string }

const USER_MESSAGE: RuntimeRunOptions = { source: 'agent_message', requestedBy: 'user' }

export class AgentRuntime {
  readonly #agent: RuntimeAgent
  readonly #services: AgentRuntimeServices
  /** What the agent does with tasks that it has handed out or was given. */
  readonly tasks: AgentTasks
  readonly #standing: AgentStanding
  readonly #approvals: Approvals
  readonly #browser: OwnBrowser
  readonly #eventBus: AgentEventBus
  readonly #eventListener: AgentEventListener
  readonly #closing = new AbortController()
  /** Until the next Stop. */
  #stopping = new AbortController()
  /** The one in progress first, then those that wait for its end. */
  readonly #runs = new Set<AgentRun>()
  #allBefore: Promise<unknown> = Promise.resolve()
  #work: { runner: AgentRunner; reports: RunReports } | undefined

  constructor(agent: RuntimeAgent, services: AgentRuntimeServices) {
    const { config, agentDir, hooks } = agent
    const { now, log } = services
    this.#agent = agent
    this.#services = services
    this.tasks = new AgentTasks({
      agent: config,
      agentDir,
      getAgentDir: hooks.getAgentDir,
      getAgentName: (agentId) => hooks.listAllAgents().find(({ id }) => id === agentId)?.name,
      isAtRest: hooks.isAtRest,
      wakeAgent: (agentId, reason) => hooks.wakeAgent(agentId, reason),
      now,
    })
    this.#standing = new AgentStanding({ agent, now, log })
    this.#approvals = new Approvals({
      ...services,
      config,
      setStatus: (status, detail) => this.#standing.setStatus(status, detail),
      getLastOutput: () => this.getLastOutput(),
      getExternalContext: () => this.getCurrentRunExternalContext(),
    })
    this.#browser = new OwnBrowser({ ...services, agent })
    this.#eventBus = services.getAgentEventBus()
    this.#eventListener = new AgentEventListener({ ...services, agent, eventBus: this.#eventBus })
  }

  // ---- runs

  /** Begins when the run before has ended. Never rejects: what goes wrong is told by the result. */
  async run(task: string, options: RuntimeRunOptions = {}): Promise<AgentRunResult> {
    const { adapterType } = this.#agent.config
    if (this.isLocalCliAdapter()) {
      const output = `${adapterType} agents must be executed through the durable AgentManager queue.`
      return { output, tokensUsed: 0 }
    }
    const run = this.#createRun(task, options, createRecordId('run', this.#services.now()))
    return this.#inTurn<AgentRunResult>(run, (runner) => runner.run(run), {
      output: '',
      tokensUsed: 0,
      wasStopped: true,
    })
  }

  /**
   * One more turn about the last run, of which nobody is told that the agent runs. A stopped agent answers what it said last.
   * Never rejects.
   */
  async sendMessage(text: string): Promise<{ output: string; error?: string }> {
    const { config } = this.#agent
    if (this.isLocalCliAdapter()) {
      this.#log(`cannot accept direct runtime messages via ${config.adapterType}`)
      return { output: `${config.adapterType} agents accept work through the AgentManager queue.` }
    }
    if (config.status === 'stopped') return { output: this.getLastOutput() }
    if (config.status === 'failed') {
      this.#log('auto-restarting from failed')
      config.status = 'idle'
    }
    const run = this.#createRun(text, USER_MESSAGE, null)
    return this.#inTurn(run, (runner) => runner.sendMessage(run), { output: this.getLastOutput() })
  }

  /** For the user's Stop: ends what runs and what waits. The agent hears nothing until it is started again. */
  stop(): void {
    this.#standing.setStatus('stopped')
    this.#stopping.abort()
    this.#stopping = new AbortController()
    this.#endRuns({ isFailure: false })
    void this.#browser.close()
  }

  /** For a time limit: the run in progress fails with this error, unless its answer was complete. */
  endRun(error: string): void {
    const [run] = this.#runs
    run?.endNow({ isFailure: true, error })
  }

  /** For good: the agent is deleted, its account left, or the app quits. Writes nothing any more; resolves when all has ended. */
  async close(): Promise<void> {
    this.#closing.abort(new Error('The agent was closed'))
    this.#standing.close()
    this.#work?.reports.close()
    this.#eventListener.close()
    this.#endRuns({ isFailure: false })
    await Promise.all([this.#allBefore, this.#browser.close()])
  }

  // ---- what others ask

  isLocalCliAdapter(): boolean {
    return (this.#agent.config.adapterType ?? 'openai_inprocess') !== 'openai_inprocess'
  }

  /** The answer or failure of the last run. */
  getLastOutput(): string {
    return this.#standing.lastOutput
  }

  /** Of the run in progress. */
  getCurrentRunExternalContext(): ExternalContext | null {
    const [run] = this.#runs
    return run?.externalContext ? { ...run.externalContext } : null
  }

  /** null while the agent has no browser of its own open. */
  getBrowserSessionInfo(): BrowserSessionInfo | null {
    return this.#browser.getBrowserSessionInfo()
  }

  /** For what the agent does from a program of its own. Answers why it may not, or null. */
  requestApproval(subject: ApprovalSubject): Promise<string | null> {
    return this.#approvals.requestApproval(subject, AbortSignal.any([this.#closing.signal, this.#stopping.signal]))
  }

  /** Ids of other agents' approvals are passed over. */
  resolveApproval(approvalId: string, approved: boolean): void {
    this.#approvals.resolveApproval(approvalId, approved)
  }

  /** Of what waits for the user's word. */
  tellWindow(window: AppWindow): void {
    this.#approvals.tellWindow(window)
  }

  onChannelMembershipChanged(channelId: string, change: MembershipChange): void {
    this.#eventListener.onChannelMembershipChanged(channelId, change)
  }

  // ---- how runs follow each other

  #createRun(task: string, options: RuntimeRunOptions, id: string | null): AgentRun {
    const run = new AgentRun({ id, task, options, startedAt: this.#services.now() })
    this.#runs.add(run)
    return run
  }

  /** The model's conversation takes one run at a time. One that was ended while it waited does not begin. */
  async #inTurn<Result>(
    run: AgentRun,
    work: (runner: AgentRunner) => Promise<Result>,
    unbegun: Result,
  ): Promise<Result | FailedStart> {
    const before = this.#allBefore
    const turn = Promise.withResolvers<void>()
    this.#allBefore = turn.promise
    await before
    try {
      return run.end || this.#closing.signal.aborted ? unbegun : await work(this.#getRunner())
    } catch (error) {
      const message = errorMessage(error)
      this.#log(`could not run: ${message}`)
      return { output: `Error: ${message}`, tokensUsed: 0, error: message }
    } finally {
      this.#runs.delete(run)
      turn.resolve()
    }
  }

  #getRunner(): AgentRunner {
    this.#work ??= this.#createRunner()
    return this.#work.runner
  }

  #createRunner() {
    const services = this.#services
    const { agentDir } = this.#agent
    for (const folder of ['workspace', 'memory']) mkdirSync(join(agentDir, folder), { recursive: true })
    const stores = openAgentStores({ ...services, agentDir })
    const reports = new RunReports({ ...services, ...stores, config: this.#agent.config })
    const parts: AgentParts = {
      agent: this.#agent,
      services,
      stores,
      tasks: this.tasks,
      standing: this.#standing,
      approvals: this.#approvals,
      browser: this.#browser,
      reports,
      eventBus: this.#eventBus,
      closing: this.#closing.signal,
    }
    return { runner: new AgentRunner(parts), reports }
  }

  #endRuns(end: RunEnd) {
    for (const run of this.#runs) run.endNow(end)
  }

  #log(message: string) {
    this.#services.log(`"${this.#agent.config.name}" ${message}`)
  }
}
