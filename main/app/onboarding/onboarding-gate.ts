/**
 * Decides which window the user gets: the overlay is only for someone who is signed in and has finished the wizard, and
 * everybody else gets the wizard. When in doubt, the gate stays closed.
 */
import type { TarvioAccount } from '../../../window-bridge/account.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { OnboardingState } from '../../../window-bridge/onboarding.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { QueueProfileSwitch } from '../accounts/account-profile.ts'
import type { Attempt } from '../attempt.ts'
import type { OverlayWindow } from '../overlay/overlay-window.ts'
import type { OnboardingWindow } from './onboarding-window.ts'

type Dependencies = {
  overlay: OverlayWindow
  onboardingWindow: OnboardingWindow
  progress: OnboardingProgress
  broadcastOnboardingState: (state: OnboardingState) => void
  account: AccountAccess
  broadcastToWindows: PushToPages
  initProvidersOnce: (reason: string) => void
  logMain: (message: string) => void
  attempt: Attempt
}

/** How far this device has come in the wizard; kept in a file, so writing may throw. */
type OnboardingProgress = {
  read(): OnboardingState
  write(state: OnboardingState): OnboardingState
  markSignedIn(): OnboardingState
  logoutToOnboarding(): OnboardingState
}

type AccountAccess = {
  isProfileMounted(): boolean
  readTarvioAccount(): TarvioAccount | null
  clearTarvioAccount(): void
  queueProfileSwitch: QueueProfileSwitch
}

export class OnboardingGate {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  hasMountedSignedInAccount(): boolean {
    const { account, logMain } = this.#dependencies
    try {
      return account.isProfileMounted() && account.readTarvioAccount() !== null
    } catch (error) {
      logMain(`[auth] failed signed-in account check: ${errorMessage(error)}`)
      return false
    }
  }

  isOnboardingRequired(): boolean {
    if (!this.hasMountedSignedInAccount()) return true
    try {
      return !isFinished(this.#dependencies.progress.read())
    } catch (error) {
      this.#dependencies.logMain(`[onboarding] failed to read state: ${errorMessage(error)}`)
      return true
    }
  }

  openOnboarding(reason: string) {
    const { logMain, overlay, onboardingWindow, progress, broadcastOnboardingState } = this.#dependencies
    logMain(`[onboarding] open (${reason})`)
    try {
      const state = progress.write(this.resetOnboardingToSignIn(reason))
      broadcastOnboardingState(state)
      if (!state.deviceSetupCompleted) logMain('[onboarding] bootstrap deferred until dependencies step')
    } catch (error) {
      logMain(`[onboarding] failed to store state: ${errorMessage(error)}`) // the wizard opens all the same
    }
    overlay.hide()
    onboardingWindow.createOnboardingWindow()
  }

  /** Without a signed-in account the wizard starts over, unless the account's profile is only being mounted again. */
  resetOnboardingToSignIn(reason: string): OnboardingState {
    const { progress, logMain } = this.#dependencies
    const state = progress.read()
    const asksForSignIn = state.authRequired && state.currentStep === 'welcome'
    if (asksForSignIn || this.hasMountedSignedInAccount()) return state
    if (!state.deviceSetupCompleted && !state.authRequired) {
      logMain(`[onboarding] preserving signed-in setup state while account profile remounts (${reason})`)
      return state
    }
    logMain(`[onboarding] reset to sign-in because no mounted signed-in account (${reason})`)
    return progress.logoutToOnboarding()
  }

  /** Answers whether the wizard took the overlay's place. */
  blockOverlayWhileOnboarding(reason: string): boolean {
    if (!this.isOnboardingRequired()) return false
    this.#dependencies.logMain(`[onboarding] blocked main window (${reason})`)
    this.openOnboarding(`blocked main window: ${reason}`)
    return true
  }

  /** The overlay is made anew, because its page may have loaded before the account was there. */
  handoffToOverlay(reason: string) {
    const { logMain, overlay, onboardingWindow } = this.#dependencies
    logMain(`[onboarding] open overlay (${reason})`)
    if (this.blockOverlayWhileOnboarding(`open overlay ${reason}`)) return
    if (overlay.mainWindow) {
      logMain(`[onboarding] recreating overlay renderer for handoff (${reason})`)
      this.#destroyOverlay('[onboarding] overlay handoff destroy failed')
    }
    overlay.createMainWindow()
    if (overlay.mainWindow) {
      onboardingWindow.closeOnboardingWindow()
      overlay.handoffWhenLoaded(reason)
    } else {
      logMain(`[onboarding] overlay handoff failed to create window (${reason})`)
      this.openOnboarding(`overlay handoff failed: ${reason}`)
    }
  }

  /** The overlay goes first, so that no page still shows the account while its data is being closed. */
  signOutToOnboarding(reason: string): OnboardingState {
    const { logMain, overlay, account, progress, broadcastOnboardingState, attempt } = this.#dependencies
    if (overlay.mainWindow) {
      logMain(`[profiles] destroying overlay renderer for account boundary (${reason})`)
      this.#destroyOverlay('[profiles] overlay destroy failed')
    }
    account.clearTarvioAccount()
    this.notifyAccountChanged(null)
    attempt('[profiles] switch to signed-out failed', () => account.queueProfileSwitch(null, reason))
    try {
      const state = progress.logoutToOnboarding()
      broadcastOnboardingState(state)
      return state
    } finally {
      this.openOnboarding(reason)
    }
  }

  markOnboardingSignedIn() {
    const { progress, broadcastOnboardingState } = this.#dependencies
    if (progress.read().authRequired) broadcastOnboardingState(progress.markSignedIn())
  }

  notifyAccountChanged(account: TarvioAccount | null) {
    this.#dependencies.broadcastToWindows('tarvio:account-changed', account)
  }

  // ---- what the wizard's requests lead to

  onCompleteStep(state: OnboardingState) {
    if (isFinished(state)) this.#finish('onboarding step complete')
  }

  onFinish() {
    this.#finish('onboarding finish')
  }

  onLogoutToOnboarding() {
    this.signOutToOnboarding('onboarding logout')
  }

  #finish(reason: string) {
    this.#dependencies.initProvidersOnce(reason)
    this.handoffToOverlay(reason)
  }

  #destroyOverlay(failure: string) {
    try {
      this.#dependencies.overlay.destroy()
    } catch (error) {
      this.#dependencies.logMain(`${failure}: ${errorMessage(error)}`)
    }
  }
}

function isFinished(state: OnboardingState): boolean {
  return state.deviceSetupCompleted && !state.authRequired
}
