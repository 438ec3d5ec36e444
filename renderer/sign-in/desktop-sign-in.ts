/**
 * Signs the user in from the wizard: the sign-in page opens in their browser, which leaves a ticket at the cloud worker;
 * from the ticket comes a session, and of the session the main process is told. Failures travel as codes, for which
 * `sign-in-texts.ts` has the sentences.
 */
import type { Clerk } from '@clerk/clerk-js/no-rhc'
import { create } from 'zustand'
import { errorMessage } from '../../window-bridge/result.ts'
import { LOOPBACK_CALLBACK_ADDRESS } from '../../window-bridge/sign-in-callback.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { isLocalWorker } from '../../window-bridge/worker-address.ts'
import {
  type AccountProfile,
  getClerkAccountProfile,
  getClerkAccountProfileFromJwt,
  getJwtSubject,
} from './account-profile.ts'
import { notifySignedIn } from './notify-signed-in.ts'
import { signInReturnAddresses } from './page-addresses.ts'
import { explainDesktopSignInError } from './sign-in-texts.ts'
import {
  createDesktopAuthSessionId,
  pollDesktopSignInTicket,
  type SignInTicket,
  signInPageAddress,
} from './sign-in-ticket.ts'
import { askUntilThere, withTimeout } from './waiting.ts'

const OPEN_BROWSER_MS = 8_000
const KIT_STEP_MS = 15_000
const KIT_READY = { everyMs: 250, forMs: 30_000 }
const SESSION_TOKEN = { everyMs: 300, forMs: 20_000 }
const EXISTING_SESSION_TOKEN = { everyMs: 300, forMs: 12_000 }
const PROFILE = { everyMs: 200, forMs: 5_000 }

type DesktopSignIn = {
  stage: 'idle' | 'opening' | 'waiting' | 'finishing'
  /** A sentence for the user. */
  error: string | null
  start(): Promise<void>
  /** Gives up what is under way; a late outcome of it changes nothing. */
  cancel(): void
}

type Dependencies = {
  tarvio: Pick<TarvioBridge, 'auth' | 'openExternal'>
  clerk: Clerk
  fetch: typeof globalThis.fetch
  /** In a small window of the app, for computers without a browser that would open. */
  openInApp: (address: string) => Pick<Window, 'close'> | null
  onSignInSaved: () => Promise<void>
}

export function createDesktopSignIn(dependencies: Dependencies) {
  let attempt = new AbortController()

  return create<DesktopSignIn>((set, get) => ({
    stage: 'idle',
    error: null,
    async start() {
      if (get().stage !== 'idle') return
      attempt = new AbortController()
      const { signal } = attempt
      set({ stage: 'opening', error: null })
      try {
        await signIn(dependencies, signal, (stage) => set({ stage }))
        if (!signal.aborted) set({ stage: 'idle' })
      } catch (error) {
        if (signal.aborted) return
        console.warn('[tarvio:onboarding] desktop sign-in failed', error)
        set({ stage: 'idle', error: explainDesktopSignInError(errorMessage(error)) })
      }
    },
    cancel() {
      attempt.abort()
      set({ stage: 'idle', error: null })
    },
  }))
}

async function signIn(
  { tarvio, clerk, fetch, openInApp, onSignInSaved }: Dependencies,
  signal: AbortSignal,
  enter: (stage: DesktopSignIn['stage']) => void,
) {
  const { workerBaseUrl } = await tarvio.auth.getConfig()
  const sessionId = createDesktopAuthSessionId()
  console.log('[tarvio:onboarding] desktop sign-in started')
  const address = signInPageAddress(workerBaseUrl, sessionId)
  const isOpen = await withTimeout(tarvio.openExternal(address), OPEN_BROWSER_MS, 'open_external_timeout')
  signal.throwIfAborted()
  if (!isOpen) {
    if (!isLocalWorker(workerBaseUrl)) return redirectToSignIn(clerk, signal)
    const signInWindow = openInApp(address)
    signal.addEventListener('abort', () => signInWindow?.close())
  }

  enter('waiting')
  const ticket = await pollDesktopSignInTicket(fetch, workerBaseUrl, sessionId, signal)
  enter('finishing')
  console.log(`[tarvio:onboarding] ticket received, saving app session (user ${ticket.userId})`)
  await new TicketSession(tarvio.auth, clerk, ticket, signal).save()
  signal.throwIfAborted()
  await onSignInSaved()
}

/** Leads away from this page, so the attempt stays open until then or until the user gives it up. */
async function redirectToSignIn(clerk: Clerk, signal: AbortSignal) {
  await clerk.redirectToSignIn({
    redirectUrl: LOOPBACK_CALLBACK_ADDRESS,
    ...signInReturnAddresses(LOOPBACK_CALLBACK_ADDRESS),
  })
  await new Promise((_, reject) => signal.addEventListener('abort', reject))
}

/** Makes a session of a ticket and tells the main process of it. */
class TicketSession {
  readonly #auth: TarvioBridge['auth']
  readonly #clerk: Clerk
  readonly #ticket: SignInTicket
  readonly #signal: AbortSignal

  constructor(auth: TarvioBridge['auth'], clerk: Clerk, ticket: SignInTicket, signal: AbortSignal) {
    this.#auth = auth
    this.#clerk = clerk
    this.#ticket = ticket
    this.#signal = signal
  }

  async save() {
    const { userId, sessionJwt, account } = this.#ticket
    let refusal: unknown
    if (sessionJwt) {
      try {
        return await this.#notify(userId, sessionJwt, account)
      } catch (error) {
        this.#signal.throwIfAborted()
        refusal = error
        const consequence = 'browser JWT session save failed; falling back to ticket sign-in'
        console.warn(`[tarvio:onboarding] ${consequence}`, error)
      }
    }
    const sessionId = await this.#signInWithTicket().catch((error) => {
      throw refusal ?? error // the account service of this computer makes no sessions, and that is not what went wrong
    })
    if (!sessionId) return this.#notifyOfExistingSession()

    const activating = this.#clerk.setActive({ session: sessionId, navigate: () => {} })
    await withTimeout(activating, KIT_STEP_MS, 'desktop_auth_set_active_timeout')
    const findSession = () =>
      this.#sessions().find((session) => session.id === sessionId) ?? this.#clerk.session ?? undefined
    const jwt = await askUntilThere(() => findSession()?.getToken(), { ...SESSION_TOKEN, signal: this.#signal })
    if (!jwt) throw new Error('desktop_auth_session_token_timeout')
    await this.#notify(userId, jwt)
  }

  /** The new session's id; null when the kit already has a session. */
  async #signInWithTicket(): Promise<string | null> {
    const signIn = await this.#waitForKit()
    this.#signal.throwIfAborted()
    const creating = signIn.create({ strategy: 'ticket', ticket: this.#ticket.signInToken })
    try {
      const { status, createdSessionId } = await withTimeout(creating, KIT_STEP_MS, 'desktop_auth_ticket_timeout')
      if (status === 'complete' && createdSessionId) return createdSessionId
      throw new Error(`desktop_auth_incomplete:${status ?? 'unknown'}`)
    } catch (error) {
      if (/\balready\s+signed\s+in\b/i.test(errorMessage(error))) return null
      throw error
    }
  }

  async #waitForKit() {
    const findSignIn = () => (this.#clerk.loaded ? this.#clerk.client?.signIn : null)
    const signIn = await askUntilThere(findSignIn, { ...KIT_READY, signal: this.#signal })
    if (!signIn) throw new Error('clerk_sign_in_not_ready')
    return signIn
  }

  /** Of the same user, or the browser's sign-in would open somebody else's data. */
  async #notifyOfExistingSession() {
    const findToken = async () => {
      for (const session of [this.#clerk.session, ...this.#sessions()]) {
        const jwt = await session?.getToken().catch(() => null)
        if (jwt) return jwt
      }
    }
    const jwt = await askUntilThere(findToken, { ...EXISTING_SESSION_TOKEN, signal: this.#signal })
    if (!jwt) throw new Error('desktop_auth_existing_session_unavailable')
    const userId = getJwtSubject(jwt) ?? this.#clerk.user?.id ?? this.#ticket.userId
    if (userId !== this.#ticket.userId) {
      await this.#clerk.signOut(() => {}) // or the next try would meet it again
      throw new Error('desktop_auth_existing_session_mismatch')
    }
    await this.#notify(userId, jwt)
  }

  async #notify(userId: string, jwt: string, account?: AccountProfile) {
    const profile = account ?? getClerkAccountProfileFromJwt(jwt) ?? (await this.#waitForProfile())
    const answer = await notifySignedIn(this.#auth, { userId, jwt, ...profile }, this.#signal)
    if (!answer.ok) throw new Error(`desktop_auth_notify_failed:${answer.error}`)
  }

  #waitForProfile() {
    const findProfile = () => {
      const profile = this.#clerk.user && getClerkAccountProfile(this.#clerk.user)
      return profile?.email ? profile : null
    }
    return askUntilThere(findProfile, { ...PROFILE, signal: this.#signal })
  }

  #sessions() {
    return this.#clerk.client?.sessions ?? []
  }
}
