/** What the pages learn while a coding CLI drives the user's desktop. */

export type ComputerUseStatus = {
  state: 'idle' | 'starting' | 'running'
  currentTaskId?: string
  currentTaskText?: string
  /** How many tasks wait behind the current one. */
  queueDepth: number
}

export type ComputerUsePermissionEvent =
  | { type: 'permission-needed' /** Names of the system's permissions. */; missing: string[] }
  | { type: 'permission-granted-and-retried' }
  | { type: 'per-task-approval-confirmed' }
  | { type: 'permission-blocked'; reason: string }

export type ComputerUseRequests = {
  'computer-use:status': () => ComputerUseStatus
  'computer-use:abort-current': () => boolean
  'computer-use:open-system-settings': () => void
}

export type ComputerUsePushes = { 'computer-use:permission': [notice: ComputerUsePermissionEvent] }
