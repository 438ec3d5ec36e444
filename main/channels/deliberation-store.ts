/** The deliberations of the channels: who takes part, and what each has said to it so far. */
import { randomUUID } from 'node:crypto'
import type { SQLInputValue } from 'node:sqlite'
import type {
  ConsensusState,
  DeliberationSelection,
  DeliberationSession,
  DeliberationTurn,
} from '../../window-bridge/channels.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { DatabaseFile } from '../database-file.ts'

/**
 * A day: 24 × 60 × 60 × 1000 milliseconds. It counts only where the caller gives no expiresAt; the
 * engine passes its own.
 */
const DEFAULT_LIFE_MS = 86_400_000
const DEFAULT_LIST_LENGTH = 20
const MAX_LIST_LENGTH = 100

/**
 * The aliases give a row the field names of DeliberationSession, so #sessions can spread it as it
 * is. Only consensusState comes out as JSON text and still has to be read. A new column has to be
 * added here as well as to the INSERT, and to the UPDATE if it can change.
 */
const SESSION = `id, channel_id AS channelId, root_message_id AS rootMessageId, goal, status, round,
  created_at AS createdAt, updated_at AS updatedAt, expires_at AS expiresAt,
  conclusion_message_id AS conclusionMessageId, consensus_state_json AS consensusState`
/**
 * These columns hold plain values, so a row needs no parsing to become a DeliberationTurn.
 */
const TURN = `id, session_id AS sessionId, agent_id AS agentId, message_id AS messageId, kind, position,
  blocking_issue AS blockingIssue, created_at AS createdAt`

type NewSession = Pick<DeliberationSession, 'channelId' | 'rootMessageId' | 'goal'> & {
  participantAgentIds: string[]
  /** A day from now, unless given. */
  expiresAt?: number
}
/** An absent field keeps its value. */
type SessionPatch = Partial<
  Pick<DeliberationSession, 'status' | 'round' | 'expiresAt' | 'conclusionMessageId' | 'consensusState'>
>
/**
 * The optional fields are stored as null when they are absent.
 */
type NewTurn = Pick<DeliberationTurn, 'sessionId' | 'agentId' | 'kind'> &
  Partial<Pick<DeliberationTurn, 'messageId' | 'position' | 'blockingIssue'>>

type Dependencies = { file: DatabaseFile; now: () => number }

/**
 * Keeps sessions and their turns in two tables and hands out plain objects: changing such an
 * object changes nothing in the database. The store checks neither whether one status may follow
 * another nor whether expiresAt has passed. It answers an overdue session like the others, and the
 * engine compares the times itself.
 */
export class DeliberationStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  createDeliberationSession(session: NewSession): DeliberationSession {
    const time = this.#dependencies.now()
    // Empty ids and repeats fall out and the first order stays: ['a', '', 'b', 'a'] becomes ['a',
    // 'b'].
    const participants = [...new Set(session.participantAgentIds.filter(Boolean))]
    const created: DeliberationSession = {
      id: randomUUID(),
      channelId: session.channelId,
      rootMessageId: session.rootMessageId,
      goal: session.goal,
      status: 'active',
      round: 0,
      createdAt: time,
      updatedAt: time,
      expiresAt: session.expiresAt ?? time + DEFAULT_LIFE_MS,
      conclusionMessageId: null,
      consensusState: newConsensusState(participants),
    }
    const { id, channelId, rootMessageId, goal, status, round, expiresAt, consensusState } = created
    this.#dependencies.file.use((db) =>
      db
        .prepare(
          `INSERT INTO channel_deliberation_sessions
             (id, channel_id, root_message_id, goal, status, round, created_at, updated_at, expires_at, consensus_state_json)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(id, channelId, rootMessageId, goal, status, round, time, time, expiresAt, JSON.stringify(consensusState)),
    )
    return created
  }

  /**
   * An unknown id gives null here, whereas updateDeliberationSession throws for it.
   */
  getDeliberationSession(sessionId: string): DeliberationSession | null {
    return this.#sessions('WHERE id = ?', sessionId)[0] ?? null
  }

  /** The one that changed last, of those that are under way. */
  getActiveDeliberationSession(channelId: string): DeliberationSession | null {
    const condition = `WHERE channel_id = ? AND status IN ('active', 'concluding')`
    // The rowid decides between sessions that changed in the same millisecond: the one inserted
    // later wins.
    return this.#sessions(`${condition} ORDER BY updated_at DESC, rowid DESC LIMIT 1`, channelId)[0] ?? null
  }

  /** Those that changed last come first. */
  listDeliberationSessions(channelId: string, selection: DeliberationSelection = {}): DeliberationSession[] {
    const { limit, includeClosed } = selection
    // A missing limit or NaN becomes 20. With the bounds below, 2.9 becomes 2, 0 becomes 1 and 500
    // becomes 100. The lower bound matters, as SQLite takes a negative LIMIT for no limit at all.
    const count = isNumber(limit) && !Number.isNaN(limit) ? Math.floor(limit) : DEFAULT_LIST_LENGTH
    // Only 'closed' is left out by default. Paused sessions must stay in the list, because the
    // engine looks here for one to resume.
    return this.#sessions(
      `WHERE channel_id = ? ${includeClosed === true ? '' : `AND status <> 'closed'`}
       ORDER BY updated_at DESC, rowid DESC LIMIT ?`,
      channelId,
      Math.min(Math.max(count, 1), MAX_LIST_LENGTH),
    )
  }

  /**
   * Reads the session, lays the patch over it and writes all changeable columns back. A given
   * consensusState replaces the stored one as a whole, so a caller that changes one part must
   * spread the rest into it.
   */
  updateDeliberationSession(sessionId: string, patch: SessionPatch): DeliberationSession {
    const session = this.getDeliberationSession(sessionId)
    if (!session) throw new Error(`deliberation session not found: ${sessionId}`)
    // An undefined value would otherwise overwrite the stored one in the spread below. Null
    // passes, so conclusionMessageId can be emptied.
    const given = Object.entries(patch).filter(([, value]) => value !== undefined)
    // Without a change nothing is written, and updatedAt, which decides the order of the lists,
    // stays as it was.
    if (given.length === 0) return session
    const updated: DeliberationSession = {
      ...session,
      ...Object.fromEntries(given),
      updatedAt: this.#dependencies.now(),
    }
    const { status, round, expiresAt, conclusionMessageId, consensusState, updatedAt } = updated
    this.#dependencies.file.use((db) =>
      db
        .prepare(
          `UPDATE channel_deliberation_sessions SET status = ?, round = ?, expires_at = ?, conclusion_message_id = ?,
             consensus_state_json = ?, updated_at = ? WHERE id = ?`,
        )
        .run(status, round, expiresAt, conclusionMessageId, JSON.stringify(consensusState), updatedAt, sessionId),
    )
    return updated
  }

  /**
   * Only adds the row. The turnCount in the session's consensus state does not move with it, so
   * the engine updates the session in the same transaction.
   */
  addDeliberationTurn(turn: NewTurn): DeliberationTurn {
    const added: DeliberationTurn = {
      id: randomUUID(),
      sessionId: turn.sessionId,
      agentId: turn.agentId,
      messageId: turn.messageId ?? null,
      kind: turn.kind,
      position: turn.position ?? null,
      blockingIssue: turn.blockingIssue ?? null,
      createdAt: this.#dependencies.now(),
    }
    const { id, sessionId, agentId, messageId, kind, position, blockingIssue, createdAt } = added
    this.#dependencies.file.use((db) =>
      db
        .prepare(
          `INSERT INTO channel_deliberation_turns
             (id, session_id, agent_id, message_id, kind, position, blocking_issue, created_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(id, sessionId, agentId, messageId, kind, position, blockingIssue, createdAt),
    )
    return added
  }

  /** The oldest first. */
  listDeliberationTurns(sessionId: string): DeliberationTurn[] {
    // Turns of the same millisecond keep the order in which they were inserted.
    const rows = this.#dependencies.file.use((db) =>
      db
        .prepare(`SELECT ${TURN} FROM channel_deliberation_turns WHERE session_id = ? ORDER BY created_at, rowid`)
        .all(sessionId),
    )
    return rows.map((row) => ({ ...row }) as DeliberationTurn)
  }

  /**
   * The condition becomes part of the SQL text, so it may hold only fixed text from this class;
   * values from callers belong in the placeholders.
   */
  #sessions(condition: string, ...values: SQLInputValue[]): DeliberationSession[] {
    const rows = this.#dependencies.file.use((db) =>
      db.prepare(`SELECT ${SESSION} FROM channel_deliberation_sessions ${condition}`).all(...values),
    )
    return rows.map((row) => {
      const consensusState = readConsensusState(row['consensusState'] as string)
      // The parsed state comes after the spread, so that it replaces the JSON text under the same
      // key.
      return { ...row, consensusState } as unknown as DeliberationSession
    })
  }
}

/**
 * lastScheduledAt stays null until the engine begins the first round.
 */
function newConsensusState(participants: string[]): ConsensusState {
  return { participants, positions: {}, turnCount: 0, lastScheduledAt: null }
}

/** What cannot be read of it counts as not there: the deliberation goes on with the rest. */
function readConsensusState(json: string): ConsensusState {
  const stored = parseRecord(json)
  const { participants, positions, turnCount, lastScheduledAt, pausedReason } = stored
  return {
    participants: Array.isArray(participants) ? participants.filter(isText) : [],
    positions: isRecord(positions) ? (positions as ConsensusState['positions']) : {},
    turnCount: isNumber(turnCount) ? turnCount : 0,
    lastScheduledAt: isNumber(lastScheduledAt) ? lastScheduledAt : null,
    ...(isText(pausedReason) && { pausedReason }),
  }
}

/**
 * Broken JSON and valid JSON that is no record, such as 3, both give an empty record, from which
 * readConsensusState then fills in its defaults.
 */
function parseRecord(json: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(json)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
