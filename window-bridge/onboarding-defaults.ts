/** What stands where nothing is known yet. */
import type {
  BootstrapSnapshot,
  ExtensionStatus,
  OnboardingState,
  Permission,
  PermissionKind,
  PermissionState,
} from './onboarding.ts'

/**
 * Each call builds new arrays and a new job map, so changing one state leaves others alone. The
 * optional permissions and extension are left out.
 */
export function newOnboardingState(): OnboardingState {
  return {
    schemaVersion: 1,
    mode: 'first-run',
    deviceSetupCompleted: false,
    authRequired: true,
    currentStep: 'welcome',
    completedSteps: [],
    skippedSteps: [],
    bootstrapJobs: {},
    updatedAt: null,
  }
}

export function emptyBootstrapSnapshot(): BootstrapSnapshot {
  return { running: false, jobs: {}, queuedJobIds: [], activeJobId: null, updatedAt: null }
}

export function unknownPermissions(): PermissionState {
  return {
    accessibility: unknownPermission('accessibility'),
    screenRecording: unknownPermission('screen-recording'),
    automation: unknownPermission('automation'),
    secureStorage: unknownPermission('secure-storage'),
    updatedAt: null,
  }
}

/**
 * Generic so that the literal kind survives in the return type; a plain PermissionKind would not
 * fit the slots of PermissionState.
 */
function unknownPermission<Kind extends PermissionKind>(kind: Kind): Permission<Kind> {
  return { kind, state: 'unknown', required: true, updatedAt: null }
}

/**
 * Gives the optional capabilities and workspaceCount empty values, so readers of this object find
 * a list and a 0.
 */
export function disconnectedExtension(): ExtensionStatus {
  return {
    connected: false,
    extensionId: null,
    bundlePath: null,
    capabilities: [],
    workspaceCount: 0,
    updatedAt: null,
  }
}
