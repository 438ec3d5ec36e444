import { useHostedSignIn } from '../stores.ts'
import { withTimeout } from './waiting.ts'

const HOSTED_SIGN_OUT_MS = 5_000

/**
 * The way out of the account, for every button that offers it. The hosted service's session ends too, or the next page
 * would report its user again.
 */
export async function signOut(): Promise<void> {
  try {
    const ending = useHostedSignIn.getState().clerk?.signOut(() => {})
    await withTimeout(Promise.resolve(ending), HOSTED_SIGN_OUT_MS, 'the service does not answer')
  } catch (error) {
    console.warn('[tarvio:auth] the hosted session could not be ended', error)
  }
  await tarvio.auth.notifySignedOut()
}
