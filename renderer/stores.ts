/** The composition root of the pages: what they know and do is made here, once for each page, and drawn elsewhere. */
import { createCliAccounts } from './onboarding/cli-accounts.ts'
import { createOnboardingController } from './onboarding/onboarding-controller.ts'
import { createLaunchAtLogin } from './settings/launch-at-login.ts'

export const useOnboardingController = createOnboardingController(tarvio.onboarding)
export const useCliAccounts = createCliAccounts(tarvio, useOnboardingController.getState().startJob)
export const useLaunchAtLogin = createLaunchAtLogin(tarvio.autoLaunch)
