/**
 * The page's part of the hosted sign-in service: its kit, loaded with this module and bundled, so that no foreign code
 * comes over the network, and who is signed in there. Without a key nothing imports this module.
 */
import { Clerk } from '@clerk/clerk-js/no-rhc'
import { create } from 'zustand'
import { errorMessage } from '../../window-bridge/result.ts'
import { LOOPBACK_CALLBACK_ADDRESS } from '../../window-bridge/sign-in-callback.ts'
import { afterSignOutAddress, signInReturnAddresses } from './page-addresses.ts'
import type { SignInKey } from './sign-in-key.ts'

export type HostedSignIn = {
  clerk: Clerk
  /** Until then nobody knows whether somebody is signed in. */
  isLoaded: boolean
  user: Clerk['user'] | null
}
export type HostedSignInStore = ReturnType<typeof startHostedSignIn>

export function startHostedSignIn({ publishableKey, proxyUrl }: SignInKey, page: Location) {
  const clerk = new Clerk(publishableKey, { proxyUrl })
  const useHostedSignIn = create<HostedSignIn>(() => ({ clerk, isLoaded: false, user: null }))
  const follow = () => useHostedSignIn.setState({ isLoaded: clerk.loaded, user: clerk.user ?? null })

  const loading = clerk.load({
    ...signInReturnAddresses(LOOPBACK_CALLBACK_ADDRESS),
    afterSignOutUrl: afterSignOutAddress(page.search),
    allowedRedirectOrigins: [page.origin, new URL(LOOPBACK_CALLBACK_ADDRESS).origin],
    allowedRedirectProtocols: ['http:', 'https:'],
    telemetry: false,
    unsafe_disableDevelopmentModeConsoleWarning: true, // the account service of this computer has such a key
  })
  loading.then(follow, (error) => console.warn(`[tarvio:auth] sign-in kit not loaded: ${errorMessage(error)}`))
  clerk.addListener(follow)
  return useHostedSignIn
}
