/**
 * Sends what changes here to the user's cloud, from where their other computers fetch it. Changes of a moment leave together.
 * Agents and settings wait until they were taken; everything else is sent once, as no other computer would show it.
 */
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import { adaptChat, adaptMessage, adaptRemovedSkill, adaptSkill } from './adapt-rows.ts'
import type { ChatToPush, CloudPush, MessageToPush } from './cloud-push.ts'
import type { CloudRequests, Delivery } from './cloud-requests.ts'
import { keyOf, type SyncMemoryRow, type SyncResource, type SyncRows, type SyncSettingsRecord } from './rows.ts'
import { type OpenStorage, WaitingChanges } from './waiting-changes.ts'

const DEBOUNCE_MS = 500
const SETTINGS_DEBOUNCE_MS = 1_500
export const BATCH_SIZE = 100

type SentOnce = Exclude<SyncResource, 'agents'>
type AnyRow = SyncRows[SentOnce]
/** Whose data the page shows. Until the main process has opened it for their session, nothing of it is sent. */
type User = { id: string; waiting: WaitingChanges; isSignedIn: boolean }

/** Each answers whether it could. */
type TakeOver = Record<'agents' | 'settings', (userId: string) => Promise<boolean>>

export type DeviceHeartbeat = { deviceId: string; platform: string; appVersion: string }

export class CloudClient implements CloudPush {
  readonly #requests: CloudRequests
  readonly #openStorage: OpenStorage
  readonly #batches: Record<SentOnce, Map<string, AnyRow>> = {
    chats: new Map(),
    messages: new Map(),
    skills: new Map(),
    memories: new Map(),
  }
  readonly #timers = new Map<SyncResource | 'settings', ReturnType<typeof setTimeout>>()
  readonly #underWay = new Set<object>()
  #user: User | null = null
  #chatsWait = true
  #isQuiet = false
  #settingsChangedAt = 0
  #takeOver: TakeOver = { agents: async () => true, settings: async () => true }

  constructor(requests: CloudRequests, openStorage: OpenStorage) {
    this.#requests = requests
    this.#openStorage = openStorage
  }

  // ---- the user

  get user(): Readonly<User> | null {
    return this.#user
  }

  /** What another user has left behind is never sent for this one. */
  openUser(userId: string): void {
    if (this.#user?.id === userId) return
    for (const timer of this.#timers.values()) clearTimeout(timer)
    for (const batch of Object.values(this.#batches)) batch.clear()
    this.#chatsWait = true
    const waiting = new WaitingChanges(userId, this.#openStorage)
    this.#settingsChangedAt = waiting.settings?.updated_at ?? 0
    this.#user = { id: userId, waiting, isSignedIn: false }
  }

  signIn(userId: string): void {
    this.openUser(userId)
    this.#user!.isSignedIn = true
    this.#user!.waiting.store()
  }

  // ---- changes

  /** For what the user has not chosen here: what comes from the cloud, and what the app chooses for them. */
  withoutPushing = <Value>(run: () => Value): Value => {
    const before = this.#isQuiet
    this.#isQuiet = true
    try {
      return run()
    } finally {
      this.#isQuiet = before
    }
  }

  pushChat(chat: ChatToPush): void {
    this.#push('chats', adaptChat(chat))
  }

  pushMessage(message: MessageToPush): void {
    this.#push('messages', adaptMessage(message))
  }

  pushSkill(item: MarketplaceItem, isInstalled: boolean): void {
    this.#push('skills', isInstalled ? adaptSkill(item) : adaptRemovedSkill(item))
  }

  pushMemory(row: SyncMemoryRow): void {
    this.#push('memories', row)
  }

  /** At the moment of the change. */
  pushAgent(row: AgentSyncRow): void {
    const { clockLagMs } = this.#requests // what is changed here would seem older than it is
    const updatedAt = clockLagMs > 0 ? Math.max(row.updated_at, Date.now() + clockLagMs) : row.updated_at
    this.#user?.waiting.addAgent({ ...row, updated_at: updatedAt })
    this.#flushSoon('agents')
  }

  pushSettings(payload: object, before: Record<string, unknown>): void {
    if (this.#isQuiet || !this.#user) return
    this.#settingsChangedAt = Math.max(Date.now(), this.#user.waiting.settingsSeenAt + 1)
    const record = { settings: JSON.stringify(payload), updated_at: this.#settingsChangedAt }
    this.#user.waiting.changeSettings(record, before)
    this.#flushSoon('settings', SETTINGS_DEBOUNCE_MS)
  }

  /** Those from the cloud, with what the user has chosen here since; null where they are older than all that. */
  combineSettings(record: SyncSettingsRecord): unknown {
    const { settings, updated_at: updatedAt } = record
    const waiting = this.#user?.waiting
    if (waiting) waiting.settingsSeenAt = updatedAt
    const combined = waiting?.combineSettings(record)
    if (!combined) return updatedAt < this.#settingsChangedAt ? null : JSON.parse(settings)
    this.#settingsChangedAt = Math.max(this.#settingsChangedAt, updatedAt + 1)
    waiting!.settings = { settings: JSON.stringify(combined), updated_at: this.#settingsChangedAt }
    return combined
  }

  /** They wait until it is known whether the cloud is empty: one chat in it would look like a finished upload. */
  letChatsGo(): void {
    this.#chatsWait = false
    this.#flushSoon('chats')
  }

  #push(resource: SentOnce, row: AnyRow) {
    if (this.#isQuiet) return
    const batch = this.#batches[resource]
    const key = keyOf(resource, row)
    const earlier = batch.get(key)
    if (earlier && row.updated_at < earlier.updated_at) return
    batch.set(key, row)
    this.#flushSoon(resource)
  }

  // ---- sending

  /** An agent and the settings are sent whole: what others have changed of them meanwhile has to stand there, too. */
  beforeSending(takeOver: TakeOver): void {
    this.#takeOver = takeOver
  }

  #flushSoon(resource: SyncResource | 'settings', afterMs = DEBOUNCE_MS) {
    clearTimeout(this.#timers.get(resource))
    this.#timers.set(
      resource,
      setTimeout(() => void this.#flush(resource), afterMs),
    )
  }

  async flushAll(): Promise<void> {
    const resources = ['chats', 'messages', 'agents', 'skills', 'memories', 'settings'] as const
    await Promise.all(resources.map((resource) => this.#flush(resource)))
  }

  async #flush(resource: SyncResource | 'settings'): Promise<void> {
    clearTimeout(this.#timers.get(resource))
    if (resource === 'agents') return this.#flushAgents()
    if (resource === 'settings') return this.#flushSettings()
    if (resource === 'chats' && this.#chatsWait) return
    const batch = this.#batches[resource]
    const rows = [...batch.values()]
    batch.clear()
    if (rows.length > 0 && this.#user) await this.sendRows(this.#user.id, resource, rows)
  }

  async #flushAgents() {
    if (!this.#user?.isSignedIn) return
    const { id, waiting } = this.#user
    if (waiting.agents.length === 0 || !(await this.#takeOver.agents(id))) return
    const rows = waiting.agents.filter((row) => !this.#underWay.has(row))
    for (const row of rows) this.#underWay.add(row)
    // A thousand at once would take a slow line too long, each time anew.
    for (let start = 0; start < rows.length; start += BATCH_SIZE) {
      const batch = rows.slice(start, start + BATCH_SIZE)
      // Another may have been taken since they were changed, and the cloud passes over what seems older than that.
      const now = Date.now() + Math.max(0, this.#requests.clockLagMs)
      const latest = batch.map((row) => ({ ...row, updated_at: Math.max(row.updated_at, now) }))
      if ((await this.sendRows(id, 'agents', latest)) === 'failed') break
      waiting.removeAgents(batch)
    }
    for (const row of rows) this.#underWay.delete(row)
  }

  async #flushSettings() {
    if (!this.#user?.isSignedIn) return
    const { id, waiting } = this.#user
    if (!waiting.settings || !(await this.#takeOver.settings(id))) return
    const record = waiting.settings
    if (!record || this.#underWay.has(record)) return
    this.#underWay.add(record)
    const delivery = await this.sendSettings(id, record)
    if (delivery !== 'failed' && waiting.settings === record) waiting.settings = null
    this.#underWay.delete(record)
  }

  /** In requests of their own. The user is the one whose rows they are, who may have left meanwhile. */
  async sendRows<Resource extends SyncResource>(
    userId: string,
    resource: Resource,
    items: SyncRows[Resource][],
  ): Promise<Delivery> {
    const waiting = this.#user?.waiting
    const delivery = await this.#send(userId, 'POST', `/sync/${resource}`, { items }, resource)
    if (resource !== 'agents') return delivery
    if (delivery === 'accepted') await waiting?.noteSent(items as AgentSyncRow[])
    if (delivery !== 'refused' || items.length < 2) return delivery
    // One that the cloud does not take keeps no other away.
    const middle = Math.ceil(items.length / 2)
    const first = await this.sendRows(userId, resource, items.slice(0, middle))
    return first === 'failed' ? first : this.sendRows(userId, resource, items.slice(middle))
  }

  sendSettings(userId: string, record: SyncSettingsRecord): Promise<Delivery> {
    return this.#send(userId, 'PUT', '/sync/settings', record, 'settings')
  }

  /** What waits goes along. */
  async sendHeartbeat(userId: string, heartbeat: DeviceHeartbeat): Promise<void> {
    await Promise.all([
      this.#send(userId, 'POST', '/sync/devices/heartbeat', heartbeat, 'devices'),
      this.#flushAgents(),
      this.#flushSettings(),
    ])
  }

  async #send(userId: string, method: 'POST' | 'PUT', path: string, body: object, label: string): Promise<Delivery> {
    if (this.#user?.id !== userId || !this.#user.isSignedIn) return 'failed'
    return this.#requests.send(userId, method, path, body, label)
  }
}
