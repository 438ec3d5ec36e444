/**
 * Tells the user of finished work, as asked: a model puts each delivery into a few words, or finds it not worth telling. What does
 * not get through is tried again, and what was missed while the app was not running is told at its next start.
 */
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Subscription } from '../../../window-bridge/subscriptions.ts'
import { buildFallbackNotification, type ReviewDelivery } from './notification-texts.ts'
import type { Push } from './pushers.ts'
import type { NewSubscription, SubscriptionStore } from './subscription-store.ts'

const RETRY_DELAYS_MS = [5_000, 30_000, 120_000, 300_000]
const CATCH_UP_WINDOW_MS = 6 * 60 * 60 * 1_000
const MAX_SEARCHED_DELIVERIES = 50

type Dependencies = {
  store: SubscriptionStore
  review: ReviewDelivery
  pusherFor: (connector: Subscription['connector']) => Push
  getAgentName: (agentId: string) => string | undefined
  now: () => number
  log: (message: string) => void
}
/** What is to be told, and to whom. */
type Notice = { subscriptionId: string; delivery: DeliveryRecord; text: string; reviewerLatencyMs: number }

/** Serves one account. Once closed, it tells nothing more: the next user's phone would get it. */
export class SubscriptionService {
  readonly #dependencies: Dependencies
  readonly #startedAt: number
  readonly #retries = new Map<string, NodeJS.Timeout>()
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#startedAt = dependencies.now()
  }

  close(): void {
    this.#isClosed = true
    for (const timer of this.#retries.values()) clearTimeout(timer)
    this.#retries.clear()
    this.#dependencies.store.close()
  }

  create(input: NewSubscription): Subscription {
    const subscription = this.#dependencies.store.create(input)
    const { id, agentId, mode, connector } = subscription
    this.#report('subscription-created', { id, agentId, mode, connector })
    return subscription
  }

  /** Only active ones, the newest first. */
  list(agentId?: string): Subscription[] {
    return this.#dependencies.store.listActive(agentId)
  }

  cancel(id: string): boolean {
    const isCancelled = this.#dependencies.store.deactivate(id)
    if (isCancelled) this.#report('subscription-cancelled', { id, reason: 'user' })
    return isCancelled
  }

  hasActiveSubscription(agentId: string): boolean {
    return !this.#isClosed && this.list(agentId).length > 0
  }

  async dispatch(delivery: DeliveryRecord): Promise<void> {
    if (this.#isClosed) return
    await this.#tellEach(this.list(delivery.agentId).map((subscription) => ({ subscription, delivery })))
  }

  /**
   * Of what came before this service, which tells of all else at once. Answers how many are told late. `listDeliveries` answers
   * those of an agent, the newest first.
   */
  replayMissedDeliveries(listDeliveries: (agentId: string, limit: number) => DeliveryRecord[]): number {
    if (this.#isClosed) return 0
    const { now, log } = this.#dependencies
    const missed = this.list().flatMap((subscription) => {
      const { agentId, createdAt, lastFiredAt = 0 } = subscription
      const earliest = Math.max(now() - CATCH_UP_WINDOW_MS, createdAt, lastFiredAt + 1)
      const delivery = listDeliveries(agentId, MAX_SEARCHED_DELIVERIES).find(
        (candidate) =>
          isNews(candidate) && publishedAt(candidate) >= earliest && publishedAt(candidate) < this.#startedAt,
      )
      return delivery ? [{ subscription, delivery }] : []
    })
    for (const { delivery } of missed) {
      log(`[subscription-catch-up] redispatching missed delivery ${delivery.id} for ${delivery.agentId}`)
    }
    void this.#tellEach(missed)
    return missed.length
  }

  /**
   * Each conversation hears of a piece of work once, however often that was wished there. A second "once", which is the newer one,
   * is for the work that comes next.
   */
  async #tellEach(news: { subscription: Subscription; delivery: DeliveryRecord }[]) {
    const told = new Set<string>()
    for (const { subscription, delivery } of news.toReversed()) {
      const { id, connector, accountId, threadKey } = subscription
      const place = JSON.stringify([delivery.id, connector, accountId, threadKey])
      if (this.#isClosed) return
      if (told.has(place)) this.#dependencies.store.touchFired(id, { incrementFires: false })
      else if (await this.#tell(subscription, delivery)) told.add(place)
    }
  }

  /** Answers whether there was something to tell. Never fails: others wait to be told as well. */
  async #tell(subscription: Subscription, delivery: DeliveryRecord): Promise<boolean> {
    const { id } = subscription
    try {
      const startedAt = this.#dependencies.now()
      const text = await this.#write(subscription, delivery)
      const reviewerLatencyMs = this.#dependencies.now() - startedAt
      if (this.#isClosed) return false
      if (text) {
        await this.#push({ subscriptionId: id, delivery, text, reviewerLatencyMs }, 0)
        return true
      }
      if (text === null) {
        this.#dependencies.store.touchFired(id, { incrementFires: false })
        this.#report('subscription-skipped', {
          id,
          agentId: subscription.agentId,
          deliveryId: delivery.id,
          reviewerLatencyMs,
        })
      }
    } catch (error) {
      this.#report('subscription-dispatch-error', { id, error: errorMessage(error) })
    }
    return false
  }

  /** null when it is not worth telling, undefined when nobody could say whether it is. */
  async #write(subscription: Subscription, delivery: DeliveryRecord): Promise<string | null | undefined> {
    const { id, agentId, mode } = subscription
    const agentName = this.#nameOf(agentId)
    try {
      const text = await this.#dependencies.review({ delivery, subscription, agentName })
      if (text || mode === 'when_important') return text
    } catch (failure) {
      if (this.#isClosed) return undefined
      const error = errorMessage(failure)
      this.#dependencies.store.recordFailure(id, `review_failed:${error}`)
      this.#report('subscription-review-failed', { id, agentId, error })
      if (mode === 'when_important') return undefined
    }
    return buildFallbackNotification(delivery, agentName)
  }

  async #push(notice: Notice, retryAttempt: number) {
    const { subscriptionId: id, delivery, text, reviewerLatencyMs } = notice
    const { store, pusherFor } = this.#dependencies
    const subscription = store.get(id)
    if (!subscription?.active) {
      const { agentId } = delivery
      this.#report('subscription-retry-cancelled', { id, agentId, deliveryId: delivery.id, reason: 'inactive' })
      return
    }
    const { connector, accountId, threadKey, sourceMessageId, agentId, mode } = subscription
    const place = { connector, accountId, threadKey, ...(sourceMessageId && { sourceMessageId }) }
    const told = { id, agentId, deliveryId: delivery.id, retryAttempt }
    const answer = await pusherFor(connector)({ ...place, text, agentId, agentName: this.#nameOf(agentId) }).catch(
      (error) => ({ ok: false as const, error: errorMessage(error) }),
    )
    if (answer.ok) {
      this.#recordFired(subscription, delivery)
      this.#report('subscription-fired', { ...told, mode, reviewerLatencyMs, connector })
      return
    }
    if (this.#isClosed) return
    this.#report('subscription-push-failed', { ...told, error: answer.error })
    this.#retryLater(notice, retryAttempt + 1)
    store.recordFailure(id, answer.error)
  }

  /** The user has been told: whatever fails here must not tell it again. */
  #recordFired({ id, mode }: Subscription, { reviewState }: DeliveryRecord) {
    const { store } = this.#dependencies
    const isDone = reviewState !== 'rejected' // its author is mending it
    try {
      store.touchFired(id, { incrementFires: true })
      if (mode === 'once' && isDone && !store.deactivate(id)) this.#report('subscription-once-race-lost', { id })
    } catch (error) {
      this.#report('subscription-dispatch-error', { id, error: errorMessage(error) })
    } finally {
      if (this.#isClosed) store.close()
    }
  }

  #retryLater(notice: Notice, attempt: number) {
    const { subscriptionId: id, delivery } = notice
    const key = `${id}:${delivery.id}`
    if (this.#retries.has(key)) return
    const delayMs = RETRY_DELAYS_MS[Math.min(attempt, RETRY_DELAYS_MS.length) - 1]!
    const told = { id, agentId: delivery.agentId, deliveryId: delivery.id }
    this.#report('subscription-retry-scheduled', { ...told, attempt, delayMs })
    const timer = setTimeout(() => {
      this.#retries.delete(key)
      this.#push(notice, attempt).catch((error) => {
        this.#report('subscription-retry-error', { ...told, error: errorMessage(error), retryAttempt: attempt })
        this.#retryLater(notice, attempt + 1)
      })
    }, delayMs)
    this.#retries.set(key, timer.unref())
  }

  #nameOf(agentId: string): string {
    return this.#dependencies.getAgentName(agentId) || agentId
  }

  #report(event: string, data: object) {
    this.#dependencies.log(`[subscription] ${event} ${JSON.stringify(data)}`)
  }
}

/** What the user has written, and what the app itself has told of earlier work, is no news of the agent. */
function isNews({ sender, reviewState, isNotice }: DeliveryRecord): boolean {
  return sender === 'agent' && reviewState !== 'pending' && !isNotice
}

/** Reviewed work reaches the user when the last reviewer has decided. */
function publishedAt({ timestamp, reviewChain }: DeliveryRecord): number {
  return reviewChain?.at(-1)?.ts ?? timestamp
}
