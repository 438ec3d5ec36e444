/**
 * Who is signed in to the mounted profile. The record is also the app's evidence that somebody is: without it the wizard
 * asks for a sign-in.
 */
import { rmSync } from 'node:fs'
import type { TarvioAccount } from '../../../window-bridge/account.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/** What a sign-in tells about a user; it comes from outside, so each field may be anything. */
export type SignedInProfile = { email?: unknown; name?: unknown; givenName?: unknown; pictureUrl?: unknown }

const MAX_TEXT_LENGTH = 512
const MAX_ADDRESS_LENGTH = 2048

type Dependencies = {
  /** Asked at each use, because a switch of accounts moves it. */
  locateFile: () => string
  now: () => number
  log: (message: string) => void
}

export class AccountRecord {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  readTarvioAccount(): TarvioAccount | null {
    const file = readJsonFile(this.#dependencies.locateFile())
    if (!file.ok && file.reason === 'unreadable') {
      this.#dependencies.log(`[auth] the account record is unreadable, the user has to sign in again: ${file.error}`)
    }
    if (!file.ok || !isRecord(file.value)) return null
    const { signedInAt, ...profile } = file.value
    return toAccount(profile, isNumber(signedInAt) ? signedInAt : this.#dependencies.now())
  }

  /** Answers what was written; without an e-mail address that is nothing. */
  saveTarvioAccount(profile: SignedInProfile): TarvioAccount | null {
    const account = toAccount(profile, this.#dependencies.now())
    if (account) writeFileAtomically(this.#dependencies.locateFile(), JSON.stringify(account, null, 2), 0o600)
    return account
  }

  clearTarvioAccount(): void {
    try {
      rmSync(this.#dependencies.locateFile(), { force: true })
    } catch (error) {
      this.#dependencies.log(`[auth] account record not deleted: ${errorMessage(error)}`)
    }
  }
}

function toAccount(profile: SignedInProfile, signedInAt: number): TarvioAccount | null {
  const email = cleanText(profile.email)
  if (!email) return null
  return {
    email,
    name: cleanText(profile.name),
    pictureUrl: cleanText(profile.pictureUrl, MAX_ADDRESS_LENGTH),
    givenName: cleanText(profile.givenName),
    signedInAt,
  }
}

function cleanText(value: unknown, maxLength = MAX_TEXT_LENGTH): string | null {
  return typeof value === 'string' ? value.trim().slice(0, maxLength) || null : null
}
