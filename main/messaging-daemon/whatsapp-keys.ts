/**
 * What WhatsApp's encryption has to remember: the pairing itself in the credential store, and the keys of all conversations in a
 * database of their own, which survives a crash.
 */
import {
  type AuthenticationCreds,
  BufferJSON,
  initAuthCreds,
  proto,
  type SignalDataSet,
  type SignalKeyStore,
} from 'baileys'
import { DatabaseFile } from '../database-file.ts'
import { type CredStore, WHATSAPP_CREDENTIALS } from '../messaging/credential-store.ts'

export class WhatsAppKeys implements SignalKeyStore {
  readonly #file: DatabaseFile

  constructor(path: string, log: (message: string) => void) {
    this.#file = new DatabaseFile({
      locate: () => path,
      createTables: (db) =>
        db.exec('CREATE TABLE IF NOT EXISTS keys (type TEXT, id TEXT, value TEXT NOT NULL, PRIMARY KEY (type, id))'),
      log,
    })
  }

  /**
   * An id without a row is left out of the result instead of standing there as null: asked for
   * ['1', '2'] with only '1' stored, it returns an object with the key '1' alone.
   */
  get: SignalKeyStore['get'] = (type, ids) => {
    const find = this.#file.open().prepare('SELECT value FROM keys WHERE type = ? AND id = ?')
    const found = ids.flatMap((id) => {
      const row = find.get(type, id)
      if (!row) return []
      const value = JSON.parse(String(row['value']), BufferJSON.reviver)
      // Parsing gives a plain object, but the library works with these keys as protobuf messages,
      // so they are built anew.
      return [[id, type === 'app-state-sync-key' ? proto.Message.AppStateSyncKeyData.fromObject(value) : value]]
    })
    return Object.fromEntries(found)
  }

  /**
   * Handles all types and ids of one call within a single change of the database. A null value
   * deletes its row, which is how the library drops a key.
   */
  set(changes: SignalDataSet): void {
    this.#file.change((db) => {
      const store = db.prepare('INSERT OR REPLACE INTO keys (type, id, value) VALUES (?, ?, ?)')
      const forget = db.prepare('DELETE FROM keys WHERE type = ? AND id = ?')
      for (const [type, values] of Object.entries(changes)) {
        for (const [id, value] of Object.entries(values ?? {})) {
          if (value) store.run(type, id, JSON.stringify(value, BufferJSON.replacer))
          else forget.run(type, id)
        }
      }
    })
  }

  /**
   * Comes last in the connector's run, after the socket has ended or its goodbye has taken too
   * long, since the socket reads and writes keys until then.
   */
  close(): void {
    this.#file.close()
  }
}

/** Those of a new device when this one is not paired yet. */
export async function readWhatsAppCredentials(store: CredStore): Promise<AuthenticationCreds> {
  const stored = await store.get(WHATSAPP_CREDENTIALS)
  // New credentials are not stored here. That happens when the library reports its first update of
  // them.
  return stored ? JSON.parse(stored, BufferJSON.reviver) : initAuthCreds()
}

export async function saveWhatsAppCredentials(store: CredStore, credentials: AuthenticationCreds): Promise<void> {
  // Plain JSON would not bring binary keys back as buffers. The replacer marks them so that the
  // reviver in readWhatsAppCredentials can restore them.
  await store.set(WHATSAPP_CREDENTIALS, JSON.stringify(credentials, BufferJSON.replacer))
}
