/** What the agents have taken on in the channels, and how long ago each of them got further with it. */
import { randomUUID } from 'node:crypto'
import type { SQLInputValue } from 'node:sqlite'
import type { DatabaseFile } from '../database-file.ts'

export type AgentActiveTask = {
  id: string
  agentId: string
  /** May have been deleted meanwhile. */
  channelId: string
  description: string
  /** What was said in the channel when the agent took it on. */
  claimMessage: string | null
  startedAt: number
  lastActivityAt: number
  status: 'active' | 'completed'
  /** How often the agent wants to be woken for it. */
  checkinIntervalSec: number | null
}

/**
 * The id, both times and the status are missing here because the store sets them itself.
 */
type NewTask = Pick<AgentActiveTask, 'agentId' | 'channelId' | 'description' | 'claimMessage' | 'checkinIntervalSec'>
type TaskSelection = { includeCompleted?: boolean; channelId?: string; limit?: number }

/**
 * The aliases turn column names into the property names of AgentActiveTask, on which the cast of
 * the rows relies. A new field has to be added here too.
 */
const TASK = `id, agent_id AS agentId, channel_id AS channelId, description, claim_message AS claimMessage,
  started_at AS startedAt, last_activity_at AS lastActivityAt, status, checkin_interval_sec AS checkinIntervalSec`

type Dependencies = { file: DatabaseFile; now: () => number }

export class AgentActiveTaskStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Both times start out equal. The returned object is put together here and not read back from
   * the table.
   */
  createActiveTask(task: NewTask): AgentActiveTask {
    const time = this.#dependencies.now()
    const { agentId, channelId, description, claimMessage, checkinIntervalSec } = task
    const created: AgentActiveTask = {
      id: randomUUID(),
      agentId,
      channelId,
      description,
      claimMessage,
      startedAt: time,
      lastActivityAt: time,
      status: 'active',
      checkinIntervalSec,
    }
    this.#dependencies.file.use((db) =>
      db
        .prepare(
          `INSERT INTO agent_active_tasks (id, agent_id, channel_id, description, claim_message, started_at,
             last_activity_at, status, checkin_interval_sec) VALUES (?, ?, ?, ?, ?, ?, ?, 'active', ?)`,
        )
        .run(created.id, agentId, channelId, description, claimMessage, time, time, checkinIntervalSec),
    )
    return created
  }

  getActiveTask(taskId: string): AgentActiveTask | null {
    // An unknown id gives no rows, and so null.
    return this.#tasks('WHERE id = ?', taskId)[0] ?? null
  }

  /** Of all agents. */
  listActiveTasks(): AgentActiveTask[] {
    return this.#tasks(`WHERE status = 'active'`)
  }

  /** The one that was worked on last comes first. */
  listActiveTasksForAgent(agentId: string, selection: TaskSelection = {}): AgentActiveTask[] {
    const { includeCompleted, channelId = null, limit = 0 } = selection
    // Without a channel, coalesce compares channel_id with itself, so the tasks of all channels
    // match. A limit of 0 or less becomes -1, which means no limit to SQLite; 2.7 becomes 2. Of
    // tasks with the same time of activity, the one inserted last comes first.
    return this.#tasks(
      `WHERE agent_id = ? AND channel_id = coalesce(?, channel_id) ${includeCompleted ? '' : `AND status = 'active'`}
       ORDER BY last_activity_at DESC, rowid DESC LIMIT ?`,
      agentId,
      channelId,
      limit > 0 ? Math.floor(limit) : -1,
    )
  }

  /**
   * Passing undefined as the time also means now, which ActiveTasks.noteActivity makes use of. An
   * unknown id changes nothing.
   */
  updateActiveTaskActivity(taskId: string, time = this.#dependencies.now()): void {
    this.#dependencies.file.use((db) =>
      db.prepare('UPDATE agent_active_tasks SET last_activity_at = ? WHERE id = ?').run(time, taskId),
    )
  }

  /**
   * The row stays with its new status, so the task can still be fetched, and listed with
   * includeCompleted. The time of last activity is left as it was. null when there is no such
   * task.
   */
  clearActiveTask(taskId: string): AgentActiveTask | null {
    this.#dependencies.file.use((db) =>
      db.prepare(`UPDATE agent_active_tasks SET status = 'completed' WHERE id = ?`).run(taskId),
    )
    return this.getActiveTask(taskId)
  }

  /**
   * Completed tasks do not count, so finishing one makes room for another.
   */
  countActiveTasksInChannel(agentId: string, channelId: string): number {
    const count = this.#dependencies.file.use((db) =>
      db
        .prepare(
          `SELECT count(*) AS count FROM agent_active_tasks WHERE agent_id = ? AND channel_id = ? AND status = 'active'`,
        )
        .get(agentId, channelId),
    )
    // count(*) yields a row even when nothing matches, so the result cannot be undefined.
    return count!['count'] as number
  }

  /**
   * The condition becomes part of the SQL as it stands, so it may hold nothing but text written in
   * this class; values from callers go through the question marks.
   */
  #tasks(condition: string, ...values: SQLInputValue[]): AgentActiveTask[] {
    const rows = this.#dependencies.file.use((db) =>
      db.prepare(`SELECT ${TASK} FROM agent_active_tasks ${condition}`).all(...values),
    )
    // The spread turns the rows of node:sqlite, which have no prototype, into ordinary objects.
    // The cast checks nothing.
    return rows.map((row) => ({ ...row }) as AgentActiveTask)
  }
}
