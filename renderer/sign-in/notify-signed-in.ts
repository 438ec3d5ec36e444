import type { Result } from '../../window-bridge/result.ts'
import type { SignInNotice } from '../../window-bridge/sign-in.ts'
import type { SignInBridge } from '../../window-bridge/sign-in-bridge.ts'
import { wait } from './waiting.ts'

const TRIES = 3
/** The main process takes one sign-in a second from a user, and several windows may report the same one. */
const PAUSE_MS = 1_200

/** Tells the main process who has signed in. It then opens that user's data. */
export async function notifySignedIn(
  auth: Pick<SignInBridge['auth'], 'notifySignedIn'>,
  notice: SignInNotice,
  signal: AbortSignal,
): Promise<Result> {
  for (let tries = 1; ; tries++) {
    signal.throwIfAborted()
    const answer = await auth.notifySignedIn(notice)
    if (answer.ok || answer.error !== 'rate_limited_burst' || tries === TRIES) return answer
    await wait(PAUSE_MS, signal)
  }
}
