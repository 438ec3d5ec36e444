/** Brings the agents of an account up, ends the work of one of them, deletes one, and lets go of all. */
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { MemoryService } from '../../memory/index.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { LoadedAgent, LoadedAgents } from './loaded-agents.ts'
import type { ManagerServices } from './manager-parts.ts'
import { forgetHired } from './messaging/sub-agents.ts'
import type { UserInbox } from './messaging/user-inbox.ts'
import type { UserMessages } from './messaging/user-messages.ts'
import { noteUndoneRun } from './pipeline/note-undone-run.ts'
import type { RunPipeline } from './pipeline/run-pipeline.ts'
import { outlivesApp } from './pipeline/run-rules.ts'
import { isAgentId } from './record/agent-ids.ts'
import type { AgentRecords } from './record/agent-records.ts'
import { loadAgents } from './record/load-agents.ts'
import type { StatusRows } from './status-rows.ts'
import { forgetMissedRuns } from './triggers/last-run-time.ts'

const STOPPED = 'Agent stopped by user.'
const SHUTDOWN = 'Application shutdown interrupted the run.'

type Dependencies = {
  services: ManagerServices
  agents: LoadedAgents
  statusRows: StatusRows
  pipeline: RunPipeline
  records: () => AgentRecords
  userInbox: () => UserInbox
  userMessages: () => UserMessages
  openAgent: (config: AgentConfig, agentDir: string) => LoadedAgent
  ensureRuntime: (agent: LoadedAgent) => void
}

export class AgentLifecycle {
  readonly #dependencies: Dependencies
  #loading = new AbortController()
  #ownsRuns = false
  /** Requests that come while the agents are loaded wait for this. */
  whenLoaded: Promise<void> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** False in a second instance of the app: there, agents only work when somebody asks them to. */
  get ownsRuns(): boolean {
    return this.#ownsRuns
  }

  // ---- loading

  loadAll(modelsReachable: Promise<unknown> = Promise.resolve()): Promise<void> {
    this.#loading.abort()
    this.#loading = new AbortController()
    this.whenLoaded = this.#loadAll(modelsReachable, this.#loading.signal).catch((error) =>
      this.#dependencies.services.log(`not loaded: ${errorMessage(error)}`),
    )
    return this.whenLoaded
  }

  async #loadAll(modelsReachable: Promise<unknown>, signal: AbortSignal) {
    const { services, agents, statusRows, openAgent, ensureRuntime, records } = this.#dependencies
    const { agentSections, now, log } = services
    const agentsDir = services.accounts.getAccountTarvioPath('agents')
    mkdirSync(agentsDir, { recursive: true })
    this.#ownsRuns = services.holdSingleInstance()
    if (this.#ownsRuns) this.#withTriggers((triggers) => triggers.startServers())
    else log('another instance works for itself; here agents only work when asked')
    const generalSectionId = this.#prepareSections()

    const isLoaded = await loadAgents(agentsDir, {
      agents,
      generalSectionId,
      openAgent,
      applyAgentProviderPolicy: (config) => records().applyAgentProviderPolicy(config),
      ownsRuns: this.#ownsRuns,
      onLoaded: ensureRuntime,
      signal,
      now,
      log,
    })
    if (!isLoaded) return
    this.#try('[sections] not in step', () => agentSections.syncSectionMembership())
    if (this.#ownsRuns) this.#startWork(modelsReachable, signal)
    await statusRows.prepare(signal)
    if (!signal.aborted) statusRows.broadcastStatus()
  }

  #prepareSections(): string {
    const { agentSections } = this.#dependencies.services
    this.#try('[orgchart-migrate] migration failed; continuing with legacy data', () => agentSections.migrateOrgChart())
    this.#try('[orgboard-template] seed failed; continuing without template', () =>
      agentSections.migrateOrgBoardTemplate(),
    )
    agentSections.loadBoardConfig()
    agentSections.loadSections()
    return agentSections.ensureGeneralSection().id
  }

  #startWork(modelsReachable: Promise<unknown>, signal: AbortSignal) {
    const { agents, pipeline, userMessages } = this.#dependencies
    pipeline.waitsForModels = true
    for (const agent of agents) {
      this.#startSchedule(agent)
      // Before there are new messages: for those, somebody waits already.
      if (agent.hasRuns) this.#try(`[resume] failed for ${agent.config.id}`, () => userMessages().resume(agent))
      for (const job of agent.lostRuns) pipeline.endLostRun(agent, job)
    }
    void this.#noteLostRuns()
    this.#withTriggers((triggers) => triggers.scheduleAllTaskCheckins())
    // Without a key, an agent would only answer that it has none, and its work would count as done.
    modelsReachable.then(() => {
      if (!signal.aborted) this.#resumeWork()
    })
  }

  async #noteLostRuns() {
    const { services, agents } = this.#dependencies
    for (const agent of [...agents]) {
      for (const job of agent.lostRuns) {
        await nextTurn() // each takes a while, and hundreds may have been at work
        if (agent.isClosed) break // its folder would come back
        const isBegun = job.attemptCount > 0
        const output = isBegun
          ? 'Cut off when the app ended. A part of it may be done.'
          : 'Not begun when the app ended.'
        this.#try(`[agent-continuity] failed for ${agent.config.id}`, () => noteUndoneRun(agent, job, output, services))
      }
    }
  }

  #resumeWork() {
    const { pipeline } = this.#dependencies
    pipeline.waitsForModels = false
    this.#withTriggers((triggers) => triggers.runCatchUpTasks())
    this.resumeQueues()
  }

  /** What waited for the next day's budget, too. */
  resumeQueues() {
    const { agents, pipeline } = this.#dependencies
    for (const agent of agents) {
      // One that was paused after failures would fail with all of it again.
      const isHeld = rests(agent) || !agent.hasRuns || agent.refreshStatus() === 'paused'
      if (!isHeld && agent.queue.getQueuedCount() > 0) pipeline.processRunQueue(agent)
    }
  }

  /** What runs for an agent without anybody asking. */
  startTriggers(agent: LoadedAgent): void {
    const { id } = agent.config
    if (!this.#ownsRuns || rests(agent)) return
    forgetMissedRuns(agent, this.#dependencies.services)
    this.#startSchedule(agent)
    this.#withTriggers((triggers) => triggers.scheduleTaskCheckinsForAgent(id), id)
  }

  #startSchedule(agent: LoadedAgent) {
    const { config } = agent
    agent.isQuiet = rests(agent)
    if (agent.isQuiet) return
    this.#withTriggers((triggers) => {
      if (config.schedule) triggers.startCron(config.id, config.schedule)
      triggers.registerTriggers(config)
      triggers.startHeartbeat(config)
    }, config.id)
  }

  changeSchedule({ id, schedule }: AgentConfig): void {
    if (!this.#ownsRuns) return
    const { agents, services } = this.#dependencies
    forgetMissedRuns(agents.require(id), services)
    this.#withTriggers((triggers) => {
      triggers.cancelCron(id)
      if (schedule) triggers.startCron(id, schedule)
    }, id)
  }

  /** Watches what its triggers name now. */
  registerTriggers(config: AgentConfig): void {
    if (this.#ownsRuns) this.#withTriggers((triggers) => triggers.registerTriggers(config), config.id)
  }

  // ---- stopping and deleting one

  stopAgent(agentId: string): void {
    const { services, agents, statusRows, pipeline } = this.#dependencies
    const agent = agents.get(agentId)
    const step = (name: string, run: () => unknown) => this.#try(`[stopAgent] ${name} failed for ${agentId}`, run)
    step('runtime.stop', () => agent?.runtime?.stop())
    step('giveBackTasks', () => agent?.runtime?.tasks.giveBackTasks())
    const { agentTriggers: triggers, localCliRuns } = services.others()
    step('CLI abort', () => localCliRuns.abort(agentId))
    step('cancelCron', () => triggers.cancelCron(agentId))
    step('cancelAllTaskCheckinsForAgent', () => triggers.cancelAllTaskCheckinsForAgent(agentId))
    step('stopFileWatchersForAgent', () => triggers.stopFileWatchersForAgent(agentId))
    step('heartbeat.stop', () => triggers.stopHeartbeat(agentId))
    if (!agent) return
    agent.isQuiet = true
    agent.config.status = 'stopped'
    agent.save()
    pipeline.blockQueuedRuns(agent, STOPPED)
    statusRows.broadcastStatus(agent)
  }

  /** Goes on to its end whatever fails: nothing of the agent shall be left. Waits for nothing, so that its one push is its own. */
  deleteAgent(agentId: string): void {
    if (!isAgentId(agentId)) return
    const { services, agents, statusRows, pipeline, records, userInbox } = this.#dependencies
    const { agentSections, agentDeliveries, organisationMemories, accounts, others } = services
    const step = (name: string, run: () => unknown) => this.#try(`[deleteAgent] ${name} failed for ${agentId}`, run)
    const agent = agents.get(agentId)
    agentDeliveries
      .handOverReviews(agentId)
      .catch((error) => services.log(`[deleteAgent] handOverReviews failed for ${agentId}: ${errorMessage(error)}`))
    step('stopAgent', () => this.stopAgent(agentId))
    // Before its folder goes: an open browser would write its tabs there again.
    step('deleteBrowser', () => {
      others()
        .embeddedBrowserManager.deleteBrowser(agentId, agentSections.listOrganisationIds())
        .catch((error) => services.log(`[deleteAgent] ${agentId} has left a browser: ${errorMessage(error)}`))
    })
    step('channelSeeder.onAgentDeleted', () => others().channelSeeder.onAgentDeleted(agentId))
    step('agentSections.removeAgent', () => agentSections.removeAgent(agentId))
    step('userInbox.forget', () => userInbox().forget(agentId))
    if (agent) {
      const folder = agent.agentDir
      step('telling the cloud of its notes', () => services.memorySync.folderDeleted(join(folder, 'memory')))
      let memories: MemoryService | undefined
      step('opening its memories', () => {
        memories = organisationMemories.getMemoryServiceForOrg(agent.config.orgId)
      })
      agents.remove(agentId)
      agent.close()
      this.#forgetHired(agent)
      pipeline.answerCallers(agentId, 'Agent was deleted.')
      const { localCliRuns } = others()
      const ended = Promise.all([agent.runtime?.close(), localCliRuns.abort(agentId)])
      step('removal of memories', () => memories?.deleteScope('agent', agentId))
      // What a program that is just ending leaves there goes too.
      ended.then(() => {
        if (agents.get(agentId)) return
        step('removal of leftovers', () => removeFolder(folder))
        step('removal of late memories', () => memories?.deleteScope('agent', agentId))
      })
    }
    step('fs.rmSync', () => removeFolder(join(accounts.getAccountTarvioPath('agents'), agentId)))
    this.#withTriggers((triggers) => triggers.updatePmsetForAllAgents())
    statusRows.broadcastStatus()
    step('sync broadcast', () => {
      if (agent) records().broadcastAgentSyncPush(agent.config, 'delete')
      else records().broadcastAgentDeletion(agentId)
    })
  }

  /** It may hire another in its place. */
  #forgetHired({ config }: LoadedAgent) {
    const hirer = config.createdBy ? this.#dependencies.agents.get(config.createdBy) : undefined
    if (!hirer) return
    forgetHired(hirer.config)
    hirer.save()
  }

  // ---- leaving the account

  /** What comes back from a run after this is neither recorded nor delivered. The run itself starts again at the next load. */
  shutdown(): void {
    const { services, agents, statusRows, pipeline } = this.#dependencies
    const { localCliRuns } = services.others()
    this.#loading.abort()
    this.#withTriggers((triggers) => triggers.shutdown())
    pipeline.shutdown()
    for (const agent of agents) {
      const { config } = agent
      this.#try(`${config.id} did not stop`, () => {
        const isAtWork = config.status === 'running' || config.status === 'pending_approval'
        // In a second instance, it may be the first one in which the agent works and whose record this would undo.
        if (isAtWork && (this.#ownsRuns || agent.queue.getActiveRun())) {
          config.status = 'idle'
          agent.save()
        }
        if (this.#ownsRuns) pipeline.blockQueuedRuns(agent, SHUTDOWN, outlivesApp)
        agent.close()
        localCliRuns.abort(config.id)
        agent.runtime?.close()
      })
    }
    statusRows.close()
  }

  unloadForProfileSwitch(): void {
    const { agents, pipeline } = this.#dependencies
    this.shutdown()
    agents.clear()
    pipeline.forgetCallers()
  }

  // ----

  #withTriggers(
    use: (triggers: ReturnType<ManagerServices['others']>['agentTriggers']) => void,
    subject = 'the agents',
  ): void {
    const { agentTriggers } = this.#dependencies.services.others()
    this.#try(`[triggers] failed for ${subject}`, () => use(agentTriggers))
  }

  #try(failure: string, step: () => unknown) {
    try {
      step()
    } catch (error) {
      this.#dependencies.services.log(`${failure}: ${errorMessage(error)}`)
    }
  }
}

function rests({ config }: LoadedAgent): boolean {
  return config.status === 'stopped' || config.status === 'failed'
}

/** Never a file that lies among the folders of the agents. */
function removeFolder(path: string): void {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) rmSync(path, { recursive: true, force: true })
}
