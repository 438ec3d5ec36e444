/** What starts runs without the user asking: schedules, heartbeats, watched files, requests from outside and check-ins. */
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentActiveTaskStore, ChannelStore } from '../../../channels/index.ts'
import { markCut } from '../../../cut-text.ts'
import { plainFailure } from '../../../plain-failure.ts'
import type { CreditTracker } from '../../../providers/usage/credit-tracker.ts'
import { getTimeZone } from '../../../time-zone.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { RunSource } from '../../runtime/run-source.ts'
import type { AgentManager } from '../agent-manager.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { buildDedupeKey } from '../pipeline/run-rules.ts'
import { writeQueuesOnce } from '../queue/queue-file.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import type { WakeSchedule } from '../wake-schedule/wake-schedule.ts'
import { A2A_PORT, A2aRequests } from './a2a-requests.ts'
import { AgentHeartbeat } from './agent-heartbeat.ts'
import { CatchUp } from './catch-up.ts'
import { FileWatches } from './file-watches.ts'
import { noteLastRun } from './last-run-time.ts'
import { createLocalAgentToken, LocalAgentServer } from './local-agent-server.ts'
import { MissedSlots } from './missed-slots.ts'
import type { RunsElsewhere } from './runs-elsewhere.ts'
import { withScheduledTask } from './scheduled-task.ts'
import { Schedules } from './schedules.ts'
import { TaskCheckins } from './task-checkins.ts'
import type { TriggerRunRequest } from './trigger-run-request.ts'
import { answerWebhookRequest, WEBHOOK_PORT } from './webhook-requests.ts'

const MINUTE_MS = 60_000
const USUAL_COLOR = '#9c9a92'
/** Other programs send whole exports. No model takes them in, and after three failures the agent would rest. */
const MAX_TASK_LENGTH = 100_000
/** So many runs for events are asked for before the app does something else. */
const MAX_RUNS_AT_ONCE = 100

type Dependencies = {
  agentManager: Pick<AgentManager, 'agents' | 'executeAgent' | 'waitsForKeys' | 'wakeAgentFromIpc' | 'whenLoaded'>
  agentActiveTaskStore: Pick<AgentActiveTaskStore, 'getActiveTask' | 'listActiveTasks' | 'listActiveTasksForAgent'>
  channelStore: Pick<ChannelStore, 'getChannel'>
  creditTracker: Pick<CreditTracker, 'checkBudget'>
  wakeSchedule: WakeSchedule
  runsElsewhere: Pick<RunsElsewhere, 'isFirst' | 'follow'>
  broadcastToWindows: PushToPages
  homeFolder: string
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

export class AgentTriggers {
  readonly #dependencies: Dependencies
  readonly #schedules: Schedules
  readonly #heartbeat: AgentHeartbeat
  readonly #fileWatches: FileWatches
  readonly #checkins: TaskCheckins
  readonly #servers: LocalAgentServer[]
  readonly #catchUp: CatchUp
  /** For events, not yet asked for. */
  #nextRuns: { start: () => void; noted: PromiseWithResolvers<void> }[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const { agentManager, creditTracker, now } = dependencies
    this.#schedules = new Schedules({ onSlot: (id, expression) => void this.#runOnSchedule(id, expression), now })
    this.#heartbeat = new AgentHeartbeat({
      ...dependencies,
      executeAgent: (id, text) =>
        agentManager.executeAgent(id, text, {
          source: 'heartbeat',
          dedupeKey: buildDedupeKey(id, 'heartbeat', text, now(), MINUTE_MS),
        }),
      isWithinBudget: (id) => creditTracker.checkBudget(id).withinBudget,
    })
    this.#fileWatches = new FileWatches({
      ...dependencies,
      onEvent: (id, request) =>
        void this.#runForEvent(id, request, 'file_watch', 'File watch trigger failed for agent'),
    })
    this.#checkins = new TaskCheckins({ ...dependencies, ...agentManager, agents: agentManager.agents })
    this.#catchUp = new CatchUp(dependencies)
    this.#servers = this.#createServers()
  }

  // ---- schedules

  /** Also tells the computer when to be awake. With an expression that is not valid, the agent only works when asked. */
  startCron(agentId: string, expression: string): void {
    const { log, wakeSchedule } = this.#dependencies
    if (!this.#schedules.set(agentId, expression)) {
      log(`[cron] Invalid expression "${expression}" for agent ${agentId}`)
      return
    }
    log(`[cron] Scheduled agent "${agentId}" with "${expression}" (tz: ${getTimeZone()})`)
    wakeSchedule.update()
  }

  cancelCron(agentId: string): void {
    this.#schedules.remove(agentId)
  }

  hasCron(agentId: string): boolean {
    return this.#schedules.has(agentId)
  }

  async #runOnSchedule(agentId: string, expression: string) {
    const { agentManager, runsElsewhere, broadcastToWindows, now, log } = this.#dependencies
    const agent = this.#findReady(agentId)
    if (!agent) return
    const { name, color, isFromElsewhere } = agent.config
    if (isFromElsewhere && agentManager.waitsForKeys(agent)) return // others can begin; later it is caught up
    const slot = new MissedSlots(now()).find(expression, 0) ?? now()
    const isFirst = await runsElsewhere.isFirst(agent.config, slot)
    // Meanwhile it may have been stopped or deleted, or got another schedule, here or there.
    if (this.#findReady(agentId) !== agent || !this.#schedules.has(agentId, expression)) return
    noteLastRun(agent, this.#dependencies)
    if (!isFirst) return log(`[cron] "${name}" already works on another computer of the user`)
    log(`[cron] Firing scheduled run of "${name}"`)
    const dedupeKey = buildDedupeKey(agentId, 'cron', expression, now(), MINUTE_MS)
    const text = withScheduledTask(SCHEDULED_RUN, agent.config)
    const run = agentManager.executeAgent(agentId, text, { source: 'cron', dedupeKey })
    runsElsewhere.follow(agentId, run).catch((error) => {
      log(`[cron] Scheduled run failed for ${agentId}: ${errorMessage(error)}`)
      broadcastToWindows('tarvio:agent-activity', {
        agentId,
        agentName: name || agentId,
        color: color || USUAL_COLOR,
        timestamp: now(),
        type: 'error',
        content: `Scheduled run failed: ${plainFailure(errorMessage(error))}`,
      })
    })
  }

  #findReady(agentId: string): LoadedAgent | undefined {
    const agent = this.#dependencies.agentManager.agents.get(agentId)
    const status = agent?.refreshStatus()
    if (!agent || status === 'paused' || status === 'stopped' || status === 'failed') return undefined
    if (!agent.config.cronPaused) return agent
    this.#dependencies.log(`[cron] Agent "${agent.config.name}" cron paused (hierarchy seat); skipping tick`)
    return undefined
  }

  /** What was missed while the app was closed. */
  runCatchUpTasks(): void {
    this.#catchUp.run()
  }

  // ---- heartbeats and check-ins

  startHeartbeat({ id, heartbeat }: AgentConfig): void {
    if (heartbeat?.enabled) this.#heartbeat.start(id, heartbeat.intervalMs)
  }

  stopHeartbeat(agentId: string): void {
    this.#heartbeat.stop(agentId)
  }

  scheduleTaskCheckin(taskId: string): void {
    this.#checkins.schedule(taskId)
  }

  cancelTaskCheckin(taskId: string): void {
    this.#checkins.cancel(taskId)
  }

  /** For all agents that do not rest. */
  scheduleAllTaskCheckins(): void {
    this.#checkins.scheduleAll()
  }

  scheduleTaskCheckinsForAgent(agentId: string): void {
    this.#checkins.scheduleAllOf(agentId)
  }

  cancelAllTaskCheckinsForAgent(agentId: string): void {
    this.#checkins.cancelAllOf(agentId)
  }

  // ---- files and requests from outside

  /** Watches the files of its enabled triggers, and ends the watches of those that are gone. */
  registerTriggers(config: AgentConfig): void {
    const { id, status, triggers } = config
    const rests = status === 'stopped' || status === 'failed'
    this.#fileWatches.registerTriggers({ id, triggers: rests ? [] : triggers })
  }

  stopFileWatchersForAgent(agentId: string): void {
    this.#fileWatches.stopWatchesOf(agentId)
  }

  /** Requests that come while the agents are loaded wait for the end of it. */
  startServers(): void {
    for (const server of this.#servers) server.start()
  }

  #createServers(): LocalAgentServer[] {
    const { agentManager, environment, log } = this.#dependencies
    const setting = {
      ...this.#dependencies,
      token: createLocalAgentToken(environment),
      whenReady: () => agentManager.whenLoaded(),
    }
    const a2aRequests = new A2aRequests({
      ...setting,
      agents: agentManager.agents,
      runTask: (id, task, options) =>
        this.#run(id, task, { source: 'a2a', ...options }, 'A2A task execution failed for agent'),
    })
    /** Most senders come again later, or show their user that it has failed. */
    const findRefusal = (id: string) => {
      const agent = agentManager.agents.get(id)
      if (!agent) return { status: 404, error: 'Agent not found' }
      return agent.isAtRest ? { status: 503, error: `Agent is ${agent.config.status}.` } : null
    }
    const onHook = (id: string, request: TriggerRunRequest) =>
      this.#runForEvent(id, request, 'webhook', 'Webhook trigger failed for agent')
    return [
      new LocalAgentServer({
        port: WEBHOOK_PORT,
        listening: 'Agent webhook server listening on',
        failure: 'Webhook server error:',
        answer: (request, response) => answerWebhookRequest(request, response, { ...setting, findRefusal, onHook }),
        log,
      }),
      new LocalAgentServer({
        port: A2A_PORT,
        listening: '[a2a] Agent-to-Agent protocol server listening on',
        failure: '[a2a] Server error:',
        answer: (request, response) => a2aRequests.answer(request, response),
        log,
      }),
    ]
  }

  /**
   * Resolves when the run is stored. An archive that is unpacked into a watched folder brings thousands of files at once, and a
   * shop may post all its orders.
   */
  #runForEvent(agentId: string, request: TriggerRunRequest, source: RunSource, failure: string): Promise<void> {
    const { text, dedupeKey, metadata } = request
    const noted = Promise.withResolvers<void>()
    this.#nextRuns.push({
      start: () => this.#run(agentId, text, { source, dedupeKey, metadata }, failure),
      noted,
    })
    if (this.#nextRuns.length === 1) setImmediate(() => this.#startNextRuns())
    return noted.promise
  }

  #startNextRuns() {
    const runs = this.#nextRuns.splice(0, MAX_RUNS_AT_ONCE)
    writeQueuesOnce(() => {
      for (const { start } of runs) start()
    })
    for (const { noted } of runs) noted.resolve()
    if (this.#nextRuns.length > 0) setImmediate(() => this.#startNextRuns())
  }

  #run(agentId: string, task: string, options: RunJobOptions, failure: string) {
    const { agentManager, log } = this.#dependencies
    agentManager
      .executeAgent(agentId, markCut(task, MAX_TASK_LENGTH), options)
      .catch((error) => log(`${failure} ${agentId}: ${errorMessage(error)}`))
  }

  // ---- all together

  updatePmsetForAllAgents(): void {
    this.#dependencies.wakeSchedule.update()
  }

  /** Ends all of it. The next account starts it again. */
  shutdown(): void {
    this.#catchUp.stop()
    this.#schedules.clear()
    this.#heartbeat.stopAll()
    this.#fileWatches.stopAll()
    this.#nextRuns = []
    this.#checkins.cancelAll()
    this.#dependencies.wakeSchedule.close()
    for (const server of this.#servers) server.stop()
  }
}

const SCHEDULED_RUN = 'Scheduled run — execute your recurring task.'

/** Where other programs post what an agent is to work on. */
export function getWebhookUrlForAgent(agentId: string): string {
  return `http://127.0.0.1:${WEBHOOK_PORT}/hooks/${agentId}`
}
