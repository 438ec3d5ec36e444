/**
 * Signs users in and out: whichever road somebody took, here their profile is mounted, their account is saved in it and the
 * wizard is told to go on.
 */
import type { TarvioAccount } from '../../../window-bridge/account.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import { OTHER_USER_SIGNED_IN, type SignInNotice } from '../../../window-bridge/sign-in.ts'
import type { QueueProfileSwitch } from '../accounts/account-profile.ts'
import type { AccountProfiles } from '../accounts/account-profiles.ts'
import type { AccountRecord, SignedInProfile } from '../accounts/tarvio-account.ts'
import type { OnboardingGate } from '../onboarding/onboarding-gate.ts'
import type { MachineToken } from './machine-token.ts'
import { mintMachineToken } from './mint-machine-token.ts'
import { isSessionJwt, readJwtSubject } from './session-jwt.ts'
import { SignInLimit } from './sign-in-limit.ts'

const SESSION_REFUSED = [401, 403]
const SUPERSEDED = 'Another sign-in or a sign-out came in between.'

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getActiveProfile' | 'forgetSavedProfile'>
  queueProfileSwitch: QueueProfileSwitch
  accountRecord: AccountRecord
  machineToken: MachineToken
  /** A function, because the gate signs out through `forgetAccount`. */
  gate: () => Pick<OnboardingGate, 'notifyAccountChanged' | 'markOnboardingSignedIn' | 'signOutToOnboarding'>
  /** Brings the wizard back to the front, where it is open. */
  showWizard: () => void
  fetch: typeof globalThis.fetch
  now: () => number
  logMain: (message: string) => void
}

export class SignIn {
  readonly #dependencies: Dependencies
  readonly #limit: SignInLimit
  /** Whom the latest sign-in asked for; null after a sign-out. */
  #wantedUserId: string | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#limit = new SignInLimit(dependencies.now)
  }

  /**
   * A page has a session of the hosted sign-in service. The user is signed in also when the worker cannot be reached, and
   * the answer then tells what is missing; only a session that the worker refuses signs nobody in.
   */
  async completeHostedSignIn(notice: SignInNotice, workerBaseUrl: string): Promise<Result> {
    const { fetch, machineToken, logMain } = this.#dependencies
    if (!isSessionJwt(notice.jwt)) return { ok: false, error: 'invalid_jwt' }
    const subject = readJwtSubject(notice.jwt)
    const userId = notice.userId?.trim() || subject
    if (!userId || (subject && subject !== userId)) return { ok: false, error: 'invalid_user' }
    const currentUserId = this.#wantedUserId ?? this.#dependencies.accounts.getActiveProfile()?.clerkUserId
    if (notice.isEarlierSession && currentUserId && currentUserId !== userId) {
      return { ok: false, error: OTHER_USER_SIGNED_IN }
    }
    const refusal = this.#limit.refuse(userId)
    if (refusal) return { ok: false, error: refusal }

    if (!notice.isEarlierSession) this.#dependencies.showWizard() // the browser's page lies in front of it
    this.#wantedUserId = userId
    const minted = await mintMachineToken({ sessionJwt: notice.jwt, workerBaseUrl }, fetch)
    if (this.#wantedUserId !== userId) return { ok: false, error: SUPERSEDED }
    if (!minted.ok && SESSION_REFUSED.includes(minted.status ?? 0)) return { ok: false, error: minted.error }

    try {
      await this.openAccount(userId, notice, 'clerk sign-in')
    } catch (error) {
      logMain(`[auth:ipc] onSignedIn hook failed: ${errorMessage(error)}`)
      return { ok: false, error: errorMessage(error) }
    }
    if (!minted.ok) return { ok: false, error: minted.error }
    try {
      machineToken.persistMachineToken(userId, minted.token)
    } catch (error) {
      logMain(`[auth:ipc] machine token persistence failed: ${errorMessage(error)}`)
      return { ok: false, error: 'machine_token_persist_failed' }
    }
    logMain(`[auth:ipc] machine token minted (user=${userId})`)
    return { ok: true }
  }

  /** Mounts the user's profile and saves there who it belongs to. Throws when that fails. */
  async openAccount(userId: string, profile: SignedInProfile, reason: string): Promise<TarvioAccount> {
    const { accounts, queueProfileSwitch, accountRecord, gate } = this.#dependencies
    const mounted = accounts.getActiveProfile()
    // The overlay's page would save what it still shows of one user among the next one's chats.
    if (mounted && mounted.clerkUserId !== userId) gate().signOutToOnboarding(reason)
    this.#wantedUserId = userId
    await queueProfileSwitch(userId, reason)
    if (this.#wantedUserId !== userId) throw new Error(SUPERSEDED)

    // The record has to exist, or the wizard never ends; so a user without an address is known by name or id.
    const account =
      accountRecord.saveTarvioAccount(profile) ??
      accountRecord.readTarvioAccount() ??
      accountRecord.saveTarvioAccount({ ...profile, email: profile.name }) ??
      accountRecord.saveTarvioAccount({ ...profile, email: userId })!
    gate().notifyAccountChanged(account)
    gate().markOnboardingSignedIn()
    return account
  }

  /** The part of every sign-out that comes before the user's profile is left. */
  forgetAccount(): void {
    const { accounts, machineToken, accountRecord, logMain } = this.#dependencies
    this.#wantedUserId = null
    accounts.forgetSavedProfile()
    machineToken.clearMachineToken()
    logMain('[auth:ipc] machine token cleared on sign-out')
    accountRecord.clearTarvioAccount()
  }
}
