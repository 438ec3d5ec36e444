/**
 * The page's part of the hosted sign-in service: whether it can be used, and who is signed in there. Its kit is bundled, so
 * that no foreign code comes over the network, and loaded only when there is a key for it.
 */
import type { Clerk } from '@clerk/clerk-js/no-rhc'
import { create } from 'zustand'
import { errorMessage } from '../../window-bridge/result.ts'
import type { SignInBridge } from '../../window-bridge/sign-in-bridge.ts'
import { LOOPBACK_CALLBACK_ADDRESS } from '../../window-bridge/sign-in-callback.ts'
import { LatePopUps } from './late-pop-ups.ts'
import { afterSignOutAddress, signInReturnAddresses } from './page-addresses.ts'
import { loadSignInKey } from './sign-in-key.ts'

export type HostedSignIn = {
  /** The kit; undefined until it is known whether there is a key, and null when there is none: nobody can sign in then. */
  clerk: Clerk | null | undefined
  /** Until the kit is ready nobody knows whether somebody is signed in. */
  isReady: boolean
  user: Clerk['user'] | null
}
export type HostedSignInStore = ReturnType<typeof createHostedSignIn>

export function createHostedSignIn() {
  return create<HostedSignIn>(() => ({ clerk: undefined, isReady: false, user: null }))
}

type Surroundings = { auth: SignInBridge['auth']; fetch: typeof globalThis.fetch; location: Location }

/** Answers whether there is a key. */
export async function startHostedSignIn(store: HostedSignInStore, surroundings: Surroundings): Promise<boolean> {
  const { location } = surroundings
  const key = await loadSignInKey(surroundings)
  if (!key) {
    console.warn('[tarvio:auth] Clerk publishable key missing — sign-in disabled')
    store.setState({ clerk: null })
    return false
  }

  const { Clerk } = await import('@clerk/clerk-js/no-rhc')
  const clerk = new Clerk(key.publishableKey, { proxyUrl: key.proxyUrl })
  const follow = () => store.setState({ isReady: clerk.loaded, user: clerk.user ?? null })
  store.setState({ clerk })
  clerk.addListener(follow)
  const loading = clerk.load({
    ...signInReturnAddresses(LOOPBACK_CALLBACK_ADDRESS),
    afterSignOutUrl: afterSignOutAddress(location.search),
    allowedRedirectOrigins: [location.origin, new URL(LOOPBACK_CALLBACK_ADDRESS).origin],
    allowedRedirectProtocols: ['http:', 'https:'],
    ui: { ClerkUI: LatePopUps },
    telemetry: false,
    unsafe_disableDevelopmentModeConsoleWarning: true, // the account service of this computer has such a key
  })
  loading.then(follow, (error) => console.warn(`[tarvio:auth] sign-in kit not loaded: ${errorMessage(error)}`))
  return true
}

/** With which the cloud worker knows this user; null when they have no session here. */
export async function getSessionToken(store: HostedSignInStore, userId: string): Promise<string | null> {
  const { clerk, user } = store.getState()
  if (!clerk || user?.id !== userId) return null
  return (await clerk.session?.getToken().catch(() => null)) || null // offline, the kit throws
}
