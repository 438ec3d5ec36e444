/**
 * Data written before there were accounts lies in the device's own folders. It belongs to the first account that signs in;
 * a marker remembers which, so that no later account ever receives a part of it.
 */
import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { AccountProfile } from './account-profile.ts'

const MARKER_FILE = 'profile-migration-v1.json'
const DEVICE_PRICES = join('tarvio', 'pricing-config.json')

const LEGACY_TARVIO_HOME_ENTRIES = [
  'agents',
  'org',
  'departments',
  'orgs',
  'deliveries.jsonl',
  'memory',
  'main-chat',
  'claude-code',
  'codex',
  'gemini',
  'computer-use',
  'mcp-tokens',
  'skills',
  'commands',
  'cua-runs',
  'cu-session',
  'likes.json',
  'memory.json',
  'account.json',
  'user',
  'pmset-state.json',
  'server-mode.json',
  '.orgchart-migrated-v1',
  '.orgboard-template-v1',
  '.orgboard-template-seed.lock',
]

/** A database brings its two side files along. */
const LEGACY_USER_DATA_ENTRIES = [
  'tarvio-chats.db',
  'tarvio-channels.db',
  'external-channels.sqlite',
  'tarvio-events.db',
  'chat-read-state.json',
  'connector-state.json',
  'custom-mcp-servers.json',
  'custom-api-providers.json',
  'mcp-connection-prefs.json',
  'preferences.json',
  'subscriptions.db',
  'cred-store',
  'connectors',
  'channel-files',
  'sync-state.json',
  'sync-migration-state.json',
  'sync-device-id',
  'settings.json',
  'scheduled-jobs.json',
  'brain',
  'orbs',
  'orb-storage',
  'tts-cache',
  'tarvio',
  'deliveries',
]

export type MoveResult = {
  src: string
  dest: string
  moved: boolean
  skipped?: 'missing-source' | 'destination-exists'
  error?: string
}

export type MigrationMarker = AccountProfile & {
  version: 1
  migratedAt: string
  moves: MoveResult[]
}

export type DeviceFolders = { tarvioHome: string; userData: string }

/** Stands in the place of an account's id when the marker cannot be read: then no account receives anything. */
const UNREADABLE_MARKER_ID = 'unknown-corrupt-marker'

export function migrateLegacyAccountData(
  profile: AccountProfile,
  device: DeviceFolders,
  log: (message: string) => void,
): MigrationMarker {
  const earlier = readMigrationMarker(device.tarvioHome)
  if (earlier?.clerkUserId === UNREADABLE_MARKER_ID) {
    log(`[profiles] ${MARKER_FILE} is unreadable; legacy account data stays where it is`)
  }
  if (earlier && earlier.clerkUserId !== profile.clerkUserId) return earlier

  const claim: MigrationMarker = { version: 1, migratedAt: new Date().toISOString(), moves: [], ...earlier, ...profile }
  // Claimed before anything moves: after a crash in the middle, the rest still belongs to this account.
  if (!earlier) writeMigrationMarker(device.tarvioHome, claim)

  const moves = [
    ...LEGACY_TARVIO_HOME_ENTRIES.map((name) =>
      moveLegacyPath(join(device.tarvioHome, name), join(profile.tarvioRoot, name)),
    ),
    ...LEGACY_USER_DATA_ENTRIES.flatMap((name) =>
      moveLegacyUserData(join(device.userData, name), join(profile.userDataRoot, name)),
    ),
  ]
  // The prices lie in a folder that moves, but they are the device's.
  moveLegacyPath(join(profile.userDataRoot, DEVICE_PRICES), join(device.userData, DEVICE_PRICES))

  const marker = { ...claim, moves: [...claim.moves, ...moves] }
  writeMigrationMarker(device.tarvioHome, marker)
  const moved = moves.filter((move) => move.moved).length
  const failed = moves.filter((move) => move.error !== undefined).length
  log(`[profiles] migrated legacy account data to ${profile.profileId}: ${moved} moved, ${failed} failed`)
  return marker
}

export function readMigrationMarker(tarvioHome: string): MigrationMarker | null {
  const file = readJsonFile(join(tarvioHome, MARKER_FILE))
  if (file.ok && isMigrationMarker(file.value)) return file.value
  if (!file.ok && file.reason === 'missing') return null
  return {
    version: 1,
    migratedAt: new Date().toISOString(),
    clerkUserId: UNREADABLE_MARKER_ID,
    profileId: UNREADABLE_MARKER_ID,
    tarvioRoot: '',
    userDataRoot: '',
    moves: [],
  }
}

function isMigrationMarker(value: unknown): value is MigrationMarker {
  const marker = value as MigrationMarker | null
  return marker?.version === 1 && typeof marker.clerkUserId === 'string' && Array.isArray(marker.moves)
}

function writeMigrationMarker(tarvioHome: string, marker: MigrationMarker) {
  writeFileAtomically(join(tarvioHome, MARKER_FILE), JSON.stringify(marker, null, 2), 0o600)
}

function moveLegacyUserData(src: string, dest: string): MoveResult[] {
  return /\.(db|sqlite)$/.test(src) ? moveLegacyDatabase(src, dest) : [moveLegacyPath(src, dest)]
}

/**
 * A database and its side files move together or not at all, because SQLite replays a write-ahead log into whatever
 * database it lies beside. The database goes last: a move that a crash cut short is then completed by the next one.
 */
function moveLegacyDatabase(src: string, dest: string): MoveResult[] {
  const files = ['', '-wal', '-shm'].map((ending) => ({ src: src + ending, dest: dest + ending }))
  const notMoved = (why: Pick<MoveResult, 'skipped' | 'error'>) =>
    files.map((file) => ({ ...file, moved: false, ...why }))
  if (!existsSync(src)) return notMoved({ skipped: 'missing-source' })
  if (files.some((file) => existsSync(file.src) && existsSync(file.dest))) {
    return notMoved({ skipped: 'destination-exists' })
  }

  const results: MoveResult[] = []
  for (const file of files.toReversed()) {
    const result = moveLegacyPath(file.src, file.dest)
    if (result.error !== undefined && !result.moved) {
      for (const { src, dest, moved } of results) if (moved) moveLegacyPath(dest, src)
      return notMoved({ error: result.error })
    }
    results.unshift(result)
  }
  return results
}

function moveLegacyPath(src: string, dest: string): MoveResult {
  if (!existsSync(src)) return { src, dest, moved: false, skipped: 'missing-source' }
  if (existsSync(dest)) return { src, dest, moved: false, skipped: 'destination-exists' }
  try {
    mkdirSync(dirname(dest), { recursive: true })
    renameOrCopy(src, dest)
  } catch (error) {
    return { src, dest, moved: false, error: errorMessage(error) }
  }
  try {
    rmSync(src, { recursive: true, force: true })
    return { src, dest, moved: true }
  } catch (error) {
    return { src, dest, moved: true, error: `copied, but the source stays: ${errorMessage(error)}` }
  }
}

/** A copy to another volume appears under its name only when it is complete. */
function renameOrCopy(src: string, dest: string) {
  try {
    renameSync(src, dest)
  } catch {
    const copy = `${dest}.copying`
    try {
      rmSync(copy, { recursive: true, force: true })
      cpSync(src, copy, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true })
      renameSync(copy, dest)
    } catch (error) {
      rmSync(copy, { recursive: true, force: true })
      throw error
    }
  }
}
