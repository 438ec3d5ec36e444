/** Fetches what the user's other computers have changed since this one last looked, and puts it into the app. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { type Check, isNumber } from '../../../window-bridge/shapes.ts'
import type { AgentSyncRow, SyncKind } from '../../../window-bridge/sync.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { ChannelStore } from '../../channels/channel-store.ts'
import type { SessionStore } from '../session-store.ts'
import type { CloudClient } from './cloud-client.ts'
import type { CloudRequests } from './cloud-requests.ts'
import {
  isAgentRow,
  isChatRow,
  isMemoryRow,
  isSettingsRecord,
  isSkillRow,
  type SyncChatRow,
  type SyncMemoryRow,
  type SyncResource,
  type SyncSettingsRecord,
  type SyncSkillRow,
} from './rows.ts'
import type { SettingsSync } from './settings-sync.ts'

type Dependencies = {
  requests: CloudRequests
  client: CloudClient
  settings: SettingsSync
  channels: ChannelStore
  sessions: SessionStore
  /** Called when others have changed some. */
  agentsChanged: () => void
  bridge: Pick<
    TarvioBridge,
    'syncStateGetAllLastSeen' | 'syncStateSetLastSeen' | 'syncApplyAgent' | 'syncApplyMemory' | 'chatSaveConversation'
  >
}

/**
 * A mark per resource, the largest `updated_at` seen so far, is read from the bridge, sent as
 * `since` and moved on only after a complete pull. The pulls of different resources share no page
 * and no mark, so one that ends early leaves the marks of the others alone.
 */
export class CloudPull {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Messages stay in the cloud: nothing would show them here. */
  async pullAll(userId: string): Promise<void> {
    const lastSeen = await this.#dependencies.bridge.syncStateGetAllLastSeen()
    // The check runs before `apply`, so the apply methods get only rows of the right shape.
    // `#pullResource` itself sees the page as it came.
    const pull = <Row>(resource: SyncResource & SyncKind, isRow: Check<Row>, apply: (rows: Row[]) => unknown) =>
      this.#pullResource(userId, resource, lastSeen[resource] ?? 0, (items) => apply(items.filter(isRow)))
    await Promise.all([
      pull('chats', isChatRow, (rows) => this.#applyChats(rows)),
      this.pullAgents(userId),
      pull('skills', isSkillRow, (rows) => this.#applySkills(rows)),
      pull('memories', isMemoryRow, (rows) => this.#applyMemories(rows)),
      this.pullSettings(userId, (record) => this.#dependencies.settings.applySettings(record)),
    ])
  }

  /**
   * Reads the mark anew instead of taking it from the caller, because an earlier pull may have
   * moved it. Without a mark, 0 asks for all agents.
   */
  async pullAgents(userId: string): Promise<boolean> {
    const { agents = 0 } = await this.#dependencies.bridge.syncStateGetAllLastSeen()
    return this.#pullResource(userId, 'agents', agents, (rows) => this.#applyAgents(rows.filter(isAgentRow)))
  }

  /** Answers whether all pages came. Until they were stored, too, nothing counts as seen: the next start asks again. */
  async #pullResource(
    userId: string,
    resource: SyncResource & SyncKind,
    since: number,
    apply: (items: unknown[]) => unknown,
  ): Promise<boolean> {
    const { requests, client, bridge } = this.#dependencies
    let newest = since
    let isStored = true
    for await (const items of requests.readPages(userId, resource, since)) {
      // The user may have changed while a page was on its way, so this is checked before anything
      // is applied. What earlier pages brought stays applied, but the mark does not move and they
      // will come again.
      if (!items || client.user?.id !== userId) return false
      try {
        await apply(items)
      } catch (error) {
        // The loop goes on after a failure, so later pages still reach the app. Only the mark is
        // held back.
        isStored = false
        console.warn(`[sync] applying ${resource} pulled rows failed`, errorMessage(error))
      }
      // Looks at the raw items, also those that the check has dropped. Otherwise a malformed row
      // at the end would be fetched again at each start. With `since` 2 and items of 3 and "9",
      // the mark becomes 3, as text does not count.
      for (const item of items) {
        const updatedAt = (item as { updated_at?: unknown } | null)?.updated_at
        if (isNumber(updatedAt) && updatedAt > newest) newest = updatedAt
      }
    }
    if (isStored && newest > since) await bridge.syncStateSetLastSeen(resource, newest)
    return true
  }

  /**
   * Settings are one record without a mark, fetched whole each time. The answer is true as soon as
   * the cloud has replied, even if there was no usable record or applying it threw.
   */
  async pullSettings(userId: string, apply: (record: SyncSettingsRecord) => unknown): Promise<boolean> {
    const reply = await this.#dependencies.requests.getJson(userId, '/sync/settings')
    if (reply?.ok !== true) return false
    if (!isSettingsRecord(reply.item)) return true
    try {
      apply(reply.item)
    } catch (error) {
      console.warn('[sync] applying settings failed', errorMessage(error))
    }
    return true
  }

  async #applyChats(rows: SyncChatRow[]) {
    const { client, channels, bridge } = this.#dependencies
    const channelRows = rows.filter(({ chat_id: id }) => id.startsWith('channel:'))
    // The channel store hands its changes to this same client, so without the wrapper the rows
    // would go straight back to the cloud. Deleted channels are passed on too, unlike deleted
    // direct chats below.
    if (channelRows.length > 0) client.withoutPushing(() => channels.getState().upsertFromCloud(channelRows))
    const direct = rows.filter(({ chat_id: id, deleted_at: deletedAt }) => id.startsWith('dm:') && deletedAt == null)
    for (const { chat_id: id, title, created_at: createdAt, updated_at: changedAt } of direct) {
      const updatedAt = isNumber(changedAt) ? changedAt : createdAt
      await bridge.chatSaveConversation({ id, title: title ?? '', model: null, createdAt, updatedAt })
    }
  }

  /** One after the other, so that many of them leave the main process time for the user. */
  async #applyAgents(rows: AgentSyncRow[]) {
    const { client, requests, bridge, agentsChanged } = this.#dependencies
    // Where this computer's clock is ahead, all that was changed here would seem newer than what others have changed since.
    const leadMs = Math.max(0, -requests.clockLagMs)
    let isNews = false
    let refused = 0
    for (const given of rows) {
      // With `clockLagMs` at -3600000, a row of time T is compared as T + 3600000. The shift is
      // made on a copy, so the mark in `#pullResource` keeps the cloud's own time.
      const row = leadMs > 0 && isNumber(given.updated_at) ? { ...given, updated_at: given.updated_at + leadMs } : given
      // Read again for each row, since the user can change during the awaits of the row before.
      const waiting = client.user?.waiting
      if (!waiting) continue
      const wasSentFromHere = await waiting.wasSentFromHere(row)
      const combined = await waiting.combine(row, wasSentFromHere)
      if (!combined) continue
      const { ok, agent } = await bridge.syncApplyAgent(combined, wasSentFromHere)
      if (!ok) refused++ // as on a full disk
      // A row that this computer sent itself is stored but is no news, so it does not set off
      // `agentsChanged`.
      if (!ok || wasSentFromHere) continue
      await waiting.noteTaken(row, combined, agent ?? combined)
      isNews = true
    }
    // Comes before the throw, so that the agents which were stored show even when others were
    // refused.
    if (isNews) agentsChanged()
    // The error is what tells `#pullResource` to leave the mark where it was.
    if (refused > 0) throw new Error(`${refused} could not be stored`)
  }

  #applySkills(rows: SyncSkillRow[]) {
    const { sessions } = this.#dependencies
    // Skills are only added here: a row that is disabled or deleted is passed over and removes no
    // name.
    const installed = rows.filter(({ enabled, deleted_at: deletedAt }) => enabled === 1 && deletedAt == null)
    const known = sessions.getState().marketplaceInstalledNames
    const names = [...new Set([...known, ...installed.map(({ skill_id: id }) => id)])]
    if (names.length > known.length) sessions.setState({ marketplaceInstalledNames: names })
  }

  async #applyMemories(rows: SyncMemoryRow[]) {
    for (const row of rows) await this.#dependencies.bridge.syncApplyMemory(row)
  }
}
