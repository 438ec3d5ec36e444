import type { SystemHost } from '../../desktop/desktop-shell.ts'

/** How a secret stands in a file: encrypted where the system can do that, as base64 beside a flag that says so. */
export type StoredSecret = { stored: string; encrypted: boolean }

export function storeSecret(secrets: SystemHost['secrets'], secret: string): StoredSecret {
  if (!secrets.available()) return { stored: secret, encrypted: false }
  return { stored: secrets.encrypt(secret).toString('base64'), encrypted: true }
}

/** null when the secret can no longer be decrypted, for example because the system's keyring was replaced. */
export function readStoredSecret(secrets: SystemHost['secrets'], { stored, encrypted }: StoredSecret): string | null {
  if (!encrypted) return stored
  try {
    return secrets.decrypt(Buffer.from(stored, 'base64'))
  } catch {
    return null
  }
}
