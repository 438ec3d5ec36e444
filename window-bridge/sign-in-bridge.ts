/*
 * Tells the main process about sign-ins and sign-outs, and hands the callbacks it pushes to the
 * page. Listening starts when the bridge is created, so that a callback which comes before the
 * page is ready can be kept and handed over at the first `onCallback`. Kept and later callbacks
 * pass through the same check.
 */
import { attempt, type BridgeTransport } from './bridge-transport.ts'
import { isText, orAbsent, orNull, recordOf } from './shapes.ts'
import type { AuthCallbackParams } from './sign-in.ts'
import { BUILT_IN_WORKER_ADDRESS } from './worker-address.ts'

export type SignInBridge = ReturnType<typeof createSignInBridge>

type ReceivedCallback = { url: string; params?: AuthCallbackParams | null }

export function createSignInBridge({ requestWithFallback, guardedSubscription }: BridgeTransport) {
  const onPushedCallback = guardedSubscription('auth:callback')
  /** The app may have been started by a callback, and the page first has to load what completes it. */
  let early: unknown = null
  // Each push overwrites the one before, so only the latest early callback is kept, and it is
  // still unchecked.
  const stopKeeping = onPushedCallback((pushed) => {
    early = pushed
  })

  return {
    /** Tells the main process about the sign-in service's session. No method of this group fails. */
    auth: {
      notifySignedIn: requestWithFallback('auth:notify-signed-in', 1, (error) => ({ ok: false, error })),
      notifySignedOut: requestWithFallback('auth:notify-signed-out', 0, () => ({ ok: false })),
      getConfig: requestWithFallback('auth:get-config', 0, () => ({ workerBaseUrl: BUILT_IN_WORKER_ADDRESS })),
      onCallback(callback: (received: ReceivedCallback) => void) {
        const receive = (pushed: unknown) => {
          if (isCallback(pushed)) attempt('[tarvio:auth] onCallback handler threw', () => callback(pushed))
          else console.warn('[tarvio:auth] onCallback dropped invalid payload')
        }
        // Keeping ends for good with the first listener. The kept value is then cleared, so a
        // second listener does not complete the same sign-in again; one of a wrong shape is
        // dropped here with a warning.
        stopKeeping()
        if (early) receive(early)
        early = null
        return onPushedCallback(receive)
      },
    },
  }
}

/**
 * Refuses an empty `url`. `params` may be missing or null, but a single value that is not text,
 * such as `{ code: 1 }`, makes the whole callback invalid.
 */
const isCallback = recordOf<ReceivedCallback>({
  url: (value): value is string => isText(value) && value !== '',
  params: orAbsent(
    orNull(
      recordOf<AuthCallbackParams>({
        code: orAbsent(isText),
        state: orAbsent(isText),
        status: orAbsent(isText),
        ticket: orAbsent(isText),
        createdSession: orAbsent(isText),
        dbJwt: orAbsent(isText),
      }),
    ),
  ),
})
