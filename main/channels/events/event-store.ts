/** The latest of what agents have told each other, so that the pages can look it up. */
import type { DatabaseSync } from 'node:sqlite'
import type { AgentBusEvent } from '../../../window-bridge/agent-events.ts'
import { DatabaseFile } from '../../database-file.ts'

/**
 * Pruning at every insert would be slow, so within one store a sender can reach 1,000 + 499 rows
 * before the next pruning.
 */
const PRUNE_EVERY_INSERTS = 500
const MAX_EVENTS_PER_SENDER = 1_000
/** Whichever of these an event has first is what it says. */
const CONTENT_FIELDS = ['content', 'result', 'error', 'description', 'reason', 'dataKey'] as const

/**
 * Runs on files that exist already too, hence IF NOT EXISTS. There is no column for a channel, so
 * events that need one cannot be rebuilt from their rows.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS events (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    from_agent_id TEXT NOT NULL,
    to_agent_id TEXT,
    department_id TEXT,
    task_id TEXT,
    content TEXT,
    timestamp INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_events_from ON events(from_agent_id, timestamp DESC);
  CREATE INDEX IF NOT EXISTS idx_events_to ON events(to_agent_id, timestamp DESC);
  CREATE INDEX IF NOT EXISTS idx_events_dept ON events(department_id, timestamp DESC);
  CREATE INDEX IF NOT EXISTS idx_events_ts ON events(timestamp DESC);`

type EventRow = {
  id: string
  type: AgentBusEvent['type']
  from_agent_id: string
  to_agent_id: string | null
  department_id: string | null
  task_id: string | null
  content: string | null
  timestamp: number
}

export class EventStore {
  readonly #file: DatabaseFile
  readonly #log: (message: string) => void
  /**
   * Counts in memory only, so a new store begins at 0 whatever the file holds.
   */
  #insertsSinceLastPrune = 0

  constructor(path: string, log: (message: string) => void) {
    this.#log = log
    this.#file = new DatabaseFile({ locate: () => path, createTables: (db) => db.exec(SCHEMA), log })
  }

  /**
   * Throws when the row cannot be written, and the bus catches that. A failed pruning does not
   * throw, as the row is stored by then.
   */
  insert(event: AgentBusEvent): void {
    const fields: Partial<Record<string, unknown>> = event
    // The field's name is not stored: a `task.completed` with the result "Late" puts "Late" into
    // `content`, and `eventFrom` finds the name again by the type.
    const contentField = CONTENT_FIELDS.find((field) => field in event)
    this.#file.use((db) =>
      db
        .prepare(
          `INSERT INTO events (id, type, from_agent_id, to_agent_id, department_id, task_id, content, timestamp)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          event.id,
          event.type,
          event.fromAgentId,
          text(fields['toAgentId']),
          text(fields['departmentId']),
          text(fields['taskId']),
          contentField ? text(fields[contentField]) : null,
          event.timestamp,
        ),
    )
    // Reached only after a successful insert, so failed ones do not bring the pruning nearer.
    this.#insertsSinceLastPrune++
    if (this.#insertsSinceLastPrune >= PRUNE_EVERY_INSERTS) this.#prune()
  }

  /** What the agent has sent and received, the newest first. Mentions in channels take places but are left out. */
  getHistory(agentId: string, limit: number): AgentBusEvent[] {
    // Each half follows an index; the newest of both are among the newest of each.
    const newest = (column: string) =>
      `SELECT * FROM (SELECT *, rowid AS place FROM events WHERE ${column} = ? ORDER BY timestamp DESC, rowid DESC LIMIT ?)`
    // UNION drops the second copy of an event that an agent sent to itself. `place` carries the
    // rowid out of the inner queries, to order events of the same millisecond.
    return this.#read(
      `${newest('from_agent_id')} UNION ${newest('to_agent_id')} ORDER BY timestamp DESC, place DESC LIMIT ?`,
      ...[agentId, limit, agentId, limit, limit],
    )
  }

  /**
   * SQLite takes a negative limit as none at all, so callers must keep it at 0 or above.
   */
  getRecent(limit: number): AgentBusEvent[] {
    return this.#read('SELECT * FROM events ORDER BY timestamp DESC, rowid DESC LIMIT ?', limit)
  }

  close(): void {
    this.#file.close()
  }

  /**
   * Rows that `eventFrom` cannot turn into an event are dropped after the query's limit, so the
   * list may be shorter than asked for.
   */
  #read(query: string, ...values: (string | number)[]): AgentBusEvent[] {
    const rows = this.#file.use((db) => db.prepare(query).all(...values)) as unknown as EventRow[]
    return rows.flatMap((row) => eventFrom(row) ?? [])
  }

  #prune() {
    // Set back before the attempt, so that a failing pruning is tried again after 500 more inserts
    // and not at each one.
    this.#insertsSinceLastPrune = 0
    try {
      this.#file.change(pruneEachSender)
    } catch (error) {
      this.#log(`[agent-event-bus] prune failed: ${error}`)
    }
  }
}

/**
 * Also turns a missing field into null, since `node:sqlite` refuses to bind undefined.
 */
const text = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/** One sender after the other, by its index: all at once takes fifteen times as long. */
function pruneEachSender(db: DatabaseSync): void {
  // `min` gives a row even when no sender is left, with null in it, which ends the loop below.
  const nextSender = db.prepare('SELECT min(from_agent_id) AS sender FROM events WHERE from_agent_id > ?')
  // SQLite allows OFFSET only behind a LIMIT, and -1 means no limit. Of 1,499 rows the newest
  // 1,000 are skipped and 499 deleted.
  const remove = db.prepare(`
    DELETE FROM events WHERE rowid IN (
      SELECT rowid FROM events WHERE from_agent_id = ? ORDER BY timestamp DESC LIMIT -1 OFFSET ?
    )`)
  let sender = nextSender.get('')!['sender'] as string | null
  while (sender !== null) {
    remove.run(sender, MAX_EVENTS_PER_SENDER)
    sender = nextSender.get(sender)!['sender'] as string | null
  }
}

/**
 * The reverse of `insert`: the type decides which field gets the stored content back. A type
 * without a case here, such as `channel.message`, gives null and so never appears in a list.
 */
function eventFrom(row: EventRow): AgentBusEvent | null {
  const { id, type, from_agent_id: fromAgentId, to_agent_id: toAgentId, department_id: departmentId, timestamp } = row
  const stamp = { id, fromAgentId, timestamp }
  const content = row.content ?? ''
  const taskId = row.task_id ?? ''
  switch (type) {
    case 'task.completed':
      return { ...stamp, type, taskId, result: content }
    case 'task.failed':
      return { ...stamp, type, taskId, error: content }
    case 'help.needed':
      return { ...stamp, type, description: content }
    case 'data.available':
      return { ...stamp, type, dataKey: content }
    // These types must name whom they are for, so a row without that is left out instead of
    // getting an invented recipient.
    case 'escalation':
      return toAgentId === null ? null : { ...stamp, type, toAgentId, reason: content }
    case 'direct.message':
      return toAgentId === null ? null : { ...stamp, type, toAgentId, content }
    case 'department.broadcast':
      return departmentId === null ? null : { ...stamp, type, departmentId, content }
    default:
      return null
  }
}
