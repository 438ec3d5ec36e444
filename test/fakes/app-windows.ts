/** The overlay, the wizard's window and the gate between them, on a fake desktop and with everything else scripted. */
import { createAttempt } from '../../main/app/attempt.ts'
import { OnboardingGate } from '../../main/app/onboarding/onboarding-gate.ts'
import { OnboardingWindow } from '../../main/app/onboarding/onboarding-window.ts'
import { OverlayWindow } from '../../main/app/overlay/overlay-window.ts'
import { createPagePushes } from '../../main/app/page-pushes.ts'
import type { TarvioAccount } from '../../window-bridge/account.ts'
import type { OnboardingState } from '../../window-bridge/onboarding.ts'
import { newOnboardingState } from '../../window-bridge/onboarding-defaults.ts'
import { FakeDesktopShell } from './desktop-shell.ts'

const ada: TarvioAccount = { email: 'ada@example.com', name: 'Ada', pictureUrl: null, givenName: null, signedInAt: 1 }
export const setUp = { deviceSetupCompleted: true, authRequired: false, currentStep: 'done' } as const

/**
 * Only a missing `account` falls back to Ada. An explicit null means that nobody is signed in, and
 * then no profile is mounted either.
 */
type Start = { account?: TarvioAccount | null; progress?: Partial<OnboardingState>; devAddress?: string }

/** By default someone is signed in who has finished the wizard. */
export function createAppWindows({ account = ada, progress = setUp, devAddress }: Start = {}) {
  const shell = new FakeDesktopShell()
  const log: string[] = []
  const logMain = (message: string) => void log.push(message)
  const attempt = createAttempt(logMain)
  // The id of each window handed to the holders, in order, with null when they are told to let go.
  const held: (number | null)[] = []
  const quit = { isQuitting: false, installBeforeQuitSteps() {} }
  // Tests change this object to alter what the gate reads. `mounted` is worked out once and does
  // not follow a later change of `account`. `progress` is laid over the defaults, so a test names
  // only the fields it needs.
  const device = { account, mounted: account !== null, canWrite: true, state: { ...newOnboardingState(), ...progress } }
  const write = (state: OnboardingState) => {
    // Thrown before the state is replaced, so after a failed write the old progress is still read,
    // as with a real disk.
    if (!device.canWrite) throw new Error('disk full')
    device.state = state
    return state
  }

  const overlay: OverlayWindow = new OverlayWindow({
    shell,
    logMain,
    attempt,
    // A function, because the overlay and the gate need each other and `gate` is assigned only
    // further down. Calling it while the overlay is being constructed would throw.
    gate: () => gate,
    windowHolders: [(window) => held.push(window?.id ?? null)],
    broadcastConnectorStates() {},
    shutdown: quit,
    devAddress,
    spacesDebug: false,
  })
  const onboardingWindow = new OnboardingWindow({ shell, logMain, devAddress })
  const gate = new OnboardingGate({
    overlay,
    onboardingWindow,
    progress: {
      read: () => device.state,
      write,
      markSignedIn: () => write({ ...device.state, authRequired: false }),
      // Starts from fresh defaults and drops all earlier progress, unlike `markSignedIn`, which
      // changes one field.
      logoutToOnboarding: () => write(newOnboardingState()),
    },
    account: {
      isProfileMounted: () => device.mounted,
      readTarvioAccount: () => device.account,
      clearTarvioAccount() {
        device.account = null
      },
      // Switches nothing, and leaves `device` as it is. The line it logs holds the number of
      // windows open at that moment, so a test can tell whether they were closed before the
      // switch.
      async queueProfileSwitch(userId, reason) {
        log.push(`switch to ${userId} (${reason}) with ${shell.windows.all().length} windows open`)
      },
    },
    broadcastOnboardingState() {},
    broadcastToWindows: createPagePushes(shell.windows, () => overlay.mainWindow).broadcastToWindows,
    initProvidersOnce() {},
    logMain,
    attempt,
  })
  return { shell, log, overlay, onboardingWindow, gate, device, quit, held }
}
