/** The onboarding wizard and the installs it offers, as the pages and the main process tell each other about them. */
import type { Result } from './result.ts'

/** In the order of the wizard; "welcome" is the sign-in. */
export const ONBOARDING_STEPS = [
  'welcome',
  'permissions',
  'browser-extension',
  'dependencies',
  'cli-auth',
  'launch-at-login',
  'done',
] as const
/**
 * Relies on the "as const" above; without it the union would widen to string and a misspelt step
 * would compile.
 */
export type OnboardingStep = (typeof ONBOARDING_STEPS)[number]

/** Derived from the two flags of the state. */
export const ONBOARDING_MODES = ['first-run', 'auth-reentry', 'device-setup', 'complete'] as const
export type OnboardingMode = (typeof ONBOARDING_MODES)[number]

/** How far this device has come in the wizard; onboarding is over only in the mode "complete". */
export type OnboardingState = {
  schemaVersion: number
  /**
   * Has to agree with the two flags below: a new state pairs "first-run" with deviceSetupCompleted
   * false and authRequired true.
   */
  mode: OnboardingMode
  deviceSetupCompleted: boolean
  authRequired: boolean
  currentStep: OnboardingStep
  /**
   * The type rules out neither a step given twice nor one that is in both this list and
   * skippedSteps, so look steps up rather than counting them.
   */
  completedSteps: OnboardingStep[]
  skippedSteps: OnboardingStep[]
  bootstrapJobs: BootstrapJobs
  /**
   * Absent in a new state, as is extension, so readers must allow for undefined.
   */
  permissions?: PermissionState
  extension?: ExtensionStatus
  updatedAt: number | null
}

/**
 * Both fields may be missing, and the requests that take these options let the whole object be
 * missing too. The metadata values are unknown and need narrowing before use.
 */
export type StepOptions = { nextStep?: OnboardingStep; metadata?: Record<string, unknown> }

/**
 * Sign-in is required after either outcome. Narrow by ok before reading deviceSetupCompleted as a
 * boolean, since null is possible in the failed branch.
 */
export type LogoutReply =
  | { ok: true; authRequired: true; deviceSetupCompleted: boolean }
  | { ok: false; authRequired: true; deviceSetupCompleted: boolean | null; error: string }

// ---- installs that the wizard runs

export const BOOTSTRAP_JOB_IDS = [
  'detect-dependencies',
  'install-homebrew',
  'install-node',
  'install-bun',
  'install-claude-code',
  'install-codex',
  'install-gemini',
  'install-ollama',
  'pull-ollama-default-model',
  'auth-claude-code',
  'auth-codex',
  'auth-gemini',
  'auth-ollama-cloud',
  'install-chrome-extension',
] as const
/**
 * Names jobs in the snapshot, the events and the start request alike, so removing an id from the
 * list affects all of them.
 */
export type BootstrapJobId = (typeof BOOTSTRAP_JOB_IDS)[number]

export const BOOTSTRAP_JOB_STATUSES = [
  'idle',
  'queued',
  'running',
  'waiting-for-user',
  'succeeded',
  'skipped',
  'failed',
  'canceled',
] as const

/**
 * Readers can count on id and status alone; everything else may be undefined.
 */
export type BootstrapJobView = {
  id: BootstrapJobId
  status: (typeof BOOTSTRAP_JOB_STATUSES)[number]
  label?: string
  message?: string
  error?: string
  /**
   * The type sets no range or unit, so whoever shows it must not take 0 to 1 or 0 to 100 for
   * granted from here.
   */
  progress?: number
  startedAt?: number
  updatedAt?: number
  completedAt?: number
  requiresTerminal?: boolean
}
/**
 * Partial, so a lookup by id may give undefined, and {} is a valid map without jobs.
 */
export type BootstrapJobs = Partial<Record<BootstrapJobId, BootstrapJobView>>

export type BootstrapSnapshot = {
  running: boolean
  jobs: BootstrapJobs
  queuedJobIds: BootstrapJobId[]
  /**
   * Null when no job is active, as in the empty snapshot.
   */
  activeJobId: BootstrapJobId | null
  updatedAt: number | null
}

export const BOOTSTRAP_EVENT_TYPES = [
  'snapshot',
  'job-updated',
  'job-log',
  'detector-updated',
  'permission-updated',
  'extension-updated',
] as const

/**
 * One shape serves all event types. Testing type === 'job-updated' therefore does not make job
 * defined for the compiler; test the field itself.
 */
export type BootstrapEvent = {
  type: (typeof BOOTSTRAP_EVENT_TYPES)[number]
  /**
   * Required and not nullable, unlike the updatedAt of the states it may carry.
   */
  timestamp: number
  jobId?: BootstrapJobId
  job?: BootstrapJobView
  snapshot?: BootstrapSnapshot
  permission?: PermissionState
  extension?: ExtensionStatus
  message?: string
}

/**
 * On success the id is found in job.id; on failure it may be missing, so a caller that needs it
 * should keep the id it asked for.
 */
export type StartJobReply = { ok: true; job: BootstrapJobView } | { ok: false; jobId?: BootstrapJobId; error: string }

// ---- permissions of the operating system

export const PERMISSION_KINDS = ['accessibility', 'screen-recording', 'automation', 'secure-storage'] as const
export type PermissionKind = (typeof PERMISSION_KINDS)[number]

export const PERMISSION_GRANTS = ['granted', 'missing', 'unknown', 'blocked'] as const

/**
 * Without an argument it stands for a permission of whichever kind; Permission<'automation'> pins
 * kind to that one word.
 */
export type Permission<Kind extends PermissionKind = PermissionKind> = {
  kind: Kind
  state: (typeof PERMISSION_GRANTS)[number]
  required: boolean
  updatedAt: number | null
  error?: string
}

/**
 * One required slot per kind instead of a list, so no kind can be missing or doubled. The keys are
 * in camel case while the kinds have hyphens, so a kind such as "screen-recording" cannot serve as
 * the key; it belongs to screenRecording.
 */
export type PermissionState = {
  accessibility: Permission<'accessibility'>
  screenRecording: Permission<'screen-recording'>
  automation: Permission<'automation'>
  secureStorage: Permission<'secure-storage'>
  updatedAt: number | null
}

export type PermissionSettingsReply =
  { ok: true; kind: PermissionKind } | { ok: false; kind?: PermissionKind; error: string }

// ---- the app's browser extension

export const EXTENSION_ACTIONS = [
  'open-extensions-page',
  'show-bundle-in-finder',
  'install-native-host',
  'download',
  'reconnect',
] as const
export type ExtensionAction = (typeof EXTENSION_ACTIONS)[number]

/**
 * browserName and extensionVersion can be undefined, null or text; comparing with == null catches
 * both empty cases. A missing workspaceCount is not the same as 0.
 */
export type ExtensionStatus = {
  connected: boolean
  extensionId: string | null
  bundlePath: string | null
  browserName?: string | null
  extensionVersion?: string | null
  nativeHostInstalled?: boolean
  workspaceCount?: number
  capabilities?: string[]
  updatedAt: number | null
  error?: string
}

/**
 * A success may come without a status, so ok: true alone does not promise one.
 */
export type ExtensionReply = Result<{ status?: ExtensionStatus }>

// ---- what crosses

export type OnboardingRequests = {
  'onboarding:get-state': () => OnboardingState
  'onboarding:complete-step': (step: OnboardingStep, options?: StepOptions) => OnboardingState
  'onboarding:skip-step': (step: OnboardingStep, options?: StepOptions) => OnboardingState
  'onboarding:start-bootstrap': () => BootstrapSnapshot
  'onboarding:get-bootstrap-snapshot': () => BootstrapSnapshot
  'onboarding:start-job': (jobId: BootstrapJobId) => StartJobReply
  'onboarding:get-permission-state': () => PermissionState
  'onboarding:open-permission-settings': (kind: PermissionKind) => PermissionSettingsReply
  'onboarding:get-extension-status': () => ExtensionStatus
  'onboarding:open-chrome-extension-setup': (action?: ExtensionAction) => ExtensionReply
  'onboarding:reconnect-chrome-extension': () => ExtensionReply
  'onboarding:finish': () => Result
  'onboarding:logout-to-onboarding': () => LogoutReply
}

export type OnboardingPushes = {
  'onboarding:state-changed': [state: OnboardingState]
  /** The older name of the same push. */
  'onboarding:state:changed': [state: OnboardingState]
  'onboarding:bootstrap-event': [event: BootstrapEvent]
}
