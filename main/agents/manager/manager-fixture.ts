/** An agent manager over a temporary folder. What its agents do in their runs is scripted; everything else is real. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { MemorySync, type OrganisationMemories } from '../../memory/index.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { AgentRuntime, RuntimeAgent } from '../runtime/run/agent-runtime.ts'
import type { AgentRunResult, RuntimeRunOptions } from '../runtime/run/run-options.ts'
import { createTestConfig } from '../runtime/run/runtime-fixture.ts'
import { AgentManager } from './agent-manager.ts'
import type { ManagerServices } from './manager-parts.ts'
import type { AgentDeliveries, AgentSections, OrgChart } from './organisation.ts'
import { GENERAL_ID } from './record/agent-defaults.ts'
import type { OutputVerification } from './verification/output-verification.ts'

/**
 * What a script learns of its run. The config is the agent's live record and no copy, so whatever
 * a script changes there, the manager sees too.
 */
export type ScriptedRun = {
  agentId: string
  task: string
  options: RuntimeRunOptions
  config: AgentConfig
  tellUser: RuntimeAgent['hooks']['tellUser']
  /** Ends with Stop, the time limit and a deletion. */
  signal: AbortSignal
}
/**
 * A script may leave out what doesn't matter to it: the runtime fills in an empty output and zero
 * tokens.
 */
type Work = (run: ScriptedRun) => Promise<Partial<AgentRunResult>> | Partial<AgentRunResult>

type Others = ReturnType<ManagerServices['others']>

/**
 * Nothing is loaded yet when this returns. A test first puts its agents there with store and then
 * calls loadAll on the manager. Each service can be replaced by changes, and those that need the
 * manager in turn by changeOthers.
 */
export function createTestManager(
  t: Pick<TestContext, 'after'>,
  work: Work,
  changes: Partial<ManagerServices> = {},
  changeOthers: () => Partial<Others> = () => ({}),
) {
  const root = mkdtempSync(join(tmpdir(), 'tarvio-manager-'))
  const account = { folder: join(root, 'account') } // copies of an account lie beside it
  mkdirSync(account.folder)
  const runs: ScriptedRun[] = []
  const logged: string[] = []
  const pushed: { channel: string; args: unknown[] }[] = []
  const locate = (...path: string[]) => join(account.folder, 'agents', ...path)

  const createAgentRuntime = (agent: RuntimeAgent) =>
    new ScriptedRuntime(agent, (run) => {
      // Noted before the script begins, so that runs also counts those that fail or never end.
      runs.push(run)
      return work(run)
    }) as unknown as AgentRuntime
  const channelSeeder = { onAgentCreated() {}, onAgentDeleted() {} }
  // A function, because restart makes a second manager over the same folder. Both write to the
  // same runs, logged and pushed.
  const start = () =>
    new AgentManager({
      accounts: { getAccountTarvioPath: (...path: string[]) => join(account.folder, ...path) },
      providerManager: { hasModel: () => true, isCustomApiModel: () => false, listProviders: () => [] },
      signIns: { mayRun: () => true },
      organisationMemories: { getMemoryServiceForOrg: () => null } as unknown as OrganisationMemories,
      memorySync: new MemorySync({ now: Date.now, log() {} }),
      agentSections: NO_SECTIONS,
      orgBoard: idle('orgBoard'),
      agentDeliveries: NO_DELIVERIES,
      deliveryThreads: idle('deliveryThreads'),
      orgChart: NO_ORG_CHART,
      embedText: undefined,
      outputVerification: NO_VERIFICATION,
      agentSprites: { assignSprite() {} },
      traceStore: { automationSummaryByAgent: () => new Map() },
      // Built afresh at each call. What changeOthers gives comes last and wins over the members
      // above it.
      others: () => ({
        createAgentRuntime,
        agentTriggers: idle('agentTriggers'),
        localCliRuns: idle('localCliRuns'),
        channelSeeder,
        agentActiveTaskStore: idle('agentActiveTaskStore'),
        chatReadStateStore: { get: () => ({ channels: {}, dms: {} }) },
        channelDeliberationEngine: idle('channelDeliberationEngine'),
        embeddedBrowserManager: { async deleteBrowser() {} },
        ...changeOthers(),
      }),
      holdSingleInstance: () => true,
      // A copy, since the manager may go on changing an object that it has pushed. A test then
      // sees what it was at that moment.
      broadcastToWindows: (channel, ...args) => void pushed.push({ channel, args: structuredClone(args) }),
      now: Date.now,
      log: (line) => void logged.push(line),
      ...changes,
    })
  // Replaced by restart. The getter below and the clean-up read this variable and so get the
  // latest manager, while a test that has taken manager out of the result keeps the old one.
  let manager = start()
  // The order counts: the shutdown ends the runs, the turn lets them write their last, and then
  // the folder can go. Deleted earlier, it could be written to again.
  t.after(async () => {
    manager.shutdown()
    await nextTurn() // the runs that it has ended leave their traces
    rmSync(root, { recursive: true, force: true })
  })

  return {
    get manager() {
      return manager
    },
    account,
    runs,
    logged,
    pushed,
    locate,
    /** An agent whose folder lies there before the manager is loaded. */
    store(config: Partial<AgentConfig> & { id: string }, files: Record<string, object> = {}) {
      // Makes the folder of all agents too, which isn't there at first.
      mkdirSync(locate(config.id), { recursive: true })
      // The name is the id unless the config has one. A config.json among the files replaces the
      // whole record made here.
      const all = { 'config.json': createTestConfig({ name: config.id, ...config }), ...files }
      for (const [name, content] of Object.entries(all)) writeFileSync(locate(config.id, name), JSON.stringify(content))
    },
    read: (...path: string[]) => JSON.parse(readFileSync(locate(...path), 'utf8')),
    exists: (...path: string[]) => existsSync(locate(...path)),
    ledger: (agentId: string) => manager.getRunLedger(agentId),
    /** As after a crash: nothing was told to the old one. */
    async restart() {
      manager = start()
      await manager.loadAll()
      return manager
    },
  }
}

/** For what a test has no use for: it takes every call and does nothing. */
export function idle<Service extends object>(name: string): Service {
  // A Proxy that had a function for then would pass for a promise: an await on it would call that
  // function and wait for ever. All other members are functions that return undefined, even name.
  const members = { get: (_target: object, member: string | symbol) => (member === 'then' ? undefined : () => {}) }
  return new Proxy({ name }, members) as Service
}

/**
 * This one object is handed out by ensureGeneralSection, while getSection and ensureSection return
 * copies with another id or name.
 */
const GENERAL = { id: GENERAL_ID, name: 'General', agentIds: [] }
/** An organisation that has nothing but the general section, and lists nobody there. */
const NO_SECTIONS: AgentSections = {
  ...{ migrateOrgChart() {}, migrateOrgBoardTemplate() {}, loadSections() {}, loadBoardConfig() {} },
  ensureGeneralSection: () => GENERAL,
  listOrganisationIds: () => [],
  // Whatever id is asked for, there is a section with it, so no agent's section counts as missing.
  getSection: (id) => ({ ...GENERAL, id }),
  findCounterpart: () => undefined,
  ensureSection: (name) => ({ ...GENERAL, name }),
  getSectionForAgent: () => null,
  findSectionListing: () => undefined,
  ...{ placeAgent() {}, syncSectionMembership() {}, removeAgent() {} },
  isAgentInAnyManagerSeat: () => false,
}
export const NO_DELIVERIES: AgentDeliveries = {
  countByAgent: () => 0,
  listRecentContents: () => [],
  async routeCompletedAgentOutput() {},
  ...{ tellUnfinishedRun() {}, tellLateAnswer() {} },
  async ensureReviewRequestMadeDecision() {},
  async handOverReviews() {},
  async dispatchDeliverySubscriptions() {},
  async publishAcceptedTaskDelivery() {},
}
/**
 * Nobody has a place in this chart. The cast hides that the other methods of OrgChart aren't
 * there: a test that needs one, such as buildSelfAwarenessPreamble, has to bring its own chart.
 */
export const NO_ORG_CHART = {
  getCanonicalAwareness: () => null,
  buildPositionSection: () => '',
  resolveOrgRole: () => 'agent',
} as Partial<OrgChart> as OrgChart
const NO_VERIFICATION = {
  verifyRunOutput: async (_agent: unknown, output: string) => output,
} as Partial<OutputVerification> as OutputVerification

/** Reports its status as the real one does. */
class ScriptedRuntime {
  /**
   * An agent without tasks: nobody is to be told anything, and a wake text comes back as it was.
   */
  readonly tasks = {
    reportLastAnswer() {},
    listToldOwners: () => [],
    giveBackTasks() {},
    hasTaskToReport: () => false,
    describeWork: (wake: string) => wake,
  }
  readonly #agent: RuntimeAgent
  readonly #work: Work
  #end = new AbortController()
  #isClosed = false
  #lastOutput = ''

  constructor(agent: RuntimeAgent, work: Work) {
    this.#agent = agent
    this.#work = work
  }

  /**
   * Ends with whichever comes first, the script's result or an abort. A script that never ends can
   * therefore still be stopped, though its promise stays pending.
   */
  async run(task: string, options: RuntimeRunOptions): Promise<AgentRunResult> {
    const { config, hooks } = this.#agent
    const { tellUser } = hooks
    // A new one for each run, as a controller can't be used again once it has aborted.
    this.#end = new AbortController()
    const { signal } = this.#end
    this.#setStatus('running')
    // The reason of the abort serves as the result: after endRun('Too late') the run returns that
    // error with an empty output and zero tokens. The listener is there before the script starts,
    // so that an abort from within the script isn't missed.
    const ended = new Promise<Partial<AgentRunResult>>((resolve) =>
      signal.addEventListener('abort', () => resolve(signal.reason)),
    )
    // The async wrapper turns an error that a script throws at once into a rejection, like that of
    // an asynchronous one.
    const work = (async () => this.#work({ agentId: config.id, task, options, config, tellUser, signal }))()
    const result = await Promise.race([work, ended])
    // After stop the status is already 'stopped' and must not become 'idle'.
    if (config.status === 'running') this.#setStatus('idle')
    this.#lastOutput = result.output ?? ''
    return { output: '', tokensUsed: 0, ...result }
  }

  stop() {
    this.#setStatus('stopped')
    this.#end.abort({ wasStopped: true })
  }

  /**
   * Leaves the status alone, so that the run itself goes from 'running' to 'idle'.
   */
  endRun(error: string) {
    this.#end.abort({ error })
  }

  async close() {
    // Set before the abort: the run that ends through it then changes neither the record nor tells
    // the manager of a status.
    this.#isClosed = true
    this.#end.abort({ wasStopped: true })
  }

  getLastOutput = () => this.#lastOutput
  getBrowserSessionInfo = () => null
  getCurrentRunExternalContext = () => null
  resolveApproval() {}

  #setStatus(status: AgentConfig['status']) {
    if (this.#isClosed) return
    this.#agent.config.status = status
    this.#agent.hooks.onStatusChange(status)
  }
}
