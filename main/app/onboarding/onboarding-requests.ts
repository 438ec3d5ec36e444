/** What the wizard asks the main process. Pages of older versions use other names for some of it. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type {
  LogoutReply,
  OnboardingState,
  OnboardingStep,
  PermissionSettingsReply,
  StartJobReply,
} from '../../../window-bridge/onboarding.ts'
import {
  isBootstrapJobId,
  isExtensionAction,
  isOnboardingStep,
  isPermissionKind,
} from '../../../window-bridge/onboarding-checks.ts'
import { emptyBootstrapSnapshot } from '../../../window-bridge/onboarding-defaults.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../page-calls.ts'
import type { BrowserExtensionSetup } from './browser-extension-setup.ts'
import type { DevicePermissions } from './device-permissions.ts'
import type { BootstrapJobRunner } from './installs/bootstrap-job-runner.ts'
import { toBootstrapEvent, toBootstrapSnapshot, toJobView } from './installs/bootstrap-views.ts'
import type { OnboardingStateStore } from './onboarding-state-store.ts'

type Dependencies = {
  onboardingStateStore: OnboardingStateStore
  bootstrapJobRunner: BootstrapJobRunner
  devicePermissions: DevicePermissions
  browserExtensionSetup: BrowserExtensionSetup
  broadcastToWindows: PushToPages
  /** They lead the user on: to the overlay, or back to the sign-in. */
  onCompleteStep: (state: OnboardingState) => unknown
  onFinish: (state: OnboardingState) => unknown
  onLogoutToOnboarding: (state: OnboardingState) => unknown
  now: () => number
  log: (message: string) => void
}

export function broadcastOnboardingState(broadcastToWindows: PushToPages, state: OnboardingState): void {
  broadcastToWindows('onboarding:state-changed', state)
  broadcastToWindows('onboarding:state:changed', state)
}

export function answerOnboardingRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  answerStepRequests(answer, dependencies)
  answerBootstrapRequests(answer, dependencies)
  answerDeviceRequests(answer, dependencies)
  dependencies.log('registered onboarding IPC handlers')
}

function answerStepRequests(answer: AnswerRequest, dependencies: Dependencies) {
  const { onboardingStateStore, broadcastToWindows, log } = dependencies

  /** The state is stored by then, so a failure to lead the user on must not look as if it were not. */
  const leadOn = async (hook: (state: OnboardingState) => unknown, state: OnboardingState) => {
    broadcastOnboardingState(broadcastToWindows, state)
    try {
      await hook(state)
      return null
    } catch (error) {
      log(`the wizard could not lead on: ${errorMessage(error)}`)
      return errorMessage(error)
    }
  }

  const getState = () => onboardingStateStore.read()
  answer('onboarding:get-state', getState)
  answer('onboarding:state:get', getState)

  const completeStep = async (argument: unknown, options?: unknown) => {
    const { step, nextStep } = readStepArgument(argument, options)
    const state = onboardingStateStore.completeStep(step, { nextStep })
    await leadOn(dependencies.onCompleteStep, state)
    return state
  }
  answer('onboarding:complete-step', completeStep)
  answer('onboarding:step:complete', completeStep)
  answer('onboarding:complete', completeStep)

  answer('onboarding:skip-step', async (argument, options) => {
    const { step, nextStep } = readStepArgument(argument, options)
    const state = onboardingStateStore.skipStep(step, { nextStep })
    await leadOn(dependencies.onCompleteStep, state)
    return state
  })

  answer('onboarding:finish', async (): Promise<Result> => {
    const error = await leadOn(dependencies.onFinish, onboardingStateStore.finish())
    return error === null ? { ok: true } : { ok: false, error }
  })

  const logout = async (): Promise<LogoutReply> => {
    const state = onboardingStateStore.logoutToOnboarding()
    const error = await leadOn(dependencies.onLogoutToOnboarding, state)
    const reply = { authRequired: true, deviceSetupCompleted: state.deviceSetupCompleted } as const
    return error === null ? { ok: true, ...reply } : { ok: false, ...reply, error }
  }
  answer('onboarding:logout-to-onboarding', logout)
  answer('onboarding:logoutToOnboarding', logout)
}

function answerBootstrapRequests(answer: AnswerRequest, dependencies: Dependencies) {
  const { bootstrapJobRunner, broadcastToWindows, now, log } = dependencies
  const snapshot = () => toBootstrapSnapshot(bootstrapJobRunner.getSnapshot())
  const pushEvent = (event: Parameters<typeof toBootstrapEvent>[0]) =>
    broadcastToWindows('onboarding:bootstrap-event', toBootstrapEvent(event))
  bootstrapJobRunner.onBootstrapEvent(pushEvent, false)

  answer('onboarding:start-bootstrap', async () => {
    try {
      return toBootstrapSnapshot(await bootstrapJobRunner.start())
    } catch (error) {
      log(`bootstrap start failed: ${errorMessage(error)}`)
      return emptyBootstrapSnapshot()
    }
  })

  answer('onboarding:get-bootstrap-snapshot', snapshot)

  answer('onboarding:start-job', async (jobId): Promise<StartJobReply> => {
    if (!isBootstrapJobId(jobId)) return { ok: false, error: 'invalid-job-id' }
    try {
      const job = toJobView(await bootstrapJobRunner.startJob(jobId))
      const event = { type: 'job-updated', timestamp: now(), jobId, job, snapshot: snapshot() } as const
      broadcastToWindows('onboarding:bootstrap-event', event)
      return { ok: true, job }
    } catch (error) {
      return { ok: false, jobId, error: errorMessage(error) }
    }
  })
}

function answerDeviceRequests(answer: AnswerRequest, { devicePermissions, browserExtensionSetup }: Dependencies) {
  answer('onboarding:get-permission-state', () => devicePermissions.probePermissionState())
  answer(
    'onboarding:open-permission-settings',
    async (kind): Promise<PermissionSettingsReply> =>
      isPermissionKind(kind)
        ? devicePermissions.openPrivacySettingsPane(kind)
        : { ok: false, error: 'invalid-permission-kind' },
  )
  answer('onboarding:get-extension-status', () => browserExtensionSetup.getExtensionStatus())
  answer('onboarding:open-chrome-extension-setup', async (action = 'download') =>
    isExtensionAction(action)
      ? browserExtensionSetup.runChromeExtensionAction(action)
      : { ok: false, error: 'invalid-extension-action' },
  )
  answer('onboarding:reconnect-chrome-extension', () => browserExtensionSetup.reconnectChromeExtension())
}

/** A step, or a record that names it; what comes next may stand in either argument. */
function readStepArgument(argument: unknown, options: unknown): { step: OnboardingStep; nextStep?: OnboardingStep } {
  const named = isRecord(argument) ? argument : { step: argument }
  const step = [named.step, named.currentStep].find(isOnboardingStep)
  if (!step) throw new Error(`${isRecord(argument) ? 'valid ' : ''}onboarding step is required`)
  return { step, nextStep: [named.nextStep, isRecord(options) && options.nextStep].find(isOnboardingStep) }
}
