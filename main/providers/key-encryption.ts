/** How API keys are stored: encrypted where the system can do it. */
import type { SystemHost } from '../../desktop/desktop-shell.ts'

export type Secrets = SystemHost['secrets']
export type StoredKey = { apiKey: string; encrypted: boolean }

export function encryptKey(secrets: Secrets, apiKey: string): StoredKey {
  if (!secrets.available()) return { apiKey, encrypted: false }
  return { apiKey: apiKey && secrets.encrypt(apiKey).toString('base64'), encrypted: true }
}

/** A key that cannot be decrypted is answered as stored; its provider then refuses it, which the user is told. */
export function decryptKey(secrets: Secrets, { apiKey, encrypted }: StoredKey, onFailure?: () => void): string {
  if (!apiKey || !encrypted || !secrets.available()) return apiKey
  try {
    return secrets.decrypt(Buffer.from(apiKey, 'base64'))
  } catch {
    onFailure?.()
    return apiKey
  }
}

/** A key with other characters would fail with an error text that holds the key itself. */
export function isSendableKey(apiKey: string): boolean {
  return /^[\x20-\x7e]+$/.test(apiKey)
}
