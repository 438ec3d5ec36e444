/**
 * The database that the app shares with the messaging daemon: through which services the user can be reached, who may
 * write to Tarvio there, and what was written. The daemon writes it while the app reads.
 */
import type { SQLInputValue } from 'node:sqlite'
import { DatabaseFile } from '../../database-file.ts'

/** The app looks into the file again and again, and stands still while it waits. */
const LOCK_TIMEOUT_MS = 200

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS external_channel_account (
    id TEXT PRIMARY KEY,
    connector TEXT NOT NULL,
    account_id TEXT NOT NULL,
    display_name TEXT,
    status TEXT NOT NULL,
    last_error TEXT,
    last_seen_at INTEGER,
    dm_policy TEXT NOT NULL DEFAULT 'pairing',
    group_policy TEXT NOT NULL DEFAULT 'allowlist',
    require_mention INTEGER NOT NULL DEFAULT 1,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS external_channel_peer (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES external_channel_account(id),
    peer_id TEXT NOT NULL,
    is_group INTEGER NOT NULL,
    display_name TEXT,
    pairing_state TEXT NOT NULL,
    pairing_code_hash TEXT,
    pairing_expires_at INTEGER,
    paired_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_external_peer_account_state ON external_channel_peer(account_id, pairing_state);
  CREATE TABLE IF NOT EXISTS external_channel_message (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    peer_id TEXT NOT NULL,
    thread_key TEXT NOT NULL,
    direction TEXT NOT NULL,
    source_message_id TEXT,
    text TEXT,
    media_json TEXT,
    reply_to_source_id TEXT,
    received_at INTEGER NOT NULL,
    brain_session_id TEXT,
    brain_run_id TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_external_msg_thread ON external_channel_message(account_id, thread_key, received_at);
  CREATE INDEX IF NOT EXISTS idx_external_msg_received ON external_channel_message(received_at);
  CREATE INDEX IF NOT EXISTS idx_external_msg_open ON external_channel_message(account_id, thread_key, direction)
    WHERE brain_session_id IS NULL;`

const ACCOUNT = `id, connector, account_id AS accountId, display_name AS displayName, status, last_error AS lastError,
  last_seen_at AS lastSeenAt, dm_policy AS dmPolicy, group_policy AS groupPolicy, require_mention AS requireMention,
  created_at AS createdAt`
const PEER = `id, account_id AS accountId, peer_id AS peerId, is_group AS isGroup, display_name AS displayName,
  pairing_state AS pairingState, pairing_code_hash AS pairingCodeHash, pairing_expires_at AS pairingExpiresAt,
  paired_at AS pairedAt`
const MESSAGE = `id, account_id AS accountId, peer_id AS peerId, thread_key AS threadKey, direction,
  source_message_id AS sourceMessageId, text, coalesce(media_json, '[]') AS mediaJson,
  reply_to_source_id AS replyToSourceId, received_at AS receivedAt, brain_session_id AS brainSessionId,
  brain_run_id AS brainRunId`

export type ExternalChannelAccount = {
  /** The connector and the account's id there, as in `telegram:default`. */
  id: string
  connector: 'telegram' | 'slack' | 'whatsapp'
  accountId: string
  displayName: string | null
  status: string
  lastError: string | null
  lastSeenAt: number | null
  dmPolicy: string
  groupPolicy: string
  requireMention: boolean
  createdAt: number
}

/** A person or a group that writes to an account. */
export type ExternalChannelPeer = {
  /** The account's id, a colon and the peer's. */
  id: string
  accountId: string
  peerId: string
  isGroup: boolean
  displayName: string | null
  pairingState: 'pending' | 'paired' | 'blocked'
  pairingCodeHash: string | null
  pairingExpiresAt: number | null
  pairedAt: number | null
}

export type ExternalChannelMessage = {
  id: string
  accountId: string
  peerId: string
  /** The conversation that it belongs to. */
  threadKey: string
  direction: string
  sourceMessageId: string | null
  text: string | null
  /** A list of attachments. */
  mediaJson: string
  replyToSourceId: string | null
  receivedAt: number
  /** null while there is something left to do: an answer to find, or one to send. */
  brainSessionId: string | null
  /** What answers it; null until it is handed over. */
  brainRunId: string | null
}

/** The user's people write `in`, and Tarvio answers `out`. */
export type MessageDirection = 'in' | 'out'

type Dependencies = {
  path: string
  now: () => number
  log: (message: string) => void
  lockTimeoutMs?: number
}

export class ExternalChannelStore {
  readonly #file: DatabaseFile
  readonly #now: () => number

  constructor({ path, now, log, lockTimeoutMs = LOCK_TIMEOUT_MS }: Dependencies) {
    this.#now = now
    this.#file = new DatabaseFile({
      locate: () => path,
      createTables: (db) => db.exec(SCHEMA),
      lockTimeoutMs,
      log,
    })
  }

  /** One that is stored already keeps its connector, its id there and the time of its creation. */
  upsertAccount(account: ExternalChannelAccount): void {
    this.#run(
      `INSERT INTO external_channel_account (id, connector, account_id, display_name, status, last_error, last_seen_at,
         dm_policy, group_policy, require_mention, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET display_name = excluded.display_name, status = excluded.status,
         last_error = excluded.last_error, last_seen_at = excluded.last_seen_at, dm_policy = excluded.dm_policy,
         group_policy = excluded.group_policy, require_mention = excluded.require_mention`,
      ...[account.id, account.connector, account.accountId, account.displayName, account.status, account.lastError],
      ...[account.lastSeenAt, account.dmPolicy, account.groupPolicy, Number(account.requireMention), account.createdAt],
    )
  }

  getAccount(id: string): ExternalChannelAccount | null {
    return this.#accounts('WHERE id = ?', id)[0] ?? null
  }

  listAccounts(): ExternalChannelAccount[] {
    return this.#accounts('')
  }

  setAccountStatus(id: string, status: string, lastError: string | null): void {
    this.#run(
      'UPDATE external_channel_account SET status = ?, last_error = ?, last_seen_at = ? WHERE id = ?',
      ...[status, lastError, this.#now(), id],
    )
  }

  /** One that is stored already stays the same person or group. */
  upsertPeer(peer: ExternalChannelPeer): void {
    this.#run(
      `INSERT INTO external_channel_peer (id, account_id, peer_id, is_group, display_name, pairing_state,
         pairing_code_hash, pairing_expires_at, paired_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET display_name = excluded.display_name, pairing_state = excluded.pairing_state,
         pairing_code_hash = excluded.pairing_code_hash, pairing_expires_at = excluded.pairing_expires_at,
         paired_at = excluded.paired_at`,
      ...[peer.id, peer.accountId, peer.peerId, Number(peer.isGroup), peer.displayName, peer.pairingState],
      ...[peer.pairingCodeHash, peer.pairingExpiresAt, peer.pairedAt],
    )
  }

  getPeer(id: string): ExternalChannelPeer | null {
    return this.#peers('WHERE id = ?', id)[0] ?? null
  }

  listPendingPeers(accountId: string): ExternalChannelPeer[] {
    return this.#peers(`WHERE account_id = ? AND pairing_state = 'pending'`, accountId)
  }

  /** Who was paired last comes first, then those whose pairing ends last. */
  listAllPeers(): ExternalChannelPeer[] {
    return this.#peers('ORDER BY paired_at DESC, pairing_expires_at DESC')
  }

  deletePeer(id: string): void {
    this.#run('DELETE FROM external_channel_peer WHERE id = ?', id)
  }

  markPaired(id: string): void {
    this.#run(
      `UPDATE external_channel_peer
       SET pairing_state = 'paired', pairing_code_hash = NULL, pairing_expires_at = NULL, paired_at = ? WHERE id = ?`,
      ...[this.#now(), id],
    )
  }

  markBlocked(id: string): void {
    this.#run(`UPDATE external_channel_peer SET pairing_state = 'blocked' WHERE id = ?`, id)
  }

  insertMessage(message: ExternalChannelMessage): void {
    this.#insertMessage('INSERT', message)
  }

  /** False for one that is stored already: services repeat what was not confirmed in time. */
  insertNewMessage(message: ExternalChannelMessage): boolean {
    return this.#insertMessage('INSERT OR IGNORE', message) > 0
  }

  /** The next one of a conversation that there is something left to do for. */
  nextOpenMessage(accountId: string, threadKey: string, direction: MessageDirection): ExternalChannelMessage | null {
    const [message] = this.#rows(
      `SELECT ${MESSAGE} FROM external_channel_message
       WHERE account_id = ? AND thread_key = ? AND direction = ? AND brain_session_id IS NULL
       ORDER BY received_at, rowid LIMIT 1`,
      ...[accountId, threadKey, direction],
    )
    return (message as ExternalChannelMessage | undefined) ?? null
  }

  listOpenThreads(): { accountId: string; threadKey: string; direction: MessageDirection }[] {
    return this.#rows(
      `SELECT DISTINCT account_id AS accountId, thread_key AS threadKey, direction FROM external_channel_message
       WHERE brain_session_id IS NULL`,
    ) as ReturnType<ExternalChannelStore['listOpenThreads']>
  }

  /** As its writer has changed it, or null when they have deleted it. What was handed over stays. */
  changeWaitingMessage(id: string, text: string | null, mediaJson: string | null = null): void {
    this.#run(
      `UPDATE external_channel_message SET text = ?, media_json = coalesce(?, media_json)
       WHERE id = ? AND brain_run_id IS NULL`,
      ...[text, mediaJson, id],
    )
  }

  getMessageText(id: string): string | null {
    const [row] = this.#rows('SELECT text FROM external_channel_message WHERE id = ?', id)
    return (row?.['text'] as string | null | undefined) ?? null
  }

  /** From now on it may have done something, and must not be carried out again. */
  markHandedOver(id: string, runId: string): void {
    this.#run('UPDATE external_channel_message SET brain_run_id = ? WHERE id = ?', runId, id)
  }

  /** Nothing is left to do for it; `answers` are what is now left to send. */
  closeMessage(id: string, sessionId: string, answers: ExternalChannelMessage[] = []): void {
    this.#file.change(() => {
      for (const answer of answers) this.insertMessage(answer)
      this.#run('UPDATE external_channel_message SET brain_session_id = ? WHERE id = ?', sessionId, id)
    })
  }

  /** A conversation stays in its order also after the clock was set back. */
  #insertMessage(insert: 'INSERT' | 'INSERT OR IGNORE', message: ExternalChannelMessage): number {
    return this.#run(
      `${insert} INTO external_channel_message (id, account_id, peer_id, thread_key, direction, source_message_id, text,
         media_json, reply_to_source_id, received_at, brain_session_id, brain_run_id)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, max(?, coalesce((SELECT max(received_at) FROM external_channel_message
         WHERE account_id = ? AND thread_key = ?), 0)), ?, ?)`,
      ...[message.id, message.accountId, message.peerId, message.threadKey, message.direction],
      ...[message.sourceMessageId, message.text, message.mediaJson, message.replyToSourceId, message.receivedAt],
      ...[message.accountId, message.threadKey, message.brainSessionId, message.brainRunId],
    )
  }

  /** The newest first. */
  listMessages(accountId: string, threadKey: string, limit = 100): ExternalChannelMessage[] {
    return this.#rows(
      `SELECT ${MESSAGE} FROM external_channel_message WHERE account_id = ? AND thread_key = ?
       ORDER BY received_at DESC, rowid DESC LIMIT ?`,
      ...[accountId, threadKey, limit],
    ) as ExternalChannelMessage[]
  }

  /** Of each conversation with one person, the newest message that they have written. */
  listLatest(accountId: string): { threadKey: string; sourceId: string }[] {
    return this.#rows(
      `SELECT thread_key AS threadKey, source_message_id AS sourceId, max(received_at) FROM external_channel_message
       WHERE account_id = ? AND direction = 'in' AND thread_key NOT LIKE '%:%' GROUP BY thread_key`,
      accountId,
    ) as ReturnType<ExternalChannelStore['listLatest']>
  }

  /** 0 while there are no messages. */
  maxReceivedAt(): number {
    const [row] = this.#rows('SELECT coalesce(max(received_at), 0) AS time FROM external_channel_message')
    return row!['time'] as number
  }

  close(): void {
    this.#file.close()
  }

  #accounts(condition: string, ...values: SQLInputValue[]): ExternalChannelAccount[] {
    const rows = this.#rows(`SELECT ${ACCOUNT} FROM external_channel_account ${condition}`, ...values)
    return rows.map((row) => ({ ...row, requireMention: row['requireMention'] === 1 }) as ExternalChannelAccount)
  }

  #peers(condition: string, ...values: SQLInputValue[]): ExternalChannelPeer[] {
    const rows = this.#rows(`SELECT ${PEER} FROM external_channel_peer ${condition}`, ...values)
    return rows.map((row) => ({ ...row, isGroup: row['isGroup'] === 1 }) as ExternalChannelPeer)
  }

  #rows(query: string, ...values: SQLInputValue[]): Record<string, unknown>[] {
    return this.#file.use((db) => db.prepare(query).all(...values)).map((row) => ({ ...row }))
  }

  /** Answers how many rows it has changed. */
  #run(statement: string, ...values: SQLInputValue[]): number {
    return Number(this.#file.use((db) => db.prepare(statement).run(...values)).changes)
  }
}
