/**
 * Brings what a device holds into the cloud of an account that has nothing there yet. An upload that was cut short begins
 * again at the next start: whatever arrived already is replaced by itself.
 */
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { readStoredSettings } from '../theme-store.ts'
import { adaptAgent, adaptChat } from './adapt-rows.ts'
import { BATCH_SIZE, type CloudClient } from './cloud-client.ts'
import type { CloudRequests } from './cloud-requests.ts'
import type { SyncMessageRow, SyncResource, SyncRows } from './rows.ts'
import type { OpenStorage } from './waiting-changes.ts'

/**
 * Compared with the version in the stored state: any other number there counts as not begun, so
 * raising this makes a device that had finished probe the cloud again.
 */
const MIGRATION_VERSION = 1
const MAX_CONCURRENT = 5
const MAX_CONVERSATIONS = 10_000

/**
 * After 'probe-unknown' and 'failed' the stored state is not marked as migrated, so a later call
 * tries again. 'done' and 'cloud-populated' are reached only after #finish, and later calls then
 * answer 'already-migrated'.
 */
export type MigrationResult = 'done' | 'anonymous' | 'already-migrated' | 'probe-unknown' | 'cloud-populated' | 'failed'

type Dependencies = {
  requests: CloudRequests
  client: CloudClient
  storage: OpenStorage
  bridge: Pick<
    TarvioBridge,
    | 'syncMigrationStateGet'
    | 'syncMigrationStateSet'
    | 'syncGetAllAgentsForMigration'
    | 'listAgents'
    | 'chatListConversations'
    | 'chatGetMessages'
  >
}

export class FirstUpload {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async runMigrationIfNeeded(): Promise<MigrationResult> {
    const { client, bridge } = this.#dependencies
    if (!client.user?.isSignedIn) return 'anonymous'
    const { id: userId } = client.user
    const state = await bridge.syncMigrationStateGet()
    const hasBegun = state?.version === MIGRATION_VERSION
    if (hasBegun && state.migrated) {
      client.letChatsGo()
      return 'already-migrated'
    }
    // An upload that has begun skips the probe. Its own chats may be in the cloud already, and the
    // probe would take them for another device's data and end the migration halfway.
    if (!hasBegun) {
      const content = await this.cloudHasData(userId)
      if (content === 'unknown') {
        console.warn('[sync:migration] probe returned unknown — skipping migration this boot, will retry')
        return 'probe-unknown'
      }
      if (content === 'populated') {
        await this.#finish()
        client.letChatsGo()
        return 'cloud-populated'
      }
      const { ok } = await this.#begin()
      if (!ok) return 'failed' // cut short now, it would never be completed
    }
    // Must stay behind the probe and the stored beginning. A chat that reached the cloud earlier
    // would make the next probe answer 'populated', and what this device holds would never be
    // uploaded.
    client.letChatsGo()
    try {
      await this.#upload(userId)
    } catch (error) {
      console.warn('[sync:migration] partial failure', errorMessage(error))
      return 'failed'
    }
    await this.#finish()
    return 'done'
  }

  /** Only chats are asked for. */
  async cloudHasData(userId: string): Promise<'populated' | 'empty' | 'unknown'> {
    const reply = await this.#dependencies.requests.getJson(userId, '/sync/chats?since=0&limit=1')
    // A missing or malformed reply must not pass for 'empty', since that would start an upload.
    if (reply?.ok !== true || !Array.isArray(reply.items)) return 'unknown'
    return reply.items.length > 0 ? 'populated' : 'empty'
  }

  #begin() {
    return this.#dependencies.bridge.syncMigrationStateSet({ migrated: false, version: MIGRATION_VERSION })
  }

  #finish() {
    const state = { migrated: true, migratedAt: Date.now(), version: MIGRATION_VERSION }
    return this.#dependencies.bridge.syncMigrationStateSet(state)
  }

  /** Throws at the first request that the cloud did not take, and might take later. */
  async #upload(userId: string) {
    const { bridge } = this.#dependencies
    const conversations = await bridge.chatListConversations(MAX_CONVERSATIONS)
    const chats = conversations.map(({ id, title, createdAt, updatedAt }) =>
      adaptChat({ id, kind: 'dm', ...(title !== null && { title }), createdAt, updatedAt }),
    )
    await this.#sendAll(userId, 'chats', inBatches(chats))
    await this.#sendAll(userId, 'messages', inBatches(this.#readMessages(conversations.map(({ id }) => id))))
    await this.#sendAll(userId, 'agents', inBatches(await this.#listAgents()))
    await this.#uploadSettings(userId)
  }

  /**
   * Five workers draw on one generator. It queues their calls to next, so each batch goes to
   * exactly one worker while up to five requests are under way. With 12 batches, five go out at
   * once and each of the other seven follows when a worker is free.
   */
  async #sendAll<Resource extends SyncResource>(
    userId: string,
    resource: Resource,
    batches: AsyncGenerator<SyncRows[Resource][]>,
  ) {
    const { client } = this.#dependencies
    const work = async () => {
      for (let next = await batches.next(); !next.done; next = await batches.next()) {
        const delivery = await client.sendRows(userId, resource, next.value)
        // Any result other than 'failed' counts as settled, and the worker takes the next batch.
        if (delivery !== 'failed') continue
        await batches.return(undefined) // the other workers end, too
        throw new Error(`the ${resource} did not all arrive`)
      }
    }
    // Rejects at the first error without waiting for the other workers, whose current requests may
    // still be running when the caller goes on.
    await Promise.all(Array.from({ length: MAX_CONCURRENT }, work))
  }

  /** One conversation after the other: all of them may be more than the page can hold. */
  async *#readMessages(conversationIds: string[]): AsyncGenerator<SyncMessageRow> {
    for (const chatId of conversationIds) {
      // A conversation that can't be read is passed over and does not fail the upload.
      const messages = await settle(this.#dependencies.bridge.chatGetMessages(chatId))
      if (!messages.ok) continue
      for (const { id, role, content, timestamp = Date.now() } of messages.value) {
        // Any role other than 'assistant' and 'system' is sent as 'user'.
        yield {
          message_id: id,
          chat_id: chatId,
          sender_kind: role === 'assistant' ? 'agent' : role === 'system' ? 'system' : 'user',
          sender_id: null,
          content: content ?? '',
          attachments: null,
          created_at: timestamp,
          updated_at: timestamp,
          deleted_at: null,
        }
      }
    }
  }

  /** The oldest first, so that each keeps its time in the cloud. */
  async #listAgents(): Promise<AgentSyncRow[]> {
    const { bridge } = this.#dependencies
    const rows = await bridge.syncGetAllAgentsForMigration()
    if (rows.length > 0) return rows.toSorted((one, other) => one.updated_at - other.updated_at)
    const agents = await bridge.listAgents()
    // Used only if the first list is empty. With a time of 0, these rows yield to any version with
    // a later one.
    return agents.map(({ id, name }) => adaptAgent({ id, name: name || id, createdAt: 0, updatedAt: 0 }))
  }

  /** Without a time: whatever a device has chosen since is newer. */
  async #uploadSettings(userId: string) {
    const { client, storage } = this.#dependencies
    const { themeMode, soundEnabled, expandedUI } = readStoredSettings(storage)
    // A value that is missing or of another type is left out: with only themeMode 'dark' stored,
    // the payload is {"themeMode":"dark"}.
    const payload = {
      ...(typeof themeMode === 'string' && { themeMode }),
      ...(typeof soundEnabled === 'boolean' && { soundEnabled }),
      ...(typeof expandedUI === 'boolean' && { expandedUI }),
    }
    const delivery = await client.sendSettings(userId, { settings: JSON.stringify(payload), updated_at: 0 })
    if (delivery === 'failed') throw new Error('the settings did not arrive')
  }
}

/**
 * Takes rows only as batches are asked for, so messages are read while earlier ones are being
 * sent. Ending it early also closes the source it reads from.
 */
async function* inBatches<Row>(rows: Iterable<Row> | AsyncIterable<Row>): AsyncGenerator<Row[]> {
  let batch: Row[] = []
  for await (const row of rows) {
    batch.push(row)
    if (batch.length < BATCH_SIZE) continue
    yield batch
    // A new array, because a worker may still be sending the one just handed out.
    batch = []
  }
  // The remainder, shorter than BATCH_SIZE. Without rows nothing is yielded, and so no request is
  // made.
  if (batch.length > 0) yield batch
}
