/** What the parts of the agent manager work with. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type {
  AgentActiveTaskStore,
  ChannelDeliberationEngine,
  ChannelSeeder,
  ChatReadStateStore,
} from '../../channels/index.ts'
import type { CuaTraceStore } from '../../computer-use/traces/trace-store.ts'
import type { EmbedText, MemorySync, OrganisationMemories } from '../../memory/index.ts'
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import type { CreateAgentRuntime } from '../runtime/run/agent-runtime.ts'
import type { LocalCliRuns } from './cli-runs/local-cli-runs.ts'
import type { AgentSprites } from './data/agent-sprites.ts'
import type { AgentDeliveries, AgentPlaces, AgentSections, DeliveryThreads, OrgChart } from './organisation.ts'
import type { AgentTriggers } from './triggers/agent-triggers.ts'
import type { OutputVerification } from './verification/output-verification.ts'

/**
 * Where Pick narrows a service, a plain object with just those methods will do, as the fixture of
 * the tests shows.
 */
export type ManagerServices = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  providerManager: Pick<ProviderManager, 'hasModel' | 'isCustomApiModel' | 'listProviders'>
  signIns: Pick<CliSignIns, 'mayRun'>
  organisationMemories: OrganisationMemories
  memorySync: MemorySync
  agentSections: AgentSections
  orgBoard: AgentPlaces
  agentDeliveries: AgentDeliveries
  deliveryThreads: DeliveryThreads
  orgChart: OrgChart
  /**
   * The key has to be given even where there is no such function, so that nobody forgets it
   * unnoticed.
   */
  embedText: EmbedText | undefined
  outputVerification: OutputVerification
  /**
   * A sprite that can't be written down is logged there and doesn't make the call fail.
   */
  agentSprites: Pick<AgentSprites, 'assignSprite'>
  traceStore: Pick<CuaTraceStore, 'automationSummaryByAgent'>
  /** Those that need the manager in turn. */
  others: () => {
    /**
     * Being behind a function, these can be made after the manager and be given it. The function
     * must not be called before they exist.
     */
    createAgentRuntime: CreateAgentRuntime
    agentTriggers: AgentTriggers
    localCliRuns: LocalCliRuns
    channelSeeder: Pick<ChannelSeeder, 'onAgentCreated' | 'onAgentDeleted'>
    agentActiveTaskStore: AgentActiveTaskStore
    chatReadStateStore: Pick<ChatReadStateStore, 'get'>
    /**
     * Described by its shape alone, which spares an import of the browser's code.
     */
    embeddedBrowserManager: { deleteBrowser(agentId: string, orgIds: readonly string[]): Promise<void> }
    channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'isUnderWay'>
  }
  /** Of two instances that run beside each other only one works for itself. */
  holdSingleInstance: () => boolean
  broadcastToWindows: PushToPages
  /**
   * In milliseconds since 1970. LoadedAgent takes the UTC day from such a clock to tell whether a
   * budget is of today: 86,400,000 gives 1970-01-02.
   */
  now: () => number
  log: (message: string) => void
}
