/**
 * The secrets by which the user's bots and numbers are reached. The app stores what the user pastes, and the messaging daemon
 * reads it without the app, so both find it in the same plain files, which only the user may read.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { resolveUserDataPath } from '../app/accounts/user-data-path.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

const KEYCHAIN_SERVICE = 'com.tarvio.cred-store'

export const TELEGRAM_TOKEN = 'telegram:telegram:default:token'
export const SLACK_BOT_TOKEN = 'slack:default:bot-token'
export const SLACK_APP_TOKEN = 'slack:default:app-token'
export const WHATSAPP_CREDENTIALS = 'whatsapp:default:auth:creds'

export type CredStore = {
  set(key: string, value: string): Promise<void>
  /** null when there is none. */
  get(key: string): Promise<string | null>
  delete(key: string): Promise<void>
}

export type CredStoreOptions = {
  secureStorage?: { available(): boolean; encrypt(text: string): Uint8Array; decrypt(bytes: Uint8Array): string }
  keychain?: {
    store(service: string, account: string, password: string): Promise<void>
    read(service: string, account: string): Promise<string | null>
    delete(service: string, account: string): Promise<void>
  }
  fileBackend?: FileBackend
}

type FileBackend = {
  write(key: string, bytes: Uint8Array): void
  read(key: string): Uint8Array | null
  remove(key: string): void
}

/** Without options, the files are those of the account that is mounted. */
export function createCredStore(options: CredStoreOptions = {}): CredStore {
  const {
    secureStorage,
    keychain,
    fileBackend: files = credentialFiles(() => resolveUserDataPath(process.env)),
  } = options
  if (keychain && !secureStorage?.available()) {
    return {
      set: (key, value) => keychain.store(KEYCHAIN_SERVICE, key, value),
      get: (key) => keychain.read(KEYCHAIN_SERVICE, key),
      delete: (key) => keychain.delete(KEYCHAIN_SERVICE, key),
    }
  }
  const secure = secureStorage?.available() ? secureStorage : null
  return {
    async set(key, value) {
      files.write(key, secure ? secure.encrypt(value) : Buffer.from(value))
    },
    async get(key) {
      const bytes = files.read(key)
      if (!bytes) return null
      return secure ? secure.decrypt(bytes) : Buffer.from(bytes).toString()
    },
    async delete(key) {
      files.remove(key)
    },
  }
}

export function credentialFiles(locateUserData: () => string): FileBackend {
  const folder = () => join(locateUserData(), 'cred-store')
  const pathOf = (key: string) => join(folder(), encodeURIComponent(key))
  return {
    write(key, bytes) {
      mkdirSync(folder(), { recursive: true, mode: 0o700 })
      writeFileAtomically(pathOf(key), bytes, 0o600)
    },
    read(key) {
      try {
        return readFileSync(pathOf(key))
      } catch {
        return null
      }
    },
    remove(key) {
      try {
        rmSync(pathOf(key), { force: true })
      } catch {
        // What can't be removed stays, as the user's own files do.
      }
    },
  }
}
