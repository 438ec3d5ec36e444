/**
 * Encrypts with a key that lies in the system keyring, so that every process of the user can decrypt what another encrypted
 * and nobody else can. Keys are never replaced: each lies there under an id of its own, which every encrypted text carries.
 */
import { spawnSync } from 'node:child_process'
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import type { SystemHost } from '../../desktop-shell.ts'

const CIPHER = 'aes-256-gcm'
const KEY_LENGTH = 32
const OWNER = ['application', 'tarvio']
/** An encrypted text is the id of its key, a nonce, the tag that seals it and the text itself. */
const NONCE_START = 8
const TAG_START = NONCE_START + 12
const TEXT_START = TAG_START + 16
/** The keyring may first ask the user to unlock it. */
const LONGEST_WAIT_MS = 60_000

export class KeyringSecrets {
  /** undefined until first needed, null without a keyring. */
  #key: Buffer | null | undefined

  readonly available: Secrets['available'] = () => {
    if (this.#key === undefined) this.#key = findOrCreateKey()
    return this.#key !== null
  }

  readonly encrypt: Secrets['encrypt'] = (text) => {
    const key = this.#needKey()
    const nonce = randomBytes(TAG_START - NONCE_START)
    const cipher = createCipheriv(CIPHER, key, nonce)
    const encrypted = [cipher.update(text, 'utf8'), cipher.final()]
    return Buffer.concat([idOf(key), nonce, cipher.getAuthTag(), ...encrypted])
  }

  readonly decrypt: Secrets['decrypt'] = (bytes) => {
    const ownKey = this.#needKey()
    const id = bytes.subarray(0, NONCE_START)
    const key = idOf(ownKey).equals(id) ? ownKey : lookUpKey(['key', id.toString('hex')])
    if (!key) throw new Error('The system keyring has no key for this secret')
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(NONCE_START, TAG_START))
    decipher.setAuthTag(bytes.subarray(TAG_START, TEXT_START))
    return Buffer.concat([decipher.update(bytes.subarray(TEXT_START)), decipher.final()]).toString('utf8')
  }

  #needKey(): Buffer {
    if (!this.available()) throw new Error('The system keyring is not available')
    return this.#key!
  }
}
type Secrets = SystemHost['secrets']

function findOrCreateKey(): Buffer | null {
  const found = lookUpKey()
  if (found !== null) return found ?? null
  const key = randomBytes(KEY_LENGTH)
  const attributes = [...OWNER, 'key', idOf(key).toString('hex')]
  const stored = runSecretTool(['store', '--label=Tarvio', ...attributes], key.toString('hex'))
  return stored.status === 0 ? key : null
}

/** null: the keyring holds no such key; undefined: there is no keyring, or the user left it locked. */
function lookUpKey(attributes: string[] = []): Buffer | null | undefined {
  const { status, stdout } = runSecretTool(['lookup', ...OWNER, ...attributes])
  if (status === null) return undefined
  const key = Buffer.from(stdout, 'hex')
  return key.length === KEY_LENGTH ? key : null
}

/** A key goes through input and output only: anyone on the machine can read a command line. */
function runSecretTool(args: string[], input = '') {
  return spawnSync('secret-tool', args, { input, encoding: 'utf8', timeout: LONGEST_WAIT_MS })
}

function idOf(key: Buffer): Buffer {
  return createHash('sha256').update(key).digest().subarray(0, NONCE_START)
}
