/** What the page's cloud sync has to remember on this device, for each account. A damaged file reads as empty. */
import { readFileSync } from 'node:fs'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isBoolean, isNumber, isRecord, isText, oneOf } from '../../../window-bridge/shapes.ts'
import { SYNC_KINDS, type SyncKind, type SyncMigrationState } from '../../../window-bridge/sync.ts'
import { JsonRecordFile } from '../../files/json-record-file.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/**
 * An id has to be 8 to 128 characters long to be written. Reading asks for the lower bound only,
 * so a file cut short counts as no id.
 */
const MIN_DEVICE_ID_LENGTH = 8
const MAX_DEVICE_ID_LENGTH = 128

const isSyncKind = oneOf(...SYNC_KINDS)

type Dependencies = {
  /** Of the account that is mounted by now. */
  locate: (name: string) => string
  now: () => number
  log: (message: string) => void
}

export class SyncFiles {
  readonly #dependencies: Dependencies
  readonly #migrationState: JsonRecordFile
  readonly #lastSeen: JsonRecordFile

  constructor(dependencies: Dependencies) {
    const { locate, log } = dependencies
    this.#dependencies = dependencies
    // The path is handed over as a function and not fixed here, since another account may be
    // mounted while this object lives.
    this.#migrationState = new JsonRecordFile({ locate: () => locate('sync-migration-state.json'), log })
    this.#lastSeen = new JsonRecordFile({ locate: () => locate('sync-state.json'), log })
  }

  readDeviceId(): string | null {
    try {
      // Trimmed before it is measured, so a line break at the end does not count towards the
      // length: '1234567' and a line break are 7 characters and give null.
      const id = readFileSync(this.#locateDeviceId(), 'utf8').trim()
      return id.length >= MIN_DEVICE_ID_LENGTH ? id : null
    } catch {
      return null // the page makes one
    }
  }

  writeDeviceId(id: unknown): boolean {
    if (!isText(id) || id.length < MIN_DEVICE_ID_LENGTH || id.length > MAX_DEVICE_ID_LENGTH) return false
    return this.#attempt(() => writeFileAtomically(this.#locateDeviceId(), id))
  }

  readMigrationState(): SyncMigrationState | null {
    // Read directly, so that a missing or damaged file gives null. An empty record would pass
    // through toMigrationState and come out as a migration that was begun but not done.
    const file = readJsonFile(this.#dependencies.locate('sync-migration-state.json'))
    return file.ok && isRecord(file.value) ? toMigrationState(file.value) : null
  }

  writeMigrationState(state: unknown): boolean {
    if (!isRecord(state)) return false
    return this.#attempt(() => this.#migrationState.update(toMigrationState(state)))
  }

  getAllLastSeen(): Partial<Record<SyncKind, number>> {
    // Each entry is judged alone: from {"agents":"5","chats":10} only chats stays, as
    // Number.isFinite does not convert text.
    return Object.fromEntries(
      Object.entries(this.#lastSeen.read()).filter(([kind, time]) => isSyncKind(kind) && Number.isFinite(time)),
    )
  }

  getLastSeen(kind: unknown): number {
    return isSyncKind(kind) ? (this.getAllLastSeen()[kind] ?? 0) : 0
  }

  /** It never goes back, and so never ahead of the clock either: what is changed until then would not be fetched. */
  setSyncLastSeen(kind: unknown, value: unknown): boolean {
    // NaN has to be stopped here: it would pass through Math.min, and no comparison with it holds,
    // so the check for an older time would not catch it.
    if (!isSyncKind(kind) || !isNumber(value) || !Number.isFinite(value) || value < 0) return false
    // With the clock at 1000, a value of 5000 is kept as 1000.
    const time = Math.min(value, this.#dependencies.now())
    // An older or equal time is a success without a write: after 10, a 5 answers true and 10
    // stays.
    if (this.getLastSeen(kind) >= time) return true
    return this.#attempt(() => this.#lastSeen.update({ [kind]: time }))
  }

  #locateDeviceId() {
    return this.#dependencies.locate('sync-device-id')
  }

  #attempt(write: () => void): boolean {
    try {
      write()
      return true
    } catch (error) {
      this.#dependencies.log(`not written: ${errorMessage(error)}`)
      return false
    }
  }
}

/** Names all fields, so that an earlier record leaves nothing behind. */
function toMigrationState({ migrated, migratedAt, version }: Record<string, unknown>) {
  // A field of the wrong type becomes undefined, which still replaces an earlier value in the
  // update and is then left out of the JSON.
  return {
    migrated: isBoolean(migrated) && migrated,
    migratedAt: isNumber(migratedAt) ? migratedAt : undefined,
    version: isNumber(version) ? version : undefined,
  }
}
