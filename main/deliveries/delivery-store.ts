/** Every delivery of the mounted account, in one file with a line for each. The newest are kept in memory. */
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { DeliveryAttachment, DeliveryRecord, ReviewChainEntry } from '../../window-bridge/deliveries.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { appendLine } from '../files/append-line.ts'
import { readFileVersion } from '../files/file-version.ts'
import { withFolderLock } from '../files/folder-lock.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'
import { splitDeliveryTitle } from './delivery-texts.ts'
import { linkFilesInFull } from './linked-files.ts'

/**
 * Keeps deliveries in memory, backed by a file of JSON lines, and answers queries from there.
 * Access goes through one loading step, which reads the file again when its path or version is not
 * the one last seen. New records are appended, while other changes alter the loaded records and
 * then rewrite the whole file; both run under a folder lock where it can be had. A failed write
 * leaves the change in memory and starts a timer for another try.
 */
const MAX_RECORDS = 5_000
export const DEFAULT_LIMIT = 500
const REWRITE_RETRY_MS = 30_000
const LINE_BREAK = 0x0a

/**
 * Has no id, title, body or flags, since the store makes these itself when it appends.
 */
export type NewDelivery = Pick<DeliveryRecord, 'agentId' | 'agentName' | 'content'> &
  Partial<
    Pick<
      DeliveryRecord,
      | 'color'
      | 'timestamp'
      | 'activityIcons'
      | 'threadId'
      | 'parentDeliveryId'
      | 'sender'
      | 'orgId'
      | 'reviewState'
      | 'reviewChain'
      | 'currentReviewerAgentId'
      | 'nextRoleInChain'
      | 'direct'
      | 'isNotice'
    >
  >
/**
 * A field that is left out stays as it is. For the reviewer, null means removal, which undefined
 * could not tell from absence.
 */
export type ReviewPatch = {
  reviewState?: DeliveryRecord['reviewState']
  appendReviewEntry?: ReviewChainEntry
  currentReviewerAgentId?: string | null
  nextRoleInChain?: DeliveryRecord['nextRoleInChain']
}

type Dependencies = {
  /** Called at each use, so that the deliveries follow the signed-in account. */
  locateFile: () => string
  /** Where an agent works; null for one that there is not. */
  locateWork: (agentId: string) => string | null
  now: () => number
  log: (message: string) => void
}
type Loaded = {
  path: string
  records: DeliveryRecord[]
  /**
   * False after a failed read. The records are then those known before, good enough to answer with
   * but not to overwrite the file with.
   */
  isComplete: boolean
  /** The file as this store last saw it. Another instance of the app may have changed it since. */
  version: string
  /** Those that the disk did not take yet. */
  unwritten: Set<DeliveryRecord>
  /** How many there are of each agent. Absent while nobody has asked since the last one came or went. */
  counts?: Map<string, number> | undefined
}

export class DeliveryStore {
  readonly #dependencies: Dependencies
  #loaded: Loaded | null = null
  /** While the disk did not take what was changed. */
  #retryTimer: NodeJS.Timeout | undefined
  /** The text of each record, which most changes leave as it is. */
  readonly #lines = new WeakMap<DeliveryRecord, Buffer>()
  /** Those that are being deleted, with the promise of which of them there were. */
  #leaving: { ids: Set<string>; gone: Promise<Set<string>> } | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Forgets the loaded records, those not yet written among them. The timer has to go too, or it
   * would fire against the file of the next account.
   */
  resetForCurrentProfile(): void {
    clearTimeout(this.#retryTimer)
    this.#loaded = null
  }

  append(input: NewDelivery): DeliveryRecord {
    // Only an agent's text is linked, and only if the agent has a place of work. This is done
    // before the lock is taken, so that others don't wait for it.
    const folder = input.sender === 'user' ? null : this.#dependencies.locateWork(input.agentId)
    const content = folder ? linkFilesInFull(input.content, folder) : input.content
    return this.#alone(() => this.#append({ ...input, content }))
  }

  #append(input: NewDelivery): DeliveryRecord {
    const loaded = this.#load()
    const { records, path, unwritten } = loaded
    const id = crypto.randomUUID()
    const { agentId, agentName, content, color = '', timestamp = this.#dependencies.now(), ...others } = input
    // Takes out the fields that have a default or a rule of their own. What remains in the rest,
    // such as the review fields, goes into the record unchanged.
    const { activityIcons, threadId, parentDeliveryId, sender = 'agent', orgId = DEFAULT_ORG_ID, ...review } = others
    // The agent may have gone over to another organisation: the user reads its answer where they have asked.
    const thread = threadId?.trim() ? records.find((record) => record.threadId === threadId) : undefined
    // A blank thread id opens a new thread under the delivery's own id. A reply sent under
    // organisation B into a known thread of A is stored under A.
    const record: DeliveryRecord = {
      id,
      agentId,
      agentName,
      color,
      ...splitDeliveryTitle(content),
      content,
      timestamp,
      archived: false,
      starred: false,
      read: false,
      agentRead: false,
      userDismissed: false,
      ...(activityIcons && { activityIcons }),
      threadId: threadId?.trim() ? threadId : id,
      ...(parentDeliveryId && { parentDeliveryId }),
      sender,
      orgId: thread?.orgId ?? orgId,
      ...review,
    }
    // Memory holds the newest first. With 5,000 loaded, the new one makes 5,001 and the splice
    // drops the last; its line stays in the file until the next rewrite.
    records.unshift(record)
    records.splice(MAX_RECORDS)
    loaded.counts = undefined
    unwritten.add(record)
    try {
      mkdirSync(dirname(path), { recursive: true })
      // Earlier failures go first, as a Set keeps the order of insertion. Each is struck off only
      // after its line was taken, so a failure midway leaves just the rest waiting.
      for (const waiting of unwritten) {
        appendLine(path, JSON.stringify(waiting))
        unwritten.delete(waiting)
      }
      // Read after the own write, or the next load would take it for a change by another instance
      // and read the whole file again.
      loaded.version = readFileVersion(path)
    } catch (error) {
      // The caller gets the record all the same: it is in memory and still marked as unwritten.
      this.#dependencies.log(`append failed: ${errorMessage(error)}`)
      this.#retryLater()
    }
    return record
  }

  /** The newest first. */
  list(filter: { archived?: boolean; agentId?: string; orgId?: string; limit?: number } = {}): DeliveryRecord[] {
    // An undefined condition lets everything pass. The limit applies after the conditions, so it
    // counts matches, not records looked at.
    const { archived, agentId, orgId, limit = DEFAULT_LIMIT } = filter
    return this.#load()
      .records.filter(
        (record) =>
          (archived === undefined || record.archived === archived) &&
          (agentId === undefined || record.agentId === agentId) &&
          (orgId === undefined || (record.orgId ?? DEFAULT_ORG_ID) === orgId),
      )
      .slice(0, limit)
  }

  countByAgent(agentId: string): number {
    const loaded = this.#load()
    // One pass counts for all agents. An append, a deletion or a fresh load drops the map.
    loaded.counts ??= countAgents(loaded.records) // asked for each of all agents
    return loaded.counts.get(agentId) ?? 0
  }

  getById(id: string): DeliveryRecord | null {
    return this.#load().records.find((record) => record.id === id) ?? null
  }

  /** The oldest first. */
  listByThreadId(threadId: string): DeliveryRecord[] {
    // A record without a thread id forms a thread under its own id.
    return this.#load()
      .records.filter((record) => (record.threadId || record.id) === threadId)
      .toSorted((one, other) => one.timestamp - other.timestamp)
  }

  archive(id: string): DeliveryRecord | null {
    return this.#change(id, { archived: true, archivedAt: this.#dependencies.now() })
  }

  unarchive(id: string): DeliveryRecord | null {
    return this.#change(id, { archived: false, archivedAt: undefined })
  }

  /**
   * Those already archived are passed over, so they keep their first archivedAt and don't add to
   * the count.
   */
  archiveMany(ids: readonly string[]): number {
    return this.#changeAll(
      (record) => !record.archived && ids.includes(record.id),
      () => ({ archived: true, archivedAt: this.#dependencies.now() }),
    ).length
  }

  unarchiveMany(ids: readonly string[]): number {
    return this.#changeAll(
      (record) => record.archived && ids.includes(record.id),
      () => ({ archived: false, archivedAt: undefined }),
    ).length
  }

  setStarred(id: string, starred: boolean): DeliveryRecord | null {
    return this.#change(id, { starred })
  }

  markRead(id: string): DeliveryRecord | null {
    return this.#changeOnce(id, 'read', { read: true, readAt: this.#dependencies.now() })
  }

  /** Answers the ids of those that were unread. */
  markAllReadForAgent(agentId: string): string[] {
    if (!agentId) return []
    // Taken once, so that all records marked by one call carry the same time.
    const changes = { read: true, readAt: this.#dependencies.now() }
    return this.#changeAll(
      (record) => record.agentId === agentId && !record.read && hasReachedUser(record),
      () => changes,
    ).map(({ id }) => id)
  }

  markAgentRead(id: string): DeliveryRecord | null {
    return this.#changeOnce(id, 'agentRead', { agentRead: true, agentReadAt: this.#dependencies.now() })
  }

  userDismiss(id: string): DeliveryRecord | null {
    return this.#changeOnce(id, 'userDismissed', { userDismissed: true, userDismissedAt: this.#dependencies.now() })
  }

  dismissMany(ids: readonly string[]): number {
    const changes = { userDismissed: true, userDismissedAt: this.#dependencies.now() }
    return this.#changeAll(
      (record) => !record.userDismissed && ids.includes(record.id) && hasReachedUser(record),
      () => changes,
    ).length
  }

  updateAttachments(id: string, attachments: DeliveryAttachment[], totalBytes: number): DeliveryRecord | null {
    // An empty list or a total of 0 removes the field instead of storing it.
    return this.#change(id, {
      attachments: attachments.length > 0 ? attachments : undefined,
      attachmentsTotalBytes: totalBytes > 0 ? totalBytes : undefined,
    })
  }

  updateReviewState(id: string, patch: ReviewPatch): DeliveryRecord | null {
    const { reviewState, appendReviewEntry, currentReviewerAgentId, nextRoleInChain } = patch
    // The chain is extended as a copy. A null reviewer becomes undefined, which #changeLoaded
    // takes as removal, while a field missing from the patch never enters the changes.
    const reviewChain = this.getById(id)?.reviewChain ?? []
    return this.#change(id, {
      ...(reviewState !== undefined && { reviewState }),
      ...(appendReviewEntry && { reviewChain: [...reviewChain, appendReviewEntry] }),
      ...(currentReviewerAgentId !== undefined && { currentReviewerAgentId: currentReviewerAgentId ?? undefined }),
      ...(nextRoleInChain !== undefined && { nextRoleInChain }),
    })
  }

  /** The user deletes hundreds at once, each with a request of its own: the file is written once for all that come together. */
  async delete(id: string): Promise<boolean> {
    // The first call opens a batch, and those that come before it runs add their id and await the
    // same promise. Three deletions together make one rewrite, and each learns whether its own id
    // was there.
    this.#leaving ??= { ids: new Set(), gone: afterOtherRequests().then(() => this.#deleteLeaving()) }
    const { ids, gone } = this.#leaving
    ids.add(id)
    return (await gone).has(id)
  }

  #deleteLeaving(): Set<string> {
    const ids = this.#leaving?.ids ?? new Set()
    // Closed before the work begins: an id that comes later must open a new batch, as this set is
    // already being used up.
    this.#leaving = null
    return this.#alone(() => {
      const loaded = this.#load()
      const gone = loaded.records.filter((record) => ids.has(record.id))
      if (gone.length === 0) return new Set()
      loaded.records = loaded.records.filter((record) => !ids.has(record.id))
      loaded.counts = undefined
      // A later load merges unwritten records back in, which would revive a deleted one.
      for (const record of gone) loaded.unwritten.delete(record)
      this.#rewrite(loaded)
      return new Set(gone.map((record) => record.id))
    })
  }

  #change(id: string, changes: Changes): DeliveryRecord | null {
    return (
      this.#changeAll(
        (record) => record.id === id,
        () => changes,
      )[0] ?? null
    )
  }

  /**
   * Only the first time counts: a record whose flag is set comes back with its old timestamp and
   * without a write. An unknown id gives null.
   */
  #changeOnce(id: string, flag: 'read' | 'agentRead' | 'userDismissed', changes: Changes): DeliveryRecord | null {
    const record = this.getById(id)
    return record && !record[flag] ? this.#change(id, changes) : record
  }

  #changeAll(isMeant: (record: DeliveryRecord) => boolean, makeChanges: () => Changes): DeliveryRecord[] {
    // Spares the lock and the write when nothing matches. The filter runs again under the lock,
    // since another instance may have changed the file in between.
    if (!this.#load().records.some(isMeant)) return []
    return this.#alone(() => this.#changeLoaded(isMeant, makeChanges))
  }

  #changeLoaded(isMeant: (record: DeliveryRecord) => boolean, makeChanges: () => Changes): DeliveryRecord[] {
    const loaded = this.#load()
    const changed = loaded.records.filter(isMeant)
    for (const record of changed) {
      // Records are changed in place, so one that still waits in the unwritten set carries the
      // change too. A value of undefined removes the field, as unarchiving does with archivedAt.
      for (const [field, value] of Object.entries(makeChanges())) {
        if (value === undefined) delete record[field as keyof DeliveryRecord]
        else Object.assign(record, { [field]: value })
      }
      // The kept text is outdated now, and the rewrite would put the old line back.
      this.#lines.delete(record)
    }
    if (changed.length > 0) this.#rewrite(loaded)
    return changed
  }

  #load(): Loaded {
    const { locateFile, log } = this.#dependencies
    const path = locateFile()
    // Memory of another path counts for nothing, so neither records nor unwritten ones pass from
    // one account to the next.
    const before = this.#loaded?.path === path ? this.#loaded : null
    // Read before the content: a change that lands between the two leaves an older version here
    // and so causes another read, instead of going unnoticed.
    const version = readFileVersion(path)
    // After a failed read an equal version is not enough, and each access tries the file again.
    if (before?.isComplete && before.version === version) return before
    const unwritten = before?.unwritten ?? new Set()
    try {
      const records = this.#readRecords(path)
      const known = new Set(records.map(({ id }) => id))
      // Unwritten records are added unless the file already holds their id, which would show them
      // twice.
      const all = [...[...unwritten].filter(({ id }) => !known.has(id)), ...records]
      // Appending puts the newest at the end of the file. Without the sort, the cut to 5,000 would
      // keep the oldest.
      all.sort((one, other) => other.timestamp - one.timestamp)
      if (records.length > 0) log(`loaded ${records.length} deliveries from disk`)
      this.#loaded = { path, records: all.slice(0, MAX_RECORDS), isComplete: true, version, unwritten }
    } catch (error) {
      log(`load failed: ${errorMessage(error)}`)
      this.#loaded = { path, records: before?.records ?? [], isComplete: false, version, unwritten }
    }
    return this.#loaded
  }

  #readRecords(path: string): DeliveryRecord[] {
    const records: DeliveryRecord[] = []
    for (const line of splitLines(readBytes(path))) {
      const record = parseLine(line)
      // A line that doesn't parse, or lacks a text id or a numeric timestamp, is passed over
      // without stopping the rest.
      if (!isRecord(record) || !isText(record.id) || !isNumber(record.timestamp)) continue
      const isSenderKnown = record.sender === 'user' || record.sender === 'agent'
      const delivery = { ...record, ...(!isSenderKnown && { sender: 'agent' }) } as DeliveryRecord
      records.push(delivery)
      // The bytes are reused only if they equal what would be written. A filled-in sender needs
      // new text, and a last line without its break would run into the next one.
      if (isSenderKnown && line.at(-1) === LINE_BREAK) this.#lines.set(delivery, line)
    }
    return records
  }

  /** While no other instance of the app changes the file. Where that can't be had, the work is done all the same. */
  #alone<Answer>(work: () => Answer): Answer {
    // Wrapped, so that an answer of null also counts as work done.
    let answer: { value: Answer } | undefined
    try {
      withFolderLock(dirname(this.#dependencies.locateFile()), () => {
        answer = { value: work() }
      })
    } catch (error) {
      // When the error comes after the answer, the work is not run a second time.
      if (!answer) this.#dependencies.log(`not locked: ${errorMessage(error)}`)
    }
    return answer ? answer.value : work()
  }

  /** Never while the file could not be read: what it holds would be gone. */
  #rewrite(loaded: Loaded) {
    const { path, records, isComplete, unwritten } = loaded
    if (!isComplete) return
    // This write carries the whole list, so a waiting retry has nothing left to do. A failure
    // below starts a new one.
    clearTimeout(this.#retryTimer)
    try {
      // Turned round to the oldest first, the order in which appends continue. Unchanged records
      // supply their kept bytes.
      writeFileAtomically(
        path,
        records.toReversed().map((record) => this.#lineOf(record)),
      )
      loaded.version = readFileVersion(path)
      unwritten.clear()
    } catch (error) {
      this.#dependencies.log(`rewrite failed: ${errorMessage(error)}`)
      this.#retryLater()
    }
  }

  #retryLater() {
    // One timer at a time: a further failure starts the 30 seconds anew.
    clearTimeout(this.#retryTimer)
    // Loads again under the lock, so that lines added by another instance meanwhile are part of
    // the rewrite.
    const retry = () => this.#alone(() => this.#rewrite(this.#load()))
    // Without unref the timer would keep the process from ending by itself.
    this.#retryTimer = setTimeout(retry, REWRITE_RETRY_MS).unref()
  }

  #lineOf(record: DeliveryRecord): Buffer {
    const known = this.#lines.get(record)
    if (known) return known
    const line = Buffer.from(`${JSON.stringify(record)}\n`)
    this.#lines.set(record, line)
    return line
  }
}

/** Marked before, it would come without a sign that it is new, or not at all. */
const hasReachedUser = ({ reviewState }: DeliveryRecord) => reviewState !== 'pending'

/**
 * An already resolved promise would go on before the next queued request is handled; setImmediate
 * lets the event loop take waiting ones first.
 */
const afterOtherRequests = () => new Promise<void>((resolve) => setImmediate(resolve))

/**
 * Undefined is allowed even for required fields, because it is the sign to remove one.
 */
type Changes = { [Field in keyof DeliveryRecord]?: DeliveryRecord[Field] | undefined }

function countAgents(records: DeliveryRecord[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { agentId } of records) counts.set(agentId, (counts.get(agentId) ?? 0) + 1)
  return counts
}

/** Each with its line break. */
function* splitLines(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; ) {
    // Searching bytes is enough, as 0x0a never occurs inside a longer UTF-8 character. "a\nb"
    // gives "a\n" and then "b", where no break is found and the end of the buffer serves.
    const end = bytes.indexOf(LINE_BREAK, start)
    const next = end < 0 ? bytes.length : end + 1
    // A view, not a copy: a kept line holds on to the memory of the whole file that was read.
    yield bytes.subarray(start, next)
    start = next
  }
}

/** Undefined for what is no JSON, and for a line that is longer than any text can be. */
function parseLine(line: Buffer): unknown {
  try {
    return JSON.parse(line.toString())
  } catch {
    return undefined
  }
}

/** Only a file that is not there is empty: any other failure must not pass for an account without deliveries. */
function readBytes(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch (error) {
    // No bytes give no lines, so a new account loads as complete and may be written.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0)
    throw error
  }
}
