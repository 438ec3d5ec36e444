/**
 * Encrypts with a key that lies in the system keyring, so that every process of the user can decrypt what another encrypted
 * and nobody else can. Keys are never replaced: every encrypted text carries the id of its own.
 *
 * A keyring that is new or locked asks the user for a password. Nobody waits for that: until it is open, a new key lies in a
 * file that only the user can read.
 */
import { execFile, spawnSync } from 'node:child_process'
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import type { SystemHost } from '../desktop-shell.ts'

const CIPHER = 'aes-256-gcm'
const KEY_LENGTH = 32
const WRITTEN_KEY = /\b[0-9a-f]{64}\b/g
const OWNER = ['application', 'tarvio']
const UNLOCKED_KEYS = ['search', '--all', ...OWNER]
const ALL_KEYS = ['search', '--all', '--unlock', ...OWNER]
/** An encrypted text is the id of its key, a nonce, the tag that seals it and the text itself. */
const NONCE_START = 8
const TAG_START = NONCE_START + 12
const TEXT_START = TAG_START + 16
/** Usually a few milliseconds, since nothing is unlocked for it; but the keyring may have to be started first. */
const MAX_SEARCH_MS = 2_000
/** So long a search counts: whoever reads hundreds of secrets asks again for each that is locked. */
const SEARCH_COUNTS_MS = 1_000

type Secrets = SystemHost['secrets']

export class KeyringSecrets implements Secrets {
  readonly #newKeyFile: string
  readonly #keys: Buffer[] = []
  readonly #closing = new AbortController()
  #wasLocked = false
  #lastSearch = { at: Number.NEGATIVE_INFINITY, hasKeyring: false }

  constructor(newKeyFile: string) {
    this.#newKeyFile = newKeyFile
  }

  readonly available: Secrets['available'] = () => this.#keys.length > 0 || this.#readKeys()

  readonly encrypt: Secrets['encrypt'] = (text) => {
    if (!this.available()) throw new Error('The system keyring is not available')
    const key = this.#keys[0] ?? this.#createKey()
    const nonce = randomBytes(TAG_START - NONCE_START)
    const cipher = createCipheriv(CIPHER, key, nonce)
    const encrypted = [cipher.update(text, 'utf8'), cipher.final()]
    return Buffer.concat([idOf(key), nonce, cipher.getAuthTag(), ...encrypted])
  }

  readonly decrypt: Secrets['decrypt'] = (bytes) => {
    const id = bytes.subarray(0, NONCE_START)
    const findKey = () => this.#keys.find((key) => idOf(key).equals(id))
    if (!findKey()) this.#readKeys()
    const key = findKey()
    if (!key) {
      this.#wasLocked = true
      throw new Error('The system keyring is locked or has no key for this secret')
    }
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(NONCE_START, TAG_START))
    decipher.setAuthTag(bytes.subarray(TAG_START, TEXT_START))
    return Buffer.concat([decipher.update(bytes.subarray(TEXT_START)), decipher.final()]).toString('utf8')
  }

  readonly unlock: Secrets['unlock'] = async () => {
    await this.#moveNewKeys()
    return this.#learnKeys(await this.#runSecretTool(ALL_KEYS)) && this.#wasLocked
  }

  /** A question for a password that is still open closes with it. */
  close() {
    this.#closing.abort()
  }

  /** Answers whether secrets can be encrypted. */
  #readKeys(): boolean {
    if (existsSync(this.#newKeyFile)) this.#learnKeys(readFileSync(this.#newKeyFile, 'utf8'))
    if (performance.now() - this.#lastSearch.at > SEARCH_COUNTS_MS) {
      const options = { encoding: 'utf8', timeout: MAX_SEARCH_MS } as const
      const { status, stdout } = spawnSync('secret-tool', UNLOCKED_KEYS, options)
      this.#learnKeys(stdout)
      this.#lastSearch = { at: performance.now(), hasKeyring: status === 0 }
    }
    return this.#lastSearch.hasKeyring || this.#keys.length > 0
  }

  /** Answers whether one of them is new. */
  #learnKeys(text: string | null): boolean {
    const found = text?.match(WRITTEN_KEY)?.map((key) => Buffer.from(key, 'hex')) ?? []
    const learned = found.filter((key) => !this.#keys.some((known) => known.equals(key)))
    this.#keys.push(...learned)
    return learned.length > 0
  }

  #createKey(): Buffer {
    const key = randomBytes(KEY_LENGTH)
    mkdirSync(dirname(this.#newKeyFile), { recursive: true })
    // Another process may do the same at this moment; both keys then stand in the file.
    appendFileSync(this.#newKeyFile, `${key.toString('hex')}\n`, { mode: 0o600 })
    this.#keys.push(key)
    this.#moveNewKeys().catch((error) => console.warn(`[desktop] a key stays outside the keyring: ${error.message}`))
    return key
  }

  async #moveNewKeys() {
    if (!existsSync(this.#newKeyFile)) return
    for (const key of readFileSync(this.#newKeyFile, 'utf8').match(WRITTEN_KEY) ?? []) {
      const attributes = [...OWNER, 'key', idOf(Buffer.from(key, 'hex')).toString('hex')]
      const stored = await this.#runSecretTool(['store', '--label=Tarvio', ...attributes], key)
      if (stored === null) return // asked again at the next start
    }
    rmSync(this.#newKeyFile, { force: true })
  }

  /** null when it failed, for example because the user typed no password. */
  #runSecretTool(args: string[], input = ''): Promise<string | null> {
    return new Promise((resolve) => {
      const tool = execFile('secret-tool', args, { signal: this.#closing.signal }, (error, stdout) =>
        resolve(error ? null : stdout),
      )
      // A key goes through input and output only: anyone on the machine can read a command line.
      tool.stdin!.on('error', () => {}).end(input)
    })
  }
}

function idOf(key: Buffer): Buffer {
  return createHash('sha256').update(key).digest().subarray(0, NONCE_START)
}
