export const ONBOARDING_STEPS = [
  'welcome',
  'permissions',
  'browser-extension',
  'dependencies',
  'cli-auth',
  'launch-at-login',
  'done',
] as const
export type OnboardingStep = (typeof ONBOARDING_STEPS)[number]

/** Derived from the two flags of the state. */
export type OnboardingMode = 'first-run' | 'device-setup' | 'auth-reentry' | 'complete'

/** How far this device has come in the wizard; onboarding is over only in the mode "complete". */
export type OnboardingState = {
  schemaVersion: 1
  mode: OnboardingMode
  deviceSetupCompleted: boolean
  authRequired: boolean
  currentStep: OnboardingStep
  completedSteps: OnboardingStep[]
  skippedSteps: OnboardingStep[]
  bootstrapJobs: Record<string, BootstrapJobView>
  updatedAt: number | null
}

export type BootstrapJobView = {
  id: string
  status: 'idle' | 'queued' | 'running' | 'waiting-for-user' | 'succeeded' | 'skipped' | 'failed' | 'canceled'
  label?: string
  message?: string
  error?: string
  progress?: number
  startedAt?: number
  updatedAt?: number
  completedAt?: number
  requiresTerminal?: boolean
}
