/**
 * Whose data the app works on. Everything that belongs to an account is found through here at the moment of use, never
 * through a path that was kept: after a switch of accounts the same call answers the other account's path.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { type AccountProfile, SIGNED_OUT_PROFILE_ID, sanitizeProfileId } from './account-profile.ts'
import { migrateLegacyAccountData } from './legacy-migration.ts'
import { resolveUserDataPath } from './user-data-path.ts'

const ACTIVE_PROFILE_FILE = 'active-profile-v1.json'

type Dependencies = {
  /** Absent in a process without a desktop shell. */
  shellUserDataFolder?: () => string
  homeFolder: string
  /** The mounted profile is written here too, so that child processes find it. */
  environment: NodeJS.ProcessEnv
  log: (message: string) => void
}

export class AccountProfiles {
  readonly #dependencies: Dependencies
  #activeProfile: AccountProfile | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- folders of the device, shared by all accounts

  resolveUserDataPath(applicationName?: string): string {
    return resolveUserDataPath(this.#dependencies.environment, applicationName)
  }

  getDeviceUserDataPath(): string {
    return this.#dependencies.shellUserDataFolder?.() ?? this.resolveUserDataPath()
  }

  getTarvioHome(): string {
    return join(this.#dependencies.homeFolder, '.tarvio')
  }

  // ---- folders of the account

  getAccountTarvioRoot(): string {
    return this.#currentProfile().tarvioRoot
  }

  getAccountTarvioPath(...segments: string[]): string {
    return join(this.getAccountTarvioRoot(), ...segments)
  }

  getAccountUserDataRoot(): string {
    return this.#currentProfile().userDataRoot
  }

  getAccountUserDataPath(...segments: string[]): string {
    return join(this.getAccountUserDataRoot(), ...segments)
  }

  /** The signed-in user's id, or a placeholder while nobody is signed in. */
  getCurrentAccountId(): string {
    const { clerkUserId, profileId } = this.#currentProfile()
    return clerkUserId || profileId
  }

  /** null while nobody is signed in. */
  getActiveProfile(): AccountProfile | null {
    return this.#activeProfile && { ...this.#activeProfile }
  }

  buildAccountProfile(userId: string): AccountProfile {
    return this.#profileIn(sanitizeProfileId(userId), userId.trim())
  }

  /** The profile that the parent process has mounted, else the signed-out one. */
  profileFromEnv(): AccountProfile {
    const { TARVIO_USER_DATA_PATH, TARVIO_TARVIO_ROOT, TARVIO_CLERK_USER_ID } = this.#dependencies.environment
    const userDataRoot = TARVIO_USER_DATA_PATH?.trim()
    if (!userDataRoot) return this.#signedOutProfile()
    const profileId = basename(userDataRoot) || SIGNED_OUT_PROFILE_ID
    return {
      clerkUserId: TARVIO_CLERK_USER_ID?.trim() || SIGNED_OUT_PROFILE_ID,
      profileId,
      tarvioRoot: TARVIO_TARVIO_ROOT?.trim() || join(this.getTarvioHome(), 'users', profileId),
      userDataRoot,
    }
  }

  // ---- mounting

  /**
   * Mounts the account of a user. Whatever can fail comes first: when this throws, the profile that was mounted before
   * still is.
   */
  activateProfile(userId: string): AccountProfile {
    const profile = this.buildAccountProfile(userId)
    createFolders(profile)
    const device = { tarvioHome: this.getTarvioHome(), userData: this.getDeviceUserDataPath() }
    migrateLegacyAccountData(profile, device, this.#dependencies.log)
    this.#rememberActiveProfile(profile)
    this.#mount(profile)
    return { ...profile }
  }

  /** Back to the signed-out profile. */
  deactivateProfile(): void {
    this.#activeProfile = null
    this.#enterSignedOutProfile()
    this.forgetSavedProfile()
  }

  /** From the next start on nobody is signed in, however soon it comes: leaving the profile takes its time. */
  forgetSavedProfile(): void {
    try {
      rmSync(this.#activeProfileFile(), { force: true })
    } catch (error) {
      this.#log(`the next start will sign in again, ${ACTIVE_PROFILE_FILE} stays: ${errorMessage(error)}`)
    }
  }

  /** Who is signed in on this device, also when another process has mounted the profile. */
  readSavedProfile(): AccountProfile | null {
    return this.#readSavedProfileIn(this.getDeviceUserDataPath())
  }

  /**
   * Who is signed in to the app; null for nobody. To be asked by a program that a coding CLI has started: what it takes for
   * the device's folder is the account's, which lies two folders below.
   */
  readSignedInUserId(): string | null {
    const folder = this.getDeviceUserDataPath()
    const saved = this.#readSavedProfileIn(folder) ?? this.#readSavedProfileIn(join(folder, '..', '..'))
    return saved?.clerkUserId ?? null
  }

  #readSavedProfileIn(folder: string): AccountProfile | null {
    const file = readJsonFile(join(folder, ACTIVE_PROFILE_FILE))
    if (!file.ok && file.reason === 'unreadable') this.#log(`${ACTIVE_PROFILE_FILE} is unreadable: ${file.error}`)
    return file.ok && isActiveProfileRecord(file.value) ? this.buildAccountProfile(file.value.clerkUserId) : null
  }

  /**
   * Mounts the saved profile when the app starts, before anything opens an account's file. Afterwards the environment names
   * the account's folders, also when it came with a device folder that the user had chosen.
   */
  restoreActiveProfileAtBoot(reason: string): void {
    const saved = this.readSavedProfile()
    try {
      if (saved) {
        createFolders(saved)
        this.#mount(saved)
        this.#log(`restored active profile ${saved.profileId} (${reason})`)
        this.#renewSavedProfile(saved)
        return
      }
    } catch (error) {
      this.#log(`failed to restore active profile (${reason}): ${errorMessage(error)}`)
    }
    this.#enterSignedOutProfile()
  }

  /** null stands for the signed-out profile. */
  applyProfileEnv(profile: AccountProfile | null): void {
    const { environment } = this.#dependencies
    delete environment.TARVIO_USER_DATA_PATH
    delete environment.TARVIO_TARVIO_ROOT
    delete environment.TARVIO_CLERK_USER_ID

    const { userDataRoot, tarvioRoot } = profile ?? this.#signedOutProfile()
    environment.TARVIO_USER_DATA_PATH = userDataRoot
    environment.TARVIO_TARVIO_ROOT = tarvioRoot
    if (profile) environment.TARVIO_CLERK_USER_ID = profile.clerkUserId
  }

  #mount(profile: AccountProfile) {
    this.#activeProfile = profile
    this.applyProfileEnv(profile)
  }

  #enterSignedOutProfile() {
    this.applyProfileEnv(null)
    try {
      createFolders(this.#signedOutProfile())
    } catch (error) {
      this.#log(`nothing can be stored while nobody is signed in: ${errorMessage(error)}`)
    }
  }

  #currentProfile() {
    return this.#activeProfile ?? this.profileFromEnv()
  }

  #signedOutProfile() {
    return this.#profileIn(SIGNED_OUT_PROFILE_ID, SIGNED_OUT_PROFILE_ID)
  }

  #profileIn(profileId: string, clerkUserId: string): AccountProfile {
    return {
      clerkUserId,
      profileId,
      tarvioRoot: join(this.getTarvioHome(), 'users', profileId),
      userDataRoot: join(this.getDeviceUserDataPath(), 'profiles', profileId),
    }
  }

  #activeProfileFile() {
    return join(this.getDeviceUserDataPath(), ACTIVE_PROFILE_FILE)
  }

  #rememberActiveProfile({ clerkUserId, profileId }: AccountProfile) {
    const record: ActiveProfileRecord = { version: 1, savedAt: new Date().toISOString(), clerkUserId, profileId }
    writeFileAtomically(this.#activeProfileFile(), JSON.stringify(record, null, 2))
  }

  /** A full disk leaves the older file, and must not sign the user out. */
  #renewSavedProfile(profile: AccountProfile) {
    try {
      this.#rememberActiveProfile(profile)
    } catch (error) {
      this.#log(`${ACTIVE_PROFILE_FILE} stays as it was: ${errorMessage(error)}`)
    }
  }

  #log(message: string) {
    this.#dependencies.log(`[profiles] ${message}`)
  }
}

function createFolders({ tarvioRoot, userDataRoot }: AccountProfile) {
  // Other users of the computer can look into most home folders.
  for (const root of [tarvioRoot, userDataRoot]) mkdirSync(root, { recursive: true, mode: 0o700 })
}

type ActiveProfileRecord = { version: 1; savedAt: string; clerkUserId: string; profileId: string }

function isActiveProfileRecord(value: unknown): value is ActiveProfileRecord {
  const record = value as ActiveProfileRecord | null
  return record?.version === 1 && isFilledText(record.clerkUserId) && isFilledText(record.profileId)
}

function isFilledText(value: unknown) {
  return typeof value === 'string' && value !== ''
}
