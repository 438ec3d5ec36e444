/** The composition root of the pages: what they know and do is made here, once for each page, and drawn elsewhere. */
import { createCliAccounts } from './onboarding/cli-accounts.ts'
import { createOnboardingController } from './onboarding/onboarding-controller.ts'
import { createLaunchAtLogin } from './settings/launch-at-login.ts'
import { ClerkSessionBridge } from './sign-in/clerk-session-bridge.ts'
import { createHostedSignIn, startHostedSignIn } from './sign-in/hosted-sign-in.ts'

export const useHostedSignIn = createHostedSignIn()
export const useOnboardingController = createOnboardingController(tarvio.onboarding)
export const useCliAccounts = createCliAccounts(tarvio, useOnboardingController.getState().startJob)
export const useLaunchAtLogin = createLaunchAtLogin(tarvio.autoLaunch)

/** After the first drawing, which must not wait for the network. */
export async function followSignIn() {
  const surroundings = { auth: tarvio.auth, fetch: fetch.bind(globalThis), location }
  if (!(await startHostedSignIn(useHostedSignIn, surroundings))) return
  new ClerkSessionBridge({ hostedSignIn: useHostedSignIn, tarvio, page: window }).start()
}
