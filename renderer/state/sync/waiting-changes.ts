/**
 * A user's changes of agents and settings that the cloud has not taken yet. They outlive the page, and so get there also after
 * an outage or when the app ends at once.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText, mapOf } from '../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import { isAgentRow, isSettingsRecord, type SyncSettingsRecord } from './rows.ts'

export const WAITING_KEY = 'tarvio-sync-waiting'
/** Writing may take this part of the time: all is written at each change, and a thousand agents may change together. */
const MAX_SHARE_OF_TIME = 1 / 10
/** A few changes are safe at once, whenever the app ends. */
const BURST_MS = 1_000

/** Opened at each use, because a page may be refused its local storage. */
export type OpenStorage = () => Pick<Storage, 'getItem' | 'setItem'>

export class WaitingChanges {
  readonly #openStorage: OpenStorage
  readonly #key: string
  readonly #agents: Map<string, AgentSyncRow>
  /** By agent, what this device has sent of it last: the cloud sends it back with another time. */
  readonly #sent: Map<string, string>
  #settings: SyncSettingsRecord | null
  #settingsSeenAt: number
  /** Only a user whom the cloud knows has changes that get there one day. */
  #isStored: boolean
  #hasComplained = false
  #paidUntil = 0
  #nextWrite: ReturnType<typeof setTimeout> | undefined

  constructor(userId: string, openStorage: OpenStorage) {
    this.#openStorage = openStorage
    this.#key = `${WAITING_KEY}:${userId}`
    const stored = this.#read()
    this.#isStored = stored !== null
    const { agents, sent, settings, settingsSeenAt } = stored ?? {}
    const rows = Array.isArray(agents) ? agents.filter(isAgentRow) : []
    this.#agents = new Map(rows.map((row) => [row.agent_id, row]))
    this.#sent = new Map(Object.entries(isDigests(sent) ? sent : {}))
    this.#settings = isSettingsRecord(settings) ? settings : null
    this.#settingsSeenAt = isNumber(settingsSeenAt) ? settingsSeenAt : 0
  }

  /** From now on also what has waited in memory alone. */
  store(): void {
    if (this.#isStored) return
    this.#isStored = true
    this.#write()
  }

  get agents(): AgentSyncRow[] {
    return [...this.#agents.values()]
  }

  addAgent(row: AgentSyncRow): void {
    const waiting = this.#agents.get(row.agent_id)
    if (waiting && row.updated_at < waiting.updated_at) return
    this.#agents.set(row.agent_id, row)
    this.#write()
  }

  /** They need not be sent again. */
  removeAgents(rows: AgentSyncRow[]): void {
    for (const row of rows) if (this.#agents.get(row.agent_id) === row) this.#agents.delete(row.agent_id)
    this.#write()
  }

  /** Whether what waits here will take this row's place in the cloud. */
  outdates({ agent_id: id, updated_at: updatedAt }: AgentSyncRow): boolean {
    const waiting = this.#agents.get(id)
    return waiting !== undefined && !(waiting.updated_at < updatedAt)
  }

  async noteSent(rows: AgentSyncRow[]): Promise<void> {
    const digests = await Promise.all(rows.map(digestOf))
    for (const [index, { agent_id: id }] of rows.entries()) this.#sent.set(id, digests[index]!)
    this.#write()
  }

  async wasSentFromHere(row: AgentSyncRow): Promise<boolean> {
    return this.#sent.get(row.agent_id) === (await digestOf(row))
  }

  /** Somebody else has changed it since. Were it changed back there, that would be news. */
  forgetAgent(row: AgentSyncRow): void {
    const { agent_id: id } = row
    const wasWaiting = !this.outdates(row) && this.#agents.delete(id)
    if (this.#sent.delete(id) || wasWaiting) this.#write()
  }

  get settings(): SyncSettingsRecord | null {
    return this.#settings
  }

  set settings(record: SyncSettingsRecord | null) {
    this.#settings = record
    this.#write()
  }

  /** Of the newest ones that came from the cloud. What the user chooses now follows them, also where the clock is behind. */
  get settingsSeenAt(): number {
    return this.#settingsSeenAt
  }

  set settingsSeenAt(time: number) {
    if (time <= this.#settingsSeenAt) return
    this.#settingsSeenAt = time
    this.#write()
  }

  #read(): Record<string, unknown> | null {
    try {
      const text = this.#openStorage().getItem(this.#key)
      const stored: unknown = text === null ? null : JSON.parse(text)
      return isRecord(stored) ? stored : text === null ? null : {}
    } catch (error) {
      this.#complain(error)
      return {}
    }
  }

  #write() {
    if (!this.#isStored || this.#nextWrite !== undefined) return
    const startedAt = performance.now()
    const waitMs = this.#paidUntil - BURST_MS - startedAt
    if (waitMs > 0) {
      this.#nextWrite = setTimeout(() => {
        this.#nextWrite = undefined
        this.#write()
      }, waitMs)
      return
    }
    this.#writeNow()
    const cost = performance.now() - startedAt
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + cost / MAX_SHARE_OF_TIME
  }

  #writeNow() {
    try {
      const stored = {
        agents: this.agents,
        sent: Object.fromEntries(this.#sent),
        settings: this.#settings,
        settingsSeenAt: this.#settingsSeenAt,
      }
      this.#openStorage().setItem(this.#key, JSON.stringify(stored))
    } catch (error) {
      this.#complain(error)
    }
  }

  /** Once: the changes then wait as long as the page lives. */
  #complain(error: unknown) {
    if (!this.#hasComplained) console.warn('[sync] changes are not kept for the next start', errorMessage(error))
    this.#hasComplained = true
  }
}

const isDigests = mapOf(isText, isText)

/** Of all but its times. */
async function digestOf(row: AgentSyncRow): Promise<string> {
  const { name, role, system_prompt: prompt, model, permissions, config, deleted_at: deletedAt } = row
  const content = [name, role, prompt, model, permissions, config, deletedAt]
  const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(content)))
  return btoa(String.fromCharCode(...new Uint8Array(bytes)))
}
