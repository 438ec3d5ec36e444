/** The composition root of the pages: what they know and do is made here, once for each page, and drawn elsewhere. */
import { createCliAccounts } from './onboarding/cli-accounts.ts'
import { createOnboardingController } from './onboarding/onboarding-controller.ts'
import { createLaunchAtLogin } from './settings/launch-at-login.ts'
import { ClerkSessionBridge } from './sign-in/clerk-session-bridge.ts'
import { createHostedSignIn, startHostedSignIn } from './sign-in/hosted-sign-in.ts'
import { createAvailableModels } from './state/available-models.ts'
import { playNotificationIfHidden } from './state/completion-sound.ts'
import { createLocalModels } from './state/local-models.ts'
import { createSessionStore } from './state/session-store.ts'

export const useSessionStore = createSessionStore({
  tarvio,
  activeOrgId: () => null, // until the pages know of organisations
  runCompleted: () => playNotificationIfHidden(tarvio),
})
export const useAvailableModels = createAvailableModels(tarvio)
export const useLocalModels = createLocalModels({
  bridge: tarvio,
  refreshAvailableModels: useAvailableModels.getState().refreshAvailableModels,
  modelDeleted(name) {
    const { preferredModel, setPreferredModel } = useSessionStore.getState()
    if (preferredModel === name) setPreferredModel(null)
  },
})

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
