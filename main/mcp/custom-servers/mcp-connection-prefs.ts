/*
 * Keeps for each server id whether the user has disconnected it and when it last connected. The
 * file is read at the first use and then held as a map. A change goes into the map first, and then
 * the whole map is written. After a change of account reset() must be called, or the choices of
 * the account before stay in force.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'

type ConnectionPref = { userDisconnected: boolean; lastConnectedAt: number | null }

type Dependencies = {
  /** `mcp-connection-prefs.json` of the account. */
  file: JsonRecordFile
  now: () => number
  log: (message: string) => void
}

/** Remembers which servers the user has disconnected: nothing connects them again by itself. */
export class McpConnectionPrefs {
  readonly #dependencies: Dependencies
  #loaded: Map<string, ConnectionPref> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  markUserDisconnected(serverId: string): void {
    this.#set(serverId, { userDisconnected: true })
  }

  /**
   * Writes only if there is something to clear, so a server without an entry gets none.
   */
  clearUserDisconnected(serverId: string): void {
    if (!this.shouldAutoReconnect(serverId)) this.#set(serverId, { userDisconnected: false })
  }

  markConnected(serverId: string): void {
    this.#set(serverId, { userDisconnected: false, lastConnectedAt: this.#dependencies.now() })
  }

  /**
   * A server without an entry may be connected.
   */
  shouldAutoReconnect(serverId: string): boolean {
    return !this.#prefs.get(serverId)?.userDisconnected
  }

  /** The next call reads the file of whichever account is signed in by then. */
  reset(): void {
    this.#loaded = undefined
  }

  get #prefs(): Map<string, ConnectionPref> {
    this.#loaded ??= readPrefs(this.#dependencies.file.read())
    return this.#loaded
  }

  /** A choice that cannot be saved still holds until the app ends. */
  #set(serverId: string, changes: Partial<ConnectionPref>) {
    const { file, log } = this.#dependencies
    const pref = this.#prefs.get(serverId) ?? { userDisconnected: false, lastConnectedAt: null }
    // Merged over the earlier entry, so a disconnect leaves lastConnectedAt as it was.
    this.#prefs.set(serverId, { ...pref, ...changes })
    try {
      file.update({ version: 1, connectors: Object.fromEntries(this.#prefs) })
    } catch (error) {
      log(`failed to write prefs: ${errorMessage(error)}`)
    }
  }
}

/**
 * Entries of a wrong shape are dropped one by one, so a bad one does not cost the others.
 */
function readPrefs({ connectors }: Record<string, unknown>): Map<string, ConnectionPref> {
  const entries = isRecord(connectors) ? Object.entries(connectors) : []
  return new Map(
    entries.filter(([, pref]) => isRecord(pref)).map(([serverId, pref]) => [serverId, readPref(pref as object)]),
  )
}

/**
 * Only the boolean true counts as disconnected: 1 or the text 'true' reads as false.
 */
function readPref({ userDisconnected, lastConnectedAt }: { userDisconnected?: unknown; lastConnectedAt?: unknown }) {
  return {
    userDisconnected: userDisconnected === true,
    lastConnectedAt: typeof lastConnectedAt === 'number' ? lastConnectedAt : null,
  }
}
