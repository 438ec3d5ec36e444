/**
 * Keeps the main process told who is signed in with the hosted service, from every window whose page runs its kit: the
 * main process opens that user's data, and leaves it when they sign out. It also hands the kit the callbacks with which a
 * sign-in comes back from the browser.
 */
import type { OnboardingState } from '../../window-bridge/onboarding.ts'
import { type AuthCallbackParams, OTHER_USER_SIGNED_IN } from '../../window-bridge/sign-in.ts'
import { CALLBACK_KEYS } from '../../window-bridge/sign-in-callback.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { getClerkAccountProfile, getClerkAccountProfileFromJwt } from './account-profile.ts'
import type { HostedSignIn, HostedSignInStore } from './hosted-sign-in.ts'
import { notifySignedIn } from './notify-signed-in.ts'
import {
  afterSignInAddress,
  isOnboardingWindow,
  type PageAddress,
  signInReturnAddresses,
  takeSignOutMark,
} from './page-addresses.ts'
import { askUntilThere } from './waiting.ts'

const RELOAD_AFTER_MS = 80
const TOKEN_PATIENCE = { everyMs: 300, forMs: 20_000 }

type Dependencies = {
  hostedSignIn: HostedSignInStore
  tarvio: Pick<TarvioBridge, 'auth' | 'onboarding'>
  page: PageAddress
  /** Called when the main process has opened the data of the session's user. */
  accountOpened: (userId: string) => void
}
type SignedInUser = NonNullable<HostedSignIn['user']>

export class ClerkSessionBridge {
  readonly #dependencies: Dependencies
  #hasNews = false
  /** Whose session was there when the page loaded, as long as it lasts. */
  #earlierUserId: string | null = null
  #reportedUserId: string | null = null
  #report: { userId: string; cancel: AbortController } | null = null
  #wasSignedIn = false
  #askedForReentry = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** For as long as the page lives, once there is a key for the kit. */
  start(): void {
    const { hostedSignIn, tarvio, page } = this.#dependencies
    if (takeSignOutMark(page)) this.#requestOnboardingReentry()
    tarvio.auth.onCallback(({ params }) => void this.#completeCallback(params ?? {}))
    hostedSignIn.subscribe((state) => this.#follow(state))
    this.#follow(hostedSignIn.getState())
  }

  get #clerk() {
    return this.#dependencies.hostedSignIn.getState().clerk!
  }

  #follow({ isReady, user }: HostedSignIn) {
    if (!isReady) return
    if (!this.#hasNews || !user) this.#earlierUserId = user?.id ?? null
    this.#hasNews = true
    if (this.#report?.userId !== user?.id) {
      this.#report?.cancel.abort()
      this.#report = null
    }
    if (!user) {
      if (this.#wasSignedIn) this.#requestOnboardingReentry()
      this.#wasSignedIn = false
      return
    }
    this.#wasSignedIn = true
    this.#askedForReentry = false
    if (user.id !== this.#reportedUserId && !this.#report) void this.#reportUser(user)
  }

  /** A report that fails is made again when the kit next has news of its user. */
  async #reportUser(user: SignedInUser) {
    const cancel = new AbortController()
    const report = { userId: user.id, cancel }
    this.#report = report
    const isEarlierSession = user.id === this.#earlierUserId
    try {
      const wizard = await this.#readWizard()
      if (wizard?.authRequired) {
        // Undated is what the bridge answers when nothing could be read.
        if (isEarlierSession && wizard.updatedAt !== null) await this.#endLeftOverSession()
        return
      }
      const error = await this.#notifySignedIn(user, cancel.signal, isEarlierSession)
      if (error === OTHER_USER_SIGNED_IN) await this.#endLeftOverSession()
      else if (error) console.warn('[tarvio:auth] notifySignedIn returned an error', error)
      else {
        this.#reportedUserId = user.id
        this.#dependencies.accountOpened(user.id)
      }
    } catch (error) {
      if (!cancel.signal.aborted) console.warn('[tarvio:auth] notifySignedIn failed', error)
    } finally {
      if (this.#report === report) this.#report = null
    }
  }

  async #notifySignedIn(user: SignedInUser, signal: AbortSignal, isEarlierSession = false): Promise<string | null> {
    const { tarvio } = this.#dependencies
    const jwt = await askUntilThere(() => this.#clerk.session?.getToken(), { ...TOKEN_PATIENCE, signal })
    if (!jwt) return 'signed in but no session JWT was available yet'
    const profile = getClerkAccountProfile(user) ?? getClerkAccountProfileFromJwt(jwt)
    const answer = await notifySignedIn(tarvio.auth, { userId: user.id, jwt, ...profile, isEarlierSession }, signal)
    signal.throwIfAborted()
    return answer.ok ? null : answer.error
  }

  /** While the wizard asks for a sign-in, only what the user does there may sign somebody in. */
  async #readWizard(): Promise<OnboardingState | null> {
    const { tarvio, page } = this.#dependencies
    return isOnboardingWindow(page.location.search) ? tarvio.onboarding.getState() : null
  }

  /** The account was left elsewhere in the app. Whoever signs in next must not meet this session again. */
  async #endLeftOverSession() {
    this.#wasSignedIn = false
    await this.#clerk.signOut(() => {})
  }

  /** Several things tell of one sign-out: the kit, and the address to which it then leads. */
  #requestOnboardingReentry() {
    if (this.#askedForReentry) return
    this.#askedForReentry = true
    this.#reportedUserId = null
    this.#wasSignedIn = false
    void this.#dependencies.tarvio.auth.notifySignedOut()
  }

  /**
   * The kit reads a callback from the page's address. Every web site can send the browser there, so the page, with all that
   * the user has typed, makes way only for somebody who has signed in.
   */
  async #completeCallback(params: AuthCallbackParams) {
    const { state, ...proofs } = params
    if (!Object.values(proofs).some(Boolean)) return
    await this.#kitIsReady() // before, it would ignore the callback
    const { page } = this.#dependencies
    const earlierUserId = this.#clerk.user?.id
    const target = afterSignInAddress(page.location.search)
    this.#putIntoAddress(params)
    try {
      await this.#clerk.handleRedirectCallback(signInReturnAddresses(target), async (to) => {
        page.history.replaceState(page.history.state, '', to.startsWith('/') ? to : target)
      })
      await this.#reportNewSession()
      if (this.#clerk.user?.id !== earlierUserId) setTimeout(() => page.location.reload(), RELOAD_AFTER_MS)
    } catch (error) {
      console.warn('[tarvio:auth] handleRedirectCallback failed', error)
    } finally {
      this.#putIntoAddress({})
    }
  }

  #kitIsReady(): Promise<void> {
    const { hostedSignIn } = this.#dependencies
    return new Promise((resolve) => {
      if (hostedSignIn.getState().isReady) return resolve()
      const stop = hostedSignIn.subscribe(({ isReady }) => {
        if (!isReady) return
        stop()
        resolve()
      })
    })
  }

  /** After the reload the session would count as an earlier one. */
  async #reportNewSession() {
    const { user } = this.#clerk
    if (!user) return
    const error = await this.#notifySignedIn(user, new AbortController().signal)
    if (error) throw new Error(error)
  }

  #putIntoAddress(params: AuthCallbackParams) {
    const { location, history } = this.#dependencies.page
    const address = new URL(location.href)
    for (const [name, key] of Object.entries(CALLBACK_KEYS)) {
      const value = params[name as keyof AuthCallbackParams]
      if (value) address.searchParams.set(key, value)
      else address.searchParams.delete(key)
    }
    history.replaceState(history.state, '', address)
  }
}
