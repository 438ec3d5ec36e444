/** What the pages learn while a coding CLI drives the user's desktop. */

export type ComputerUseStatus = {
  state: 'idle' | 'starting' | 'running'
  currentTaskId?: string
  currentTaskText?: string
  /** How many tasks wait behind the current one. */
  queueDepth: number
}

export type ComputerUseEvent =
  | { type: 'task-queued'; taskId: string; task: string; queueDepth: number }
  | { type: 'task-started'; taskId: string; task: string }
  | { type: 'task-finished'; taskId: string; durationMs: number; success: boolean }
  | { type: 'task-failed'; taskId: string; error: string }
  | { type: 'task-aborted'; taskId: string; reason: 'user' | 'timeout' | 'queue-cleanup' }
  | { type: 'session-crashed' }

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

export type ComputerUsePushes = {
  'computer-use:event': [event: ComputerUseEvent]
  'computer-use:permission': [notice: ComputerUsePermissionEvent]
}
