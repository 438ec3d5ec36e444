import { createHash } from 'node:crypto'

/** Where one account of this device keeps everything it owns. */
export type AccountProfile = {
  /** The hosted sign-in service's user id. */
  clerkUserId: string
  /** The same as a safe folder name. */
  profileId: string
  /** Agents, organisation files, memory, ledgers, skills, traces. */
  tarvioRoot: string
  /** Databases, preferences, usage, orbs, media, tokens. */
  userDataRoot: string
}

/** Stands in both id fields while nobody is signed in. */
export const SIGNED_OUT_PROFILE_ID = '__signed_out__'

const MAX_READABLE_LENGTH = 96

/** A hash keeps ids apart that would otherwise become the same folder. */
export function sanitizeProfileId(userId: string): string {
  const trimmed = userId.trim()
  const readable = trimmed
    .replace(/[^A-Za-z0-9._-]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, MAX_READABLE_LENGTH)
  const isRelativeFolder = /^\.+$/.test(readable)
  if (readable && readable === trimmed && !isRelativeFolder) return readable

  const hash = createHash('sha256')
    .update(trimmed || 'anonymous')
    .digest('hex')
  return `${readable || 'user'}-${hash.slice(0, 12)}`
}

/** Begin the lines of the log after which nothing is written of the account before. Its agents still end their runs until then. */
export const PROFILE_NOTES = {
  mounted: '[profiles] mounted',
  cleared: '[profiles] cleared signed-in profile',
  failed: '[profiles] profile could not be mounted',
} as const

/**
 * Signs a user in, or out with null; one switch runs after the other. Rejects when the account's profile could not be
 * mounted: then nobody is signed in.
 */
export type QueueProfileSwitch = (userId: string | null, reason: string) => Promise<void>
