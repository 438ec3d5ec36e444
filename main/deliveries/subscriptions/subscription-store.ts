/** Who wants to hear of which agent's work, and where the answer goes. */
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import type { Subscription } from '../../../window-bridge/subscriptions.ts'
import { DatabaseFile } from '../../database-file.ts'

const MAX_ERROR_LENGTH = 500

/**
 * Leaves a table that exists already as it is, so a column added here also needs a step in
 * createTables to reach older files. The CHECK likewise holds only for tables created with it.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS subscriptions (
    id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    user_intent TEXT NOT NULL,
    mode TEXT NOT NULL CHECK (mode IN ('once', 'always', 'when_important')),
    connector TEXT NOT NULL,
    account_id TEXT NOT NULL,
    thread_key TEXT NOT NULL,
    source_message_id TEXT,
    created_at INTEGER NOT NULL,
    fires_count INTEGER NOT NULL DEFAULT 0,
    last_fired_at INTEGER,
    last_error TEXT,
    last_error_at INTEGER,
    active INTEGER NOT NULL DEFAULT 1
  );
  CREATE INDEX IF NOT EXISTS idx_subscriptions_active_by_agent ON subscriptions (active, agent_id);`

/**
 * The aliases have to match the field names of Subscription: rows are cast to that type without a
 * check.
 */
const SUBSCRIPTION = `id, agent_id AS agentId, user_intent AS userIntent, mode, connector, account_id AS accountId,
  thread_key AS threadKey, source_message_id AS sourceMessageId, created_at AS createdAt, fires_count AS firesCount,
  last_fired_at AS lastFiredAt, last_error AS lastError, last_error_at AS lastErrorAt, active`

export type NewSubscription = Pick<
  Subscription,
  'agentId' | 'userIntent' | 'mode' | 'connector' | 'accountId' | 'threadKey'
> & { sourceMessageId?: string | undefined }

type Dependencies = { path: string; now: () => number; log: (message: string) => void }

export class SubscriptionStore {
  readonly #file: DatabaseFile
  readonly #now: () => number

  constructor({ path, now, log }: Dependencies) {
    this.#file = new DatabaseFile({ locate: () => path, createTables, log })
    this.#now = now
    this.#file.open()
  }

  create(input: NewSubscription): Subscription {
    const id = crypto.randomUUID()
    const { agentId, userIntent, mode, connector, accountId, threadKey, sourceMessageId = null } = input
    this.#run(
      `INSERT INTO subscriptions (id, agent_id, user_intent, mode, connector, account_id, thread_key,
         source_message_id, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[id, agentId, userIntent, mode, connector, accountId, threadKey, sourceMessageId, this.#now()],
    )
    // Read back rather than put together from the input, so that the defaults of the table
    // (active, no fires yet) are in the answer.
    return this.get(id)!
  }

  /** The newest first. */
  listActive(agentId: string | null = null): Subscription[] {
    // With null, coalesce compares agent_id with itself and lets all agents through. rowid settles
    // the order of subscriptions made in the same millisecond; the service relies on it to serve
    // the older "once" first.
    return this.#select(
      'WHERE active = 1 AND agent_id = coalesce(?, agent_id) ORDER BY created_at DESC, rowid DESC',
      agentId,
    )
  }

  get(id: string): Subscription | null {
    return this.#select('WHERE id = ?', id)[0] ?? null
  }

  /** Answers whether it was active until now. */
  deactivate(id: string): boolean {
    // The condition on active makes a second call change no row, so only one caller learns that it
    // ended the subscription.
    return this.#run('UPDATE subscriptions SET active = 0 WHERE id = ? AND active = 1', id) > 0
  }

  /** The user was told, or there was nothing worth telling. */
  touchFired(id: string, { incrementFires }: { incrementFires: boolean }): void {
    // last_fired_at is also the mark from which the catch-up searches, so it moves when nothing
    // was sent too. Any earlier error is cleared with it.
    this.#run(
      `UPDATE subscriptions SET last_fired_at = ?, last_error = NULL, last_error_at = NULL,
         fires_count = fires_count + ? WHERE id = ?`,
      ...[this.#now(), incrementFires ? 1 : 0, id],
    )
  }

  recordFailure(id: string, error: string): void {
    // Leaves last_fired_at alone: a delivery that did not get through can still be found by the
    // catch-up after a restart.
    const text = error.slice(0, MAX_ERROR_LENGTH)
    this.#run('UPDATE subscriptions SET last_error = ?, last_error_at = ? WHERE id = ?', text, this.#now(), id)
  }

  close(): void {
    this.#file.close()
  }

  #run(sql: string, ...values: SQLInputValue[]): number {
    return this.#file.use((db) => Number(db.prepare(sql).run(...values).changes))
  }

  /**
   * The condition becomes part of the SQL, so callers pass fixed text there and hand over values
   * through the placeholders.
   */
  #select(where: string, ...values: SQLInputValue[]): Subscription[] {
    const rows = this.#file.use((db) => db.prepare(`SELECT ${SUBSCRIPTION} FROM subscriptions ${where}`).all(...values))
    return rows.map((row) => {
      // NULL columns are left out, so an optional field such as lastError is absent instead of
      // null. active comes as 0 or 1 and is made a boolean.
      const filled = Object.entries(row).filter(([, value]) => value !== null)
      return { ...Object.fromEntries(filled), active: row['active'] === 1 } as Subscription
    })
  }
}

function createTables(db: DatabaseSync): void {
  db.exec(SCHEMA)
  // Read after the schema has run: a new table has both columns already, an older one gets them
  // here, empty, and keeps its rows.
  const columns = db.prepare('SELECT name FROM pragma_table_info(?)').all('subscriptions')
  const isMissing = (name: string) => !columns.some((column) => column['name'] === name)
  if (isMissing('last_error')) db.exec('ALTER TABLE subscriptions ADD COLUMN last_error TEXT')
  if (isMissing('last_error_at')) db.exec('ALTER TABLE subscriptions ADD COLUMN last_error_at INTEGER')
}
