/**
 * All agents of the signed-in account: who they are, what they do and who asks them to. Everything that concerns more than one
 * agent, or an agent from outside, comes through here; the work is done in the folders beside this file.
 */
import type { AppWindow } from '../../../desktop/desktop-shell.ts'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { deliveryMemoryKey, rememberDeliveryMessage } from '../../memory/agents/index.ts'
import { ARCHIVED_KEY } from '../../memory/memory-tags.ts'
import { MemoryDreamer } from '../../memory/sweeps/memory-dreamer.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { AgentRuntime } from '../runtime/run/agent-runtime.ts'
import type { AgentRunResult } from '../runtime/run/run-options.ts'
import type { AgentRuntimeHooks } from '../runtime/run/runtime-hooks.ts'
import { AgentTracer } from '../runtime/tracing/agent-tracer.ts'
import { RunTranscriptLog } from '../runtime/transcripts/run-transcript-log.ts'
import { AgentLifecycle } from './agent-lifecycle.ts'
import { AgentData } from './data/agent-data.ts'
import { LoadedAgent, LoadedAgents } from './loaded-agents.ts'
import type { ManagerServices } from './manager-parts.ts'
import { PeerMessages } from './messaging/peer-messages.ts'
import { SubAgents } from './messaging/sub-agents.ts'
import { TeamDirectory } from './messaging/team-directory.ts'
import { TeammateSearch } from './messaging/teammate-search.ts'
import { UserInbox } from './messaging/user-inbox.ts'
import { UserMessages } from './messaging/user-messages.ts'
import { AgentDreams } from './pipeline/agent-dreams.ts'
import { AgentWaits } from './pipeline/agent-waits.ts'
import { AgentWakes } from './pipeline/agent-wakes.ts'
import { executeParallel, type ParallelTask } from './pipeline/parallel-dispatch.ts'
import type { RunLedgerEntry } from './pipeline/run-ledger.ts'
import { RunPipeline } from './pipeline/run-pipeline.ts'
import { isLeftAlone } from './pipeline/run-rules.ts'
import { RunTasks } from './pipeline/run-tasks.ts'
import { UpstreamRuns } from './pipeline/upstream-runs.ts'
import { dispatchWakeOnCompletion } from './pipeline/wake-on-completion.ts'
import type { RunJobOptions } from './queue/run-job.ts'
import { DEFAULT_ORG_ID } from './record/agent-defaults.ts'
import { AgentRecords } from './record/agent-records.ts'
import type { CreateAgentInput } from './record/create-agent.ts'
import { nextGeneration } from './record/next-generation.ts'
import type { AgentToolPatch } from './record/update-agent.ts'
import { StatusRows } from './status-rows.ts'

type ChildRequest = Pick<CreateAgentInput, 'name' | 'role' | 'goal' | 'model' | 'schedule'>
type ColleagueRequest = ChildRequest &
  Pick<AgentToolPatch, 'wakeOnAgents' | 'workingDirectory'> & {
    /** The name of a division. */
    department?: string | undefined
  }

export class AgentManager {
  readonly #services: ManagerServices
  readonly agents = new LoadedAgents()
  /** Whoever wants to wait for another agent says so here. */
  readonly waits = new AgentWaits(this.agents)
  readonly upstreamRuns = new UpstreamRuns(this.agents)
  readonly dreams: AgentDreams
  readonly records: AgentRecords
  readonly team: TeamDirectory
  readonly peerMessages: PeerMessages
  readonly teammateSearch: TeammateSearch
  readonly subAgents: SubAgents
  readonly userInbox: UserInbox
  readonly userMessages: UserMessages
  readonly data: AgentData
  readonly #statusRows: StatusRows
  readonly #pipeline: RunPipeline
  readonly #lifecycle: AgentLifecycle
  #tracer: AgentTracer | undefined

  constructor(services: ManagerServices) {
    const { agents } = this
    const { accounts, agentDeliveries, log, now } = services
    this.#services = services
    const broadcastStatus = (agent: LoadedAgent) => this.broadcastStatus(agent)
    const openAgent = (config: AgentConfig, agentDir: string) =>
      new LoadedAgent(config, agentDir, { ownsRuns: () => this.#lifecycle.ownsRuns, now, log })

    this.#statusRows = new StatusRows({ ...services, agents })
    this.dreams = new AgentDreams({
      ...services,
      memoryDreamer: new MemoryDreamer({ agentsDir: () => accounts.getAccountTarvioPath('agents'), now, log }),
    })
    const runTasks = new RunTasks({
      findUsualModel: (agent) => this.records.findUsualModel(agent),
      ...services,
      getTracer: () => this.#getTracer(),
      dreams: this.dreams,
      ensureRuntime: (agent) => this.#ensureRuntime(agent),
      broadcastStatus,
    })
    this.#pipeline = new RunPipeline({
      ...services,
      agents,
      runAgentTask: (agent, ...run) =>
        runTasks.runAgentTask(agent, ...run).finally(() => this.waits.endAllOf(agent.config.id)),
      startTriggers: (agent) => {
        this.#lifecycle.startTriggers(agent)
        if (!agent.isQuiet) this.records.saveForAllDevices(agent)
      },
      ensureReviewRequestMadeDecision: async (agent, job, result) =>
        agentDeliveries.ensureReviewRequestMadeDecision(agent.config.id, job, result),
      notifyRunEnded: (event) =>
        dispatchWakeOnCompletion(event, { ...services, agents, executeAgent: this.executeAgent }),
      broadcastStatus,
    })
    this.data = new AgentData({
      services,
      agents,
      registerTriggers: (config) => this.#lifecycle.registerTriggers(config),
    })
    const parts = { services, agents, statusRows: this.#statusRows, openAgent }
    this.#lifecycle = new AgentLifecycle({
      ...parts,
      pipeline: this.#pipeline,
      records: () => this.records,
      userInbox: () => this.userInbox,
      userMessages: () => this.userMessages,
      ensureRuntime: (agent) => this.#ensureRuntime(agent),
    })
    this.records = new AgentRecords({
      ...parts,
      start: (agent) => {
        this.#ensureRuntime(agent)
        this.#lifecycle.startTriggers(agent)
      },
      lifecycle: this.#lifecycle,
    })
    const { executeAgent, waits } = this
    this.team = new TeamDirectory({ ...services, agents })
    this.peerMessages = new PeerMessages({ ...services, agents, team: this.team, waits, executeAgent })
    this.teammateSearch = new TeammateSearch({ ...services, team: this.team })
    this.subAgents = new SubAgents({
      agents,
      createAgent: (input) => this.records.createAgent(input),
      deleteAgent: (agentId) => this.deleteAgent(agentId),
    })
    this.userInbox = new UserInbox({
      ...services,
      locateAgentsFolder: () => accounts.getAccountTarvioPath('agents'),
      getReadTimes: () => services.others().chatReadStateStore.get().dms,
    })
    this.userMessages = new UserMessages({
      ...services,
      agents,
      userInbox: this.userInbox,
      executeAgent,
      waitForRun: (agent, jobId) => this.#pipeline.waitForRun(agent, jobId),
      tellUser: (agentId, content) => this.tellUser(agentId, content),
    })
  }

  // ---- the account

  /** Resolves once all agents are there. What they did not finish waits for the keys of their models. */
  loadAll(modelsReachable?: Promise<unknown>): Promise<void> {
    return this.#lifecycle.loadAll(modelsReachable)
  }

  /** For requests that come while the agents are loaded. */
  whenLoaded(): Promise<void> {
    return this.#lifecycle.whenLoaded
  }

  /** False in a second instance of the app, which does nothing by itself. */
  get ownsRuns(): boolean {
    return this.#lifecycle.ownsRuns
  }

  shutdown(): void {
    this.#lifecycle.shutdown()
  }

  unloadForProfileSwitch(): void {
    this.#lifecycle.unloadForProfileSwitch()
    this.userInbox.clear()
    this.userMessages.clear()
    this.#tracer = undefined
  }

  reloadForCurrentProfile(): Promise<void> {
    return this.loadAll()
  }

  // ---- who there is

  getAgentConfig(agentId: string): AgentConfig | undefined {
    return this.agents.get(agentId)?.config
  }

  getRuntime(agentId: string): AgentRuntime | undefined {
    return this.agents.get(agentId)?.runtime ?? undefined
  }

  listAgents() {
    return this.#statusRows.listAgents()
  }

  listAgentsLite(): { id: string; name: string }[] {
    return Array.from(this.agents, ({ config: { id, name } }) => ({ id, name }))
  }

  /** Tells the pages of these agents, or that others have come or gone. */
  broadcastStatus(...changed: LoadedAgent[]): void {
    this.#statusRows.broadcastStatus(...changed)
  }

  // ---- runs

  /** Settles when the run has ended; it is in the agent's queue as soon as this returns. */
  readonly executeAgent = (agentId: string, task: string, options?: RunJobOptions): Promise<AgentRunResult> =>
    this.#pipeline.executeAgent(agentId, task, options)

  /** For those who do not wait for the run. */
  readonly wakeAgentFromIpc = (
    agentId: string,
    task: string,
    { source, externalContext, metadata }: Pick<RunJobOptions, 'source' | 'externalContext' | 'metadata'>,
  ): void => {
    const agent = this.agents.get(agentId)
    if (!agent || isLeftAlone(agent.refreshStatus(), source)) return
    const context = externalContext ?? this.upstreamRuns.getMostRecentExternalContext(agentId)
    const origin = context ? { externalContext: context } : {}
    this.executeAgent(agentId, task, { source, ...origin, metadata: { ...metadata, ...origin } }).catch((error) =>
      this.#services.log(`[wakeAgentFromIpc] Failed to wake agent ${agentId}: ${errorMessage(error)}`),
    )
  }

  /** Of agents that rested until their budget was new. */
  resumeQueues(): void {
    if (this.ownsRuns) this.#lifecycle.resumeQueues()
  }

  /** Its runs begin once the user has unlocked the keys of the models. */
  waitsForKeys(agent: LoadedAgent): boolean {
    return this.#pipeline.waitsForKeys(agent)
  }

  executeParallel(supervisorId: string, tasks: readonly ParallelTask[]) {
    return executeParallel(supervisorId, tasks, {
      ...this.#services,
      agents: this.agents,
      waits: this.waits,
      executeAgent: this.executeAgent,
    })
  }

  getRunLedger(agentId: string, limit?: number): RunLedgerEntry[] {
    return this.agents.get(agentId)?.ledger.list(limit) ?? []
  }

  /** On all computers of the user: the others would go on with its schedule. */
  stopAgent(agentId: string): void {
    this.#lifecycle.stopAgent(agentId)
    const agent = this.agents.get(agentId)
    if (agent) this.records.saveForAllDevices(agent)
  }

  deleteAgent(agentId: string): void {
    this.#lifecycle.deleteAgent(agentId)
  }

  /** Only one agent waits for it. */
  resolveApproval(approvalId: string, approved: boolean): void {
    for (const { runtime } of this.agents) runtime?.resolveApproval(approvalId, approved)
  }

  /** What agents have asked the user before this window's page was there. */
  tellOfApprovals(window: AppWindow): void {
    for (const { runtime } of this.agents) runtime?.tellWindow(window)
  }

  // ---- what agents and the user ask beside that

  /** The child reports to the agent that made it, and begins to work at once. */
  async spawnChildAgent(parentId: string, request: ChildRequest): Promise<{ id: string; name: string }> {
    const { config: parent, runtime } = this.agents.require(parentId)
    const { model, orgId, sectionId, divisionId, name: spawnedByName } = parent
    const place = { orgId, sectionId, divisionId, parentAgentId: parentId, spawnedBy: 'agent' as const, spawnedByName }
    const { id, name, goal, role } = await this.records.createAgent({
      ...request,
      model: request.model ?? model,
      isManager: false, // it works itself, also when its prompt names a director, which makes it a CTO
      ...place,
      generation: nextGeneration(parent),
    })
    runtime?.tasks.delegateTaskToAgent({ id, name }, { task: goal || role, source: 'coordinator' })
    return { id, name }
  }

  /** It works in the organisation of its maker, reports to nobody and begins when it is asked to. */
  async createNewAgent(makerId: string, request: ColleagueRequest): Promise<AgentConfig> {
    const maker = this.agents.require(makerId).config
    const { name, role, goal, model, schedule, department, ...extras } = request
    const orgId = maker.orgId || DEFAULT_ORG_ID
    const { sectionId, divisionId } = department
      ? this.#services.orgBoard.findPlaceForNewAgent(department, orgId)
      : maker
    const made = await this.records.createAgent({
      ...{ name, role, goal, model, schedule, sectionId, divisionId, orgId },
      spawnedBy: 'agent',
      spawnedByName: maker.name,
    })
    this.records.applyPostCreateExtras(made.id, extras)
    return made
  }

  /** What the user wrote to an agent in the thread of a delivery may be worth knowing later. */
  rememberUserDeliveryMessage(message: Omit<Parameters<typeof rememberDeliveryMessage>[0], 'agentName'>): void {
    const config = this.getAgentConfig(message.agentId)
    const memory = config && rememberDeliveryMessage({ ...message, agentName: config.name })
    if (!memory) return
    try {
      const { key, value, tags } = memory
      const memories = this.#services.organisationMemories.getMemoryServiceForOrg(config.orgId)
      memories.set('user', 'user', key, value, { tags, createdBy: `user:${config.id}` })
    } catch (error) {
      this.#services.log(`[agent-memory] failed to persist user delivery memory: ${errorMessage(error)}`)
    }
  }

  /** The user has deleted the message: agents would go on reading it among the memories. */
  forgetUserDeliveryMessage({ agentId, id, orgId }: Pick<DeliveryRecord, 'agentId' | 'id' | 'orgId'>): void {
    const memories = this.#services.organisationMemories.getMemoryServiceForOrg(orgId)
    const key = deliveryMemoryKey(agentId, id)
    for (const stored of [key, ARCHIVED_KEY + key]) memories.delete('user', 'user', stored)
  }

  /** The user finds it on the overview, and in the chat with the agent, where they answer it. */
  tellUser(agentId: string, content: string): void {
    const agent = this.agents.get(agentId)
    if (!agent) return
    this.userInbox.add(agent.config, content)
    const transcript = new RunTranscriptLog({ ...this.#services, agentDir: agent.agentDir })
    transcript.append({ role: 'assistant', content, source: 'agent_message', displayMode: 'chat' })
  }

  // ---- check-ins

  scheduleTaskCheckin(taskId: string): void {
    if (this.#lifecycle.ownsRuns) this.#services.others().agentTriggers.scheduleTaskCheckin(taskId)
  }

  cancelTaskCheckin(taskId: string): void {
    this.#services.others().agentTriggers.cancelTaskCheckin(taskId)
  }

  // ---- the runtimes

  #ensureRuntime(agent: LoadedAgent): AgentRuntime {
    agent.runtime ??= this.#services.others().createAgentRuntime({
      config: agent.config,
      agentDir: agent.agentDir,
      hooks: this.#createHooks(agent),
    })
    return agent.runtime
  }

  #createHooks(agent: LoadedAgent): AgentRuntimeHooks {
    const { agentSections, agentDeliveries, log } = this.#services
    const { id } = agent.config
    const { agents, executeAgent, upstreamRuns } = this
    const wakes = new AgentWakes(agent, { ...this.#services, agents, executeAgent, upstreamRuns })
    const getSection = () => agentSections.getSectionForAgent(id)
    return {
      onStatusChange: () => this.onAgentStatusChange(agent),
      wakeAgent: (agentId, text, options) => wakes.wakeAgent(agentId, text, options),
      requestRun: (text) => {
        const externalContext = agent.runtime?.getCurrentRunExternalContext()
        const origin = externalContext ? { externalContext, metadata: { externalContext } } : {}
        executeAgent(id, text, { source: 'agent_message', ...origin }).catch((error) =>
          log(`[agent-wake] Failed to wake agent ${id}: ${error.message}`),
        )
      },
      hasRunToCome: (taskId) => agent.queue.hasRunToCome(taskId),
      getAgentDir: (agentId) => agents.get(agentId)?.agentDir,
      isAtRest: (agentId) => agents.get(agentId)?.isAtRest ?? true,
      getExternalContextOf: (agentId) => agents.get(agentId)?.runtime?.getCurrentRunExternalContext() ?? null,
      listAllAgents: () =>
        Array.from(agents, ({ config: { id, name, role, departmentId, status } }) => ({
          id,
          name,
          role,
          departmentId,
          status,
        })),
      getDepartmentAgents() {
        const section = getSection()
        if (!section) return []
        const listed = new Set(section.agentIds)
        // Who leads it belongs to it, too, but is listed there only from the next start on.
        return Array.from(agents, ({ config }) => config)
          .filter((other) => listed.has(other.id) || other.sectionId === section.id)
          .filter(({ orgId }) => orgId === agent.config.orgId)
          .map(({ id, name }) => ({ id, name }))
      },
      getTeamRoster: () => this.team.getTeamRoster(id),
      onDeliveryPublished: (delivery) => {
        agentDeliveries
          .dispatchDeliverySubscriptions(delivery, 'subscription-dispatch:runtime')
          .catch((error) => log(`[subscriptions] ${delivery.id} not told: ${errorMessage(error)}`))
      },
      getSection,
      tellUser: (content) => {
        if (!agent.isClosed) this.tellUser(id, content)
      },
      beginWait: () => agent.clock?.hold() ?? (() => {}),
      setGoal: (goal) => void this.records.updateAgentConfig(id, { goal }),
      onTriggersChanged: () => this.records.applyTriggers(id),
    }
  }

  /** The record holds the new status already. Coding CLIs report here too. */
  onAgentStatusChange(agent: LoadedAgent): void {
    const { config, queue, runState } = agent
    agent.save()
    const job = queue.getActiveRun()
    const queued = queue.getQueuedCount()
    this.#holdClockDuringApproval(agent)
    if (job && config.status === 'pending_approval') runState.markWaiting(job.id, job.source, queued)
    else if (job && config.status === 'running') runState.markRunning(job.id, job.source, queued, job.startedAt)
    else if (!job && config.status !== 'running') runState.syncQueueDepth(queued)
    this.broadcastStatus(agent)
  }

  #approvalWaits = new WeakMap<LoadedAgent, () => void>()

  /** The user may take a while. */
  #holdClockDuringApproval(agent: LoadedAgent) {
    const resume = this.#approvalWaits.get(agent)
    const isWaiting = agent.config.status === 'pending_approval'
    if (isWaiting && !resume && agent.clock) this.#approvalWaits.set(agent, agent.clock.hold())
    if (isWaiting || !resume) return
    resume()
    this.#approvalWaits.delete(agent)
  }

  /** It writes where the account's logs are. */
  #getTracer(): AgentTracer {
    const { accounts, now, log } = this.#services
    this.#tracer ??= new AgentTracer({ logsDir: accounts.getAccountTarvioPath('logs'), now, log })
    return this.#tracer
  }
}
