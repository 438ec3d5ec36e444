/** The browser's side of a sign-in leaves a ticket at the cloud worker, under an id that only this attempt knows. */
import { isRecord, isText, oneOf, orAbsent, recordOf } from '../../window-bridge/shapes.ts'
import type { AccountProfile } from './account-profile.ts'
import { wait } from './waiting.ts'

const MAX_WAIT_MS = 120_000
const PAUSE_MS = 1_000
/** Some networks accept a connection and never answer. */
const MAX_POLL_MS = 10_000

export type SignInTicket = {
  kind: 'desktop-auth'
  ok: true
  userId: string
  /** For the hosted service's kit, which makes a session of it. */
  signInToken: string
  /** A session made already; the kit is then not needed. */
  sessionJwt?: string
  account?: AccountProfile
}

const isTicket = recordOf<SignInTicket>({
  kind: oneOf('desktop-auth'),
  ok: oneOf(true),
  userId: isText,
  signInToken: (value): value is string => isText(value) && value !== '',
  sessionJwt: orAbsent(isText),
  account: orAbsent((value): value is AccountProfile => isRecord(value)),
})

export function createDesktopAuthSessionId(): string {
  return crypto.randomUUID().replaceAll('-', '')
}

/** The page that the user's browser opens. */
export function signInPageAddress(workerBaseUrl: string, sessionId: string): string {
  return `${workerBaseUrl}/desktop-auth.html?session=${sessionId}&fresh=1`
}

/** Throws what the worker refuses the sign-in with, or "desktop_auth_timeout". */
export async function pollDesktopSignInTicket(
  fetch: typeof globalThis.fetch,
  workerBaseUrl: string,
  sessionId: string,
  signal: AbortSignal,
): Promise<SignInTicket> {
  const address = `${workerBaseUrl}/poll/${sessionId}`
  const deadline = Date.now() + MAX_WAIT_MS
  while (Date.now() < deadline) {
    const answer = await poll(fetch, address, signal)
    if (isTicket(answer)) return answer
    if (isRecord(answer) && answer.ok === false && !answer.pending) {
      throw new Error(isText(answer.error) && answer.error ? answer.error : 'desktop_auth_failed')
    }
    await wait(PAUSE_MS, signal)
  }
  throw new Error('desktop_auth_timeout')
}

/** Null when nothing could be learned this time; rejects when the worker cannot be reached. */
async function poll(fetch: typeof globalThis.fetch, address: string, signal: AbortSignal): Promise<unknown> {
  const timeout = AbortSignal.timeout(MAX_POLL_MS)
  try {
    const response = await fetch(address, {
      headers: { accept: 'application/json' },
      credentials: 'omit',
      signal: AbortSignal.any([signal, timeout]),
    })
    return response.ok ? await response.json().catch(() => null) : null
  } catch (error) {
    if (timeout.aborted) return null
    throw error
  }
}
