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

const KEPT_MS = 30 * 24 * 60 * 60 * 1_000
/** An earlier version counted a whole Gemini CLI session anew for each of its messages. */
const IMPOSSIBLE_GEMINI_TOKENS = 2_000_000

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

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get entries(): readonly UsageEntry[] {
    return this.#entries
  }

  add(entry: UsageEntry): void {
    for (const list of [this.#entries, this.#unsaved, this.session]) list.push(entry)
    this.#hasChanged = true
  }

  save(): void {
    const { path, now, log } = this.#dependencies
    this.#takeInOthers()
    if (!this.#hasChanged) return
    try {
      const oldest = now() - KEPT_MS
      const entries = this.#entries.filter(({ timestamp }) => timestamp > oldest)
      writeFileAtomically(path, JSON.stringify({ entries }))
      this.#version = versionOf(path)
      this.#unsaved = []
      this.#hasChanged = false
    } catch (error) {
      log(`[usage] the ledger could not be saved: ${errorMessage(error)}`)
    }
  }

  /** Saves what is new and reads the file again when it is needed. What cannot be saved stays in memory. */
  close(): void {
    this.save()
    if (!this.#hasChanged) this.#loaded = undefined
  }

  get #entries(): UsageEntry[] {
    this.#loaded ??= this.#read() ?? []
    return this.#loaded
  }

  #takeInOthers() {
    if (!this.#loaded || versionOf(this.#dependencies.path) === this.#version) return
    const saved = this.#read()
    if (saved) this.#loaded = [...saved, ...this.#unsaved]
    else this.#hasChanged = true // no usable file is left, so all that is known here is saved again
  }

  /** null when there is no file, or none that can be used. */
  #read(): UsageEntry[] | null {
    const { path, now } = this.#dependencies
    this.#version = versionOf(path)
    const file = readJsonFile(path)
    if (!file.ok) {
      if (file.reason === 'unreadable') this.#setAside(file.error)
      return null
    }
    const stored = isRecord(file.value) && Array.isArray(file.value['entries']) ? file.value['entries'] : []
    const recent = stored.filter(isUsageEntry).filter(({ timestamp }) => timestamp > now() - KEPT_MS)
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
