/** The rules of the wizard's progress: what a stored state may hold, and how a step changes it. */
import {
  BOOTSTRAP_JOB_STATUSES,
  type BootstrapJobs,
  type BootstrapJobView,
  ONBOARDING_STEPS,
  type OnboardingMode,
  type OnboardingState,
  type OnboardingStep,
} from '../../../window-bridge/onboarding.ts'
import { isBootstrapJobId, isOnboardingStep } from '../../../window-bridge/onboarding-checks.ts'
import { newOnboardingState } from '../../../window-bridge/onboarding-defaults.ts'
import { isBoolean, isRecord, isText, oneOf } from '../../../window-bridge/shapes.ts'

const isJobStatus = oneOf(...BOOTSTRAP_JOB_STATUSES)

/** Keeps of a stored state what is sound. The pages refuse a state as a whole for one word that they do not know. */
export function coerceOnboardingState(stored: unknown): OnboardingState {
  const state = newOnboardingState()
  if (!isRecord(stored)) return state
  const { deviceSetupCompleted, authRequired, currentStep, updatedAt } = stored
  if (isBoolean(deviceSetupCompleted)) state.deviceSetupCompleted = deviceSetupCompleted
  if (isBoolean(authRequired)) state.authRequired = authRequired
  if (isOnboardingStep(currentStep)) state.currentStep = currentStep
  if (Number.isFinite(updatedAt)) state.updatedAt = updatedAt as number
  state.completedSteps = coerceSteps(stored.completedSteps)
  state.skippedSteps = coerceSteps(stored.skippedSteps)
  state.bootstrapJobs = coerceBootstrapJobs(stored.bootstrapJobs)
  state.mode = modeOf(state)
  return state
}

export function completeStep(
  state: OnboardingState,
  step: OnboardingStep,
  nextStep = stepAfter(step),
): OnboardingState {
  // Only a sign-in completes the sign-in step.
  if (step === 'welcome' && state.authRequired) {
    return { ...state, currentStep: 'welcome', completedSteps: without(state.completedSteps, 'welcome') }
  }
  return {
    ...state,
    currentStep: nextStep,
    deviceSetupCompleted: state.deviceSetupCompleted || step === 'done',
    completedSteps: withStep(state.completedSteps, step),
    skippedSteps: without(state.skippedSteps, step),
  }
}

/** Skipping the sign-in moves the wizard on, but the user stays signed out and so outside the app. */
export function skipStep(state: OnboardingState, step: OnboardingStep, nextStep = stepAfter(step)): OnboardingState {
  return {
    ...state,
    currentStep: nextStep,
    skippedSteps: withStep(state.skippedSteps, step),
    completedSteps: without(state.completedSteps, step),
  }
}

function modeOf({ deviceSetupCompleted, authRequired }: OnboardingState): OnboardingMode {
  if (deviceSetupCompleted) return authRequired ? 'auth-reentry' : 'complete'
  return authRequired ? 'first-run' : 'device-setup'
}

function stepAfter(step: OnboardingStep): OnboardingStep {
  return ONBOARDING_STEPS[ONBOARDING_STEPS.indexOf(step) + 1] ?? 'done'
}

function withStep(steps: OnboardingStep[], step: OnboardingStep) {
  return steps.includes(step) ? steps : [...steps, step]
}

function without(steps: OnboardingStep[], step: OnboardingStep) {
  return steps.filter((other) => other !== step)
}

function coerceSteps(stored: unknown): OnboardingStep[] {
  return Array.isArray(stored) ? [...new Set(stored.filter(isOnboardingStep))] : []
}

function coerceBootstrapJobs(stored: unknown): BootstrapJobs {
  const jobs: BootstrapJobs = {}
  for (const [key, record] of Object.entries(isRecord(stored) ? stored : {})) {
    if (!isRecord(record)) continue
    const id = isText(record.id) && record.id.trim() ? record.id : key
    if (isBootstrapJobId(id)) jobs[id] = { id, ...coerceJob(record) }
  }
  return jobs
}

function coerceJob(record: Record<string, unknown>): Omit<BootstrapJobView, 'id'> {
  const { status, requiresTerminal } = record
  return {
    status: isJobStatus(status) ? status : 'idle',
    ...pick(record, ['label', 'message', 'error'], isText),
    ...pick(record, ['progress', 'startedAt', 'completedAt', 'updatedAt'], Number.isFinite),
    ...(isBoolean(requiresTerminal) && { requiresTerminal }),
  }
}

function pick(record: Record<string, unknown>, fields: string[], isSound: (value: unknown) => boolean) {
  return Object.fromEntries(fields.filter((field) => isSound(record[field])).map((field) => [field, record[field]]))
}
