/*
 * Builds the page's access to onboarding so that the wizard gets a usable value from each call.
 * Replies and events pass a shape check, and a request that fails or answers in a wrong shape is
 * replaced by a fallback of the kind the wizard expects. Arguments that name a step, job,
 * permission or action are checked before anything is sent; an unknown one is answered here.
 * Callers therefore look at the returned value instead of catching errors.
 */
import { type BridgeTransport, unreachable } from './bridge-transport.ts'
import type { BootstrapJobId, ExtensionAction, OnboardingStep, PermissionKind, StepOptions } from './onboarding.ts'
import {
  isBootstrapEvent,
  isBootstrapJobId,
  isBootstrapSnapshot,
  isExtensionAction,
  isExtensionReply,
  isExtensionStatus,
  isFinishReply,
  isLogoutReply,
  isOnboardingState,
  isOnboardingStep,
  isPermissionKind,
  isPermissionSettingsReply,
  isPermissionState,
  isStartJobReply,
} from './onboarding-checks.ts'
import {
  disconnectedExtension,
  emptyBootstrapSnapshot,
  newOnboardingState,
  unknownPermissions,
} from './onboarding-defaults.ts'
import { isRecord } from './shapes.ts'

export type OnboardingBridge = ReturnType<typeof createOnboardingBridge>

/**
 * `as const` keeps `ok` at the literal `false`, so a caller that tests `ok` can then read `error`.
 */
const refused = (error: string) => ({ ok: false as const, error })
/**
 * A function rather than a constant, so every fallback is built afresh. It adds permissions and
 * extension to the new state, so the wizard finds both even without a reply.
 */
const unknownState = () => ({
  ...newOnboardingState(),
  permissions: unknownPermissions(),
  extension: disconnectedExtension(),
})

export function createOnboardingBridge({ requestWithFallback, guardedSubscription }: BridgeTransport) {
  // These senders are made once, outside the returned object, because the public methods of the
  // same names check their arguments first and then call them.
  const completeStep = requestWithFallback('onboarding:complete-step', 2, unknownState, isOnboardingState)
  const skipStep = requestWithFallback('onboarding:skip-step', 2, unknownState, isOnboardingState)
  // The fallback gets the error and then the request's own arguments, so even a failed start names
  // the job it was for.
  const startJob = requestWithFallback(
    'onboarding:start-job',
    1,
    (_error, jobId) => ({ ...unreachable(), jobId }),
    isStartJobReply,
  )
  // The permission kind is repeated in the fallback for the same reason as the job id above.
  const openPermissionSettings = requestWithFallback(
    'onboarding:open-permission-settings',
    1,
    (_error, kind) => ({ ...unreachable(), kind }),
    isPermissionSettingsReply,
  )
  const extensionSetup = requestWithFallback('onboarding:open-chrome-extension-setup', 1, unreachable, isExtensionReply)

  return {
    /**
     * The wizard has nothing to fall back on, so no method of this group fails and no record reaches the page with a
     * shape that it does not know.
     */
    onboarding: {
      getState: requestWithFallback('onboarding:get-state', 0, unknownState, isOnboardingState),
      // An unknown step sends nothing and gives the fallback state, which starts at `welcome`.
      // `async` makes this branch a promise like the other.
      completeStep: async (step: OnboardingStep, options?: StepOptions) =>
        isOnboardingStep(step) ? completeStep(step, ...knownOptions(options)) : unknownState(),
      skipStep: async (step: OnboardingStep, options?: StepOptions) =>
        isOnboardingStep(step) ? skipStep(step, ...knownOptions(options)) : unknownState(),
      startBootstrap: requestWithFallback('onboarding:start-bootstrap', 0, emptyBootstrapSnapshot, isBootstrapSnapshot),
      getBootstrapSnapshot: requestWithFallback(
        'onboarding:get-bootstrap-snapshot',
        0,
        emptyBootstrapSnapshot,
        isBootstrapSnapshot,
      ),
      // The type of `jobId` does not hold at run time, so it is checked again;
      // `install-everything` gives `invalid-job-id` and no request.
      startJob: async (jobId: BootstrapJobId) =>
        isBootstrapJobId(jobId) ? startJob(jobId) : refused('invalid-job-id'),
      getPermissionState: requestWithFallback(
        'onboarding:get-permission-state',
        0,
        unknownPermissions,
        isPermissionState,
      ),
      openPermissionSettings: async (kind: PermissionKind) =>
        isPermissionKind(kind) ? openPermissionSettings(kind) : refused('invalid-permission-kind'),
      getExtensionStatus: requestWithFallback(
        'onboarding:get-extension-status',
        0,
        disconnectedExtension,
        isExtensionStatus,
      ),
      async openChromeExtensionSetup(action?: ExtensionAction) {
        // Leaving the action out is allowed and differs from a wrong one. The call passes no
        // argument at all, not an `undefined` one.
        if (action === undefined) return extensionSetup()
        return isExtensionAction(action) ? extensionSetup(action) : refused('invalid-extension-action')
      },
      reconnectChromeExtension: requestWithFallback(
        'onboarding:reconnect-chrome-extension',
        0,
        unreachable,
        isExtensionReply,
      ),
      finish: requestWithFallback('onboarding:finish', 0, unreachable, isFinishReply),
      logoutToOnboarding: requestWithFallback(
        'onboarding:logout-to-onboarding',
        0,
        () => ({ ...unreachable(), authRequired: true as const, deviceSetupCompleted: null }),
        isLogoutReply,
      ),
      onStateChanged: guardedSubscription('onboarding:state-changed', isOnboardingState),
      onBootstrapEvent: guardedSubscription('onboarding:bootstrap-event', isBootstrapEvent),
    },
  }
}

/** The arguments after the step: only what the main process understands crosses. */
function knownOptions(options: unknown): [] | [StepOptions] {
  // The result is spread after the step, so an empty list adds no argument.
  if (!isRecord(options)) return []
  const known: StepOptions = {}
  // Each option is judged by itself: a bad `nextStep` does not cost a good `metadata`. Copying by
  // name leaves out every other property.
  if (isOnboardingStep(options.nextStep)) known.nextStep = options.nextStep
  if (isRecord(options.metadata)) known.metadata = options.metadata
  // If nothing valid is left, the options are omitted rather than sent as an empty object: `{
  // nextStep: 'nowhere', metadata: [] }` sends only the step.
  return Object.keys(known).length > 0 ? [known] : []
}
