/*
 * Builds the runtime checks for the onboarding data and replies by nesting small checks from
 * shapes.ts the way the types in onboarding.ts are nested. Allowed words are spread in from the
 * constant lists there, so a word added to a list reaches both its type and its check. Each check
 * is a constant made while the module loads, so the smaller ones must stand above those built from
 * them. Replies are split by their ok flag into one record for success and one for failure.
 */
import {
  BOOTSTRAP_EVENT_TYPES,
  BOOTSTRAP_JOB_IDS,
  BOOTSTRAP_JOB_STATUSES,
  type BootstrapEvent,
  type BootstrapJobView,
  type BootstrapSnapshot,
  EXTENSION_ACTIONS,
  type ExtensionReply,
  type ExtensionStatus,
  type LogoutReply,
  ONBOARDING_MODES,
  ONBOARDING_STEPS,
  type OnboardingState,
  PERMISSION_GRANTS,
  PERMISSION_KINDS,
  type Permission,
  type PermissionKind,
  type PermissionSettingsReply,
  type PermissionState,
  type StartJobReply,
} from './onboarding.ts'
import type { Result } from './result.ts'
import { either, isBoolean, isNumber, isText, listOf, mapOf, oneOf, orAbsent, orNull, recordOf } from './shapes.ts'

export const isOnboardingStep = oneOf(...ONBOARDING_STEPS)
export const isBootstrapJobId = oneOf(...BOOTSTRAP_JOB_IDS)
export const isPermissionKind = oneOf(...PERMISSION_KINDS)
export const isExtensionAction = oneOf(...EXTENSION_ACTIONS)

/**
 * Null has to pass, because the starting values in onboarding-defaults.ts carry updatedAt: null.
 */
const isTime = orNull(isNumber)

/**
 * The kind is a parameter so that each slot accepts its own kind alone: a permission of kind
 * "automation" under accessibility fails at oneOf('accessibility').
 */
const isPermission = <Kind extends PermissionKind>(kind: Kind) =>
  recordOf<Permission<Kind>>({
    kind: oneOf(kind),
    state: oneOf(...PERMISSION_GRANTS),
    required: isBoolean,
    updatedAt: isTime,
    error: orAbsent(isText),
  })

export const isPermissionState = recordOf<PermissionState>({
  accessibility: isPermission('accessibility'),
  screenRecording: isPermission('screen-recording'),
  automation: isPermission('automation'),
  secureStorage: isPermission('secure-storage'),
  updatedAt: isTime,
})

/**
 * Two sorts of gap: extensionId and bundlePath must be present, if only as null, while browserName
 * and extensionVersion may also be left out.
 */
export const isExtensionStatus = recordOf<ExtensionStatus>({
  connected: isBoolean,
  extensionId: orNull(isText),
  bundlePath: orNull(isText),
  browserName: orAbsent(orNull(isText)),
  extensionVersion: orAbsent(orNull(isText)),
  nativeHostInstalled: orAbsent(isBoolean),
  workspaceCount: orAbsent(isNumber),
  capabilities: orAbsent(listOf(isText)),
  updatedAt: isTime,
  error: orAbsent(isText),
})

/**
 * An id and a status are enough, as in { id: 'install-bun', status: 'queued' }. The times here may
 * be absent but are not typed as nullable, unlike updatedAt elsewhere.
 */
const isJob = recordOf<BootstrapJobView>({
  id: isBootstrapJobId,
  status: oneOf(...BOOTSTRAP_JOB_STATUSES),
  label: orAbsent(isText),
  message: orAbsent(isText),
  error: orAbsent(isText),
  progress: orAbsent(isNumber),
  startedAt: orAbsent(isNumber),
  updatedAt: orAbsent(isNumber),
  completedAt: orAbsent(isNumber),
  requiresTerminal: orAbsent(isBoolean),
})
const isJobs = mapOf(isBootstrapJobId, isJob)

/**
 * schemaVersion is checked as a number only, not compared with the 1 that a new state carries.
 */
export const isOnboardingState = recordOf<OnboardingState>({
  schemaVersion: isNumber,
  mode: oneOf(...ONBOARDING_MODES),
  deviceSetupCompleted: isBoolean,
  authRequired: isBoolean,
  currentStep: isOnboardingStep,
  completedSteps: listOf(isOnboardingStep),
  skippedSteps: listOf(isOnboardingStep),
  bootstrapJobs: isJobs,
  permissions: orAbsent(isPermissionState),
  extension: orAbsent(isExtensionStatus),
  updatedAt: isTime,
})

export const isBootstrapSnapshot = recordOf<BootstrapSnapshot>({
  running: isBoolean,
  jobs: isJobs,
  queuedJobIds: listOf(isBootstrapJobId),
  activeJobId: orNull(isBootstrapJobId),
  updatedAt: isTime,
})

/**
 * The type and the payload are checked apart from each other: "job-updated" without a job still
 * fits, so a handler must test for the field it reads.
 */
export const isBootstrapEvent = recordOf<BootstrapEvent>({
  type: oneOf(...BOOTSTRAP_EVENT_TYPES),
  timestamp: isNumber,
  jobId: orAbsent(isBootstrapJobId),
  job: orAbsent(isJob),
  snapshot: orAbsent(isBootstrapSnapshot),
  permission: orAbsent(isPermissionState),
  extension: orAbsent(isExtensionStatus),
  message: orAbsent(isText),
})

/**
 * Extract picks the union member by its ok, so the compiler holds each record to the fields of
 * that branch.
 */
export const isStartJobReply = either(
  recordOf<Extract<StartJobReply, { ok: true }>>({ ok: oneOf(true), job: isJob }),
  recordOf<Extract<StartJobReply, { ok: false }>>({
    ok: oneOf(false),
    jobId: orAbsent(isBootstrapJobId),
    error: isText,
  }),
)

export const isPermissionSettingsReply = either(
  recordOf<Extract<PermissionSettingsReply, { ok: true }>>({ ok: oneOf(true), kind: isPermissionKind }),
  recordOf<Extract<PermissionSettingsReply, { ok: false }>>({
    ok: oneOf(false),
    kind: orAbsent(isPermissionKind),
    error: isText,
  }),
)

/**
 * Shared by the replies whose failure carries nothing beyond the error text.
 */
const isFailure = recordOf<Extract<Result, { ok: false }>>({ ok: oneOf(false), error: isText })

export const isExtensionReply = either(
  recordOf<Extract<ExtensionReply, { ok: true }>>({ ok: oneOf(true), status: orAbsent(isExtensionStatus) }),
  isFailure,
)

export const isFinishReply = either(recordOf<{ ok: true }>({ ok: oneOf(true) }), isFailure)

/**
 * Both branches demand authRequired: true. On failure deviceSetupCompleted must still be there,
 * but may be null.
 */
export const isLogoutReply = either(
  recordOf<Extract<LogoutReply, { ok: true }>>({
    ok: oneOf(true),
    authRequired: oneOf(true),
    deviceSetupCompleted: isBoolean,
  }),
  recordOf<Extract<LogoutReply, { ok: false }>>({
    ok: oneOf(false),
    authRequired: oneOf(true),
    deviceSetupCompleted: orNull(isBoolean),
    error: isText,
  }),
)
