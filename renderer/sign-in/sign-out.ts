import { useHostedSignIn } from '../stores.ts'

/**
 * The way out of the account, for every button that offers it. The hosted service's session ends too, or the next page
 * would report its user again.
 */
export async function signOut(): Promise<void> {
  try {
    await useHostedSignIn.getState().clerk?.signOut(() => {})
  } catch (error) {
    console.warn('[tarvio:auth] the hosted session could not be ended', error)
  }
  await tarvio.auth.notifySignedOut()
}
