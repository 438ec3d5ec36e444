/** The subscriptions of the account that is mounted. Each start serves one account, and ends what the one before had begun. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import type { Result } from '../../../window-bridge/result.ts'
import type { CreatedSubscription, Subscription } from '../../../window-bridge/subscriptions.ts'
import type { AgentManager } from '../../agents/manager/agent-manager.ts'
import type { ExternalContext } from '../../engine/index.ts'
import { DAEMON_ADDRESS } from '../../messaging/daemon-contract.ts'
import { readOrCreateDaemonControlToken } from '../../messaging/daemon-control-token.ts'
import type { DeliveryStore } from '../delivery-store.ts'
import {
  type AgentNameResolution,
  createAgentFinishSubscription,
  resolveAgentByName,
} from './create-agent-finish-subscription.ts'
import { createReviewer } from './notification-texts.ts'
import { createDaemonPusher, createDesktopPusher } from './pushers.ts'
import { SubscriptionService } from './subscription-service.ts'
import { SubscriptionStore } from './subscription-store.ts'

const CATCH_UP_DELAY_MS = 1_500
const NOT_READY = 'Subscription service is not ready.'
/** Until a message from a phone is answered the next one waits, and after some minutes the answer is given up. */
const MAX_WAIT_OUTSIDE_MS = 120_000
/** For the model that has sent the agent to work. */
export const STILL_AT_WORK =
  'The agent is still at work. The user is told here once it is done: say so, and end your turn.'

type CancelledSubscriptions = { ok: boolean; cancelledCount: number; error?: string }

type Dependencies = {
  deliveryStore: DeliveryStore
  locateUserData: (...segments: string[]) => string
  agentManager: () => Pick<AgentManager, 'getAgentConfig' | 'listAgentsLite' | 'whenLoaded' | 'ownsRuns'>
  askModel: (prompt: string) => Promise<string>
  /** The organisation that the user is looking at. */
  getActiveOrgId: () => string | null
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class AccountSubscriptions {
  readonly #dependencies: Dependencies
  #service: SubscriptionService | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** null until it is started. To be asked for at each use. */
  get service(): SubscriptionService | null {
    return this.#service
  }

  /** Called once the agents are being loaded: those whose news were missed must be known by name. */
  initSubscriptionService(reason: string): void {
    const { deliveryStore, log } = this.#dependencies
    const agentManager = this.#dependencies.agentManager()
    this.close()
    const service = this.#createService()
    this.#service = service
    log(`[subscription-service] initialized (${reason})`)
    const catchUp = () => {
      if (!agentManager.ownsRuns) return // of two instances of the app only one tells
      const count = service.replayMissedDeliveries((agentId, limit) => deliveryStore.list({ agentId, limit }))
      if (count > 0) log(`[subscription] catch-up redispatched ${count} missed delivery notification(s)`)
    }
    agentManager.whenLoaded().then(() => setTimeout(catchUp, CATCH_UP_DELAY_MS).unref())
  }

  close(): void {
    this.#service?.close()
    this.#service = null
  }

  /** `args` are as a model or a page has written them. The answers go to where the request came from. */
  create(args: Record<string, unknown>, externalContext: ExternalContext | null): CreatedSubscription {
    const service = this.#service
    if (!service) return { ok: false, error: NOT_READY }
    return createAgentFinishSubscription(args, { service, resolveAgent: this.#resolveAgent, externalContext })
  }

  /** Of all agents when none is named. */
  list(agentName = ''): Subscription[] {
    const found = agentName ? this.#resolveAgent(agentName) : null
    if (found && !found.ok) return []
    return this.#service?.list(found?.agent.id) ?? []
  }

  /** One by its id, or all of an agent. */
  cancel({ subscriptionId, agentName }: { subscriptionId?: string; agentName?: string }): CancelledSubscriptions {
    const service = this.#service
    const refuse = (error: string) => ({ ok: false, cancelledCount: 0, error })
    if (!service) return refuse(NOT_READY)
    if (subscriptionId) {
      const ok = service.cancel(subscriptionId)
      return { ok, cancelledCount: ok ? 1 : 0 }
    }
    if (!agentName) return refuse('Provide subscriptionId or agentName.')
    const found = this.#resolveAgent(agentName)
    if (!found.ok) return refuse(`No agent matching "${agentName}".`)
    const cancelled = service.list(found.agent.id).filter(({ id }) => service.cancel(id))
    return { ok: true, cancelledCount: cancelled.length }
  }

  /** Waits for what an agent does for the user. Null when that takes too long on a phone, which then gets the news of its end. */
  async waitForAgent<Answer>(
    answer: Promise<Answer>,
    { agentId, task, externalContext }: { agentId: string; task: string; externalContext?: ExternalContext | null },
  ): Promise<Answer | null> {
    if (!externalContext) return answer
    const late = Promise.withResolvers<null>()
    const timer = setTimeout(late.resolve, MAX_WAIT_OUTSIDE_MS, null)
    const first = await Promise.race([answer, late.promise]).finally(() => clearTimeout(timer))
    if (first === null) this.#service?.create({ ...externalContext, agentId, userIntent: task, mode: 'once' })
    return first
  }

  /** What nobody has subscribed to, back to where it was asked for. */
  tellOutside({ connector, accountId, threadKey }: ExternalContext, text: string): Promise<Result> {
    return this.#createDaemonPusher()({ connector, accountId, threadKey, text, agentId: '', agentName: '' })
  }

  #createDaemonPusher() {
    const token = readOrCreateDaemonControlToken(this.#dependencies.locateUserData())
    return createDaemonPusher({ baseUrl: DAEMON_ADDRESS, token })
  }

  /** Organisations that were made from one template have agents of the same names. */
  readonly #resolveAgent = (name: string): AgentNameResolution => {
    const { agentManager, getActiveOrgId } = this.#dependencies
    const manager = agentManager()
    const activeOrgId = getActiveOrgId() ?? DEFAULT_ORG_ID
    const isNear = ({ id }: { id: string }) => (manager.getAgentConfig(id)?.orgId ?? DEFAULT_ORG_ID) === activeOrgId
    const agents = manager.listAgentsLite()
    return resolveAgentByName(name, [...agents.filter(isNear), ...agents.filter((agent) => !isNear(agent))])
  }

  #createService(): SubscriptionService {
    const { locateUserData, agentManager, askModel, now, log } = this.#dependencies
    const getAgentConfig = (agentId: string) => agentManager().getAgentConfig(agentId)
    const pushToDesktop = createDesktopPusher({ ...this.#dependencies, getAgentConfig })
    const pushToDaemon = this.#createDaemonPusher()
    return new SubscriptionService({
      store: new SubscriptionStore({ path: locateUserData('subscriptions.db'), now, log }),
      review: createReviewer(askModel),
      pusherFor: (connector) => (connector === 'desktop' ? pushToDesktop : pushToDaemon),
      getAgentName: (agentId) => getAgentConfig(agentId)?.name,
      now,
      log,
    })
  }
}
