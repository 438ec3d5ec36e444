/**
 * The calls of one account that were booked in the last thirty days, and their file. The desktop app and a headless one may
 * work on the same account at the same time: each takes in what the other has saved.
 */
import { renameSync, statSync } from 'node:fs'
import { errorMessage } from '../../../window-bridge/result.ts'
import { type Check, isNumber, isRecord, isText, orAbsent, recordOf } from '../../../window-bridge/shapes.ts'
import type { UsageEntry, UsageFeature } from '../../../window-bridge/usage.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

const DAY_MS = 24 * 60 * 60 * 1_000
const MAX_ENTRY_AGE_MS = 30 * DAY_MS
/** An earlier version counted a whole Gemini CLI session anew for each of its messages. */
const IMPOSSIBLE_GEMINI_TOKENS = 2_000_000

const START = Buffer.from('{"entries":[')
const END = Buffer.from(']}')

const isUsageEntry = recordOf<UsageEntry>({
  timestamp: isNumber,
  feature: isText as Check<UsageFeature>, // another version may know more of them
  model: isText,
  providerId: isText,
  inputTokens: isNumber,
  outputTokens: isNumber,
  cachedTokens: isNumber,
  totalTokens: isNumber,
  costUsd: isNumber,
  agentId: orAbsent(isText),
  taskKey: orAbsent(isText),
})

type Dependencies = { path: string; now: () => number; log: (message: string) => void }

export class UsageLedger {
  readonly #dependencies: Dependencies
  /** What this run of the app has booked. */
  readonly session: UsageEntry[] = []
  #loaded: UsageEntry[] | undefined
  #unsaved: UsageEntry[] = []
  #hasChanged = false
  /** Of the file as it was last read or written here. */
  #version: string | undefined
  /** The text of the first `count` of these entries, in pieces: of the many of a month, few are new at each save. */
  #written: { entries: UsageEntry[]; count: number; pieces: Uint8Array[] } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get entries(): readonly UsageEntry[] {
    return this.#loaded ?? this.#load() ?? this.#unsaved
  }

  add(entry: UsageEntry): void {
    this.#loaded?.push(entry)
    this.#unsaved.push(entry)
    this.session.push(entry)
    this.#hasChanged = true
  }

  save(): void {
    if (!this.#loaded && !this.#hasChanged) return
    const { path, log } = this.#dependencies
    const isCurrent = this.#loaded && versionOf(path) === this.#version
    const known = isCurrent ? this.#loaded : this.#load()
    if (!known || !this.#hasChanged) return
    try {
      writeFileAtomically(path, this.#write(known))
      this.#version = versionOf(path)
      this.#unsaved = []
      this.#hasChanged = false
    } catch (error) {
      log(`[usage] the ledger could not be saved: ${errorMessage(error)}`)
    }
  }

  /** Those that are too old are left out once a day, and whenever the file is read. */
  #write(known: UsageEntry[]): Uint8Array[] {
    const oldest = this.#dependencies.now() - MAX_ENTRY_AGE_MS
    const isOutdated = this.#written?.entries !== known || (known[0]?.timestamp ?? 0) < oldest - DAY_MS
    if (isOutdated) {
      this.#loaded = known.filter(({ timestamp }) => timestamp > oldest)
      this.#written = { entries: this.#loaded, count: 0, pieces: [] }
    }
    const written = this.#written!
    const text = written.entries
      .slice(written.count)
      .map((entry) => JSON.stringify(entry))
      .join()
    if (text) written.pieces.push(Buffer.from(written.count > 0 ? `,${text}` : text))
    written.count = written.entries.length
    return [START, ...written.pieces, END]
  }

  /** Saves what is new and reads the file again when it is needed. What cannot be saved stays in memory. */
  close(): void {
    this.save()
    if (this.#hasChanged) return
    this.#loaded = undefined
    this.#written = undefined
  }

  /** What the file holds, with what is new. Undefined while the system does not let it be read. */
  #load(): UsageEntry[] | undefined {
    const { path, log } = this.#dependencies
    const version = versionOf(path)
    const file = readJsonFile(path)
    if (!file.ok && file.reason === 'unreadable') {
      if (!file.isDamaged) return void log(`[usage] the ledger cannot be read now: ${file.error}`)
      this.#setAside(file.error)
    }
    this.#version = version
    if (this.#loaded && !file.ok) {
      this.#hasChanged = true // no usable file is left, so all that is known here is saved again
    } else {
      this.#loaded = [...(file.ok ? this.#readEntries(file.value) : []), ...this.#unsaved]
    }
    return this.#loaded
  }

  #readEntries(value: unknown): UsageEntry[] {
    const stored = isRecord(value) && Array.isArray(value['entries']) ? value['entries'] : []
    const oldest = this.#dependencies.now() - MAX_ENTRY_AGE_MS
    const recent = stored.filter(isUsageEntry).filter(({ timestamp }) => timestamp > oldest)
    const entries = recent.filter((entry) => !isMiscounted(entry))
    if (entries.length < recent.length) this.#hasChanged = true
    return entries
  }

  /** The next save would replace a month of entries that somebody may still repair. */
  #setAside(fault: string) {
    const { path, now, log } = this.#dependencies
    log(`[usage] the ledger cannot be read and is set aside: ${fault}`)
    try {
      renameSync(path, `${path}.damaged-${now()}`)
    } catch (error) {
      log(`[usage] the damaged ledger could not be set aside: ${errorMessage(error)}`)
    }
  }
}

/** Each save makes a new file. Undefined when there is none that can be read. */
function versionOf(path: string): string | undefined {
  try {
    const { ino, mtimeMs } = statSync(path)
    return `${ino} ${mtimeMs}`
  } catch {
    return undefined
  }
}

function isMiscounted({ providerId, totalTokens }: UsageEntry): boolean {
  return providerId === 'user-google' && totalTokens > IMPOSSIBLE_GEMINI_TOKENS
}
