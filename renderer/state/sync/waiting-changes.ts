/**
 * A user's changes of agents and settings that the cloud has not taken yet. They outlive the page, and so get there also after
 * an outage or when the app ends at once. Of an agent that was changed elsewhere meanwhile, they change only what they are about.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText, mapOf } from '../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import { combineAgentRows, digestAgentRow, joinDigests } from './agent-parts.ts'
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
  /** By agent, the digest of what this device has last sent or taken over: what differs from it was changed since. */
  readonly #shared: Map<string, string>
  #settings: SyncSettingsRecord | null
  #settingsSeenAt: number
  /** What those that wait were before, by name. The others only go along. */
  #settingsBefore: Record<string, unknown>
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
    const { agents, shared, settings, settingsSeenAt, settingsBefore } = stored ?? {}
    const rows = Array.isArray(agents) ? agents.filter(isAgentRow) : []
    this.#agents = new Map(rows.map((row) => [row.agent_id, row]))
    this.#shared = new Map(Object.entries(isDigests(shared) ? shared : {}))
    this.#settings = isSettingsRecord(settings) ? settings : null
    this.#settingsSeenAt = isNumber(settingsSeenAt) ? settingsSeenAt : 0
    this.#settingsBefore = isRecord(settingsBefore) ? settingsBefore : {}
  }

  get isStored(): boolean {
    return this.#isStored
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

  async noteSent(rows: AgentSyncRow[]): Promise<void> {
    const digests = await Promise.all(rows.map(digestAgentRow))
    for (const [index, { agent_id: id }] of rows.entries()) {
      const [before, here = before] = this.#shared.get(id)?.split('|') ?? []
      this.#shared.set(id, joinDigests(digests[index]!, before ?? '', here ?? ''))
    }
    this.#write()
  }

  /** The cloud sends back what it was sent, with another time. */
  async wasSentFromHere(row: AgentSyncRow): Promise<boolean> {
    return this.#shared.get(row.agent_id)?.split('|')[0] === (await digestAgentRow(row))
  }

  /** What the row makes of the agent, with what was changed here since; null where that takes the row's place. */
  async combine(row: AgentSyncRow, wasSentFromHere: boolean): Promise<AgentSyncRow | null> {
    const waiting = this.#agents.get(row.agent_id)
    if (wasSentFromHere) return waiting ? null : row
    const shared = this.#shared.get(row.agent_id)
    // Nothing that was done here is missing in it, whatever the clocks say.
    if (shared && !waiting) return { ...row, updated_at: Math.max(row.updated_at || 0, Date.now()) }
    if (shared && waiting && !waiting.deleted_at && !row.deleted_at) return combineAgentRows(waiting, row, shared)
    return waiting && !(waiting.updated_at < row.updated_at) ? null : row
  }

  /** The agent is here as the two were combined, and would now be sent as `stored`. What is not in the row goes on waiting. */
  async noteTaken(row: AgentSyncRow, combined: AgentSyncRow, stored: AgentSyncRow): Promise<void> {
    const { agent_id: id } = row
    const [inCloud, wanted, here] = await Promise.all([row, combined, stored].map(digestAgentRow))
    this.#shared.set(id, joinDigests(inCloud!, wanted!, here!))
    const waiting = this.#agents.get(id)
    if (waiting && waiting.updated_at <= combined.updated_at) {
      if (wanted === inCloud) this.#agents.delete(id)
      else this.#agents.set(id, combined)
    }
    this.#write()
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

  changeSettings(record: SyncSettingsRecord, before: Record<string, unknown>): void {
    this.#settingsBefore = { ...before, ...(this.#settings && this.#settingsBefore) }
    this.settings = record
  }

  /** The cloud's, with those that were changed here; null where none wait. Of one that both have changed, the later counts. */
  combineSettings({ settings, updated_at: updatedAt }: SyncSettingsRecord): Record<string, unknown> | null {
    const [own, others]: unknown[] = [this.#settings?.settings ?? 'null', settings].map((text) => JSON.parse(text))
    if (!isRecord(own) || !isRecord(others)) return null
    const othersExtra = isRecord(others.extra) ? others.extra : {}
    const isOwnLater = this.#settings!.updated_at >= updatedAt
    // The cloud's may lack what nobody has changed yet.
    const known: Record<string, unknown> = { ...this.#settingsBefore, ...others, ...othersExtra }
    const isOwn = (name: string) =>
      name in this.#settingsBefore && (isOwnLater || known[name] === this.#settingsBefore[name])
    const pick = (choices: unknown) => Object.fromEntries(Object.entries(choices ?? {}).filter(([name]) => isOwn(name)))
    return { ...others, ...pick(own), extra: { ...othersExtra, ...pick(own.extra) } }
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
        shared: Object.fromEntries(this.#shared),
        settings: this.#settings,
        settingsSeenAt: this.#settingsSeenAt,
        settingsBefore: this.#settingsBefore,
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
