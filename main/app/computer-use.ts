/*
 * Creates the dispatcher for computer use and connects it to the app: its events go to the
 * windows, and its permission events go to the log and, with one exception, to the windows too.
 * The caller gets the dispatcher back.
 */
import type { ComputerUsePermissionEvent } from '../../window-bridge/computer-use.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { ComputerUseDispatcher } from '../computer-use/dispatcher/computer-use-dispatcher.ts'
import type { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import type { Log } from './log.ts'

type Dependencies = {
  desktopController: DesktopController
  locateSessionFolder: () => string
  broadcastToWindows: PushToPages
  log: Log
}

export function startComputerUse(dependencies: Dependencies): ComputerUseDispatcher {
  const { desktopController, locateSessionFolder, broadcastToWindows, log } = dependencies
  const dispatcher = desktopController.createDispatcher({
    locateSessionFolder,
    onPermissionEvent(event) {
      log('computer-use', `[permission] ${describePermissionEvent(event)}`)
      // A confirmed approval is logged but not sent to the pages.
      if (event.type !== 'per-task-approval-confirmed') broadcastToWindows('computer-use:permission', event)
    },
  })
  // Nothing stops here: the line in the log is the only effect, and the dispatcher is still wired
  // up and returned.
  if (!desktopController.getComputerUseDispatcher()) {
    log('computer-use', '[dispatcher] Claude Code binary not found; control_computer unavailable')
  }
  dispatcher.on((event) => broadcastToWindows('computer-use:event', event))
  return dispatcher
}

/**
 * There is no default case, so under strict type checks a new type of event fails to compile until
 * it has a text here.
 */
function describePermissionEvent(event: ComputerUsePermissionEvent): string {
  switch (event.type) {
    case 'permission-needed':
      return `needed: ${event.missing.join(', ')}`
    case 'permission-granted-and-retried':
      return 'granted + retried'
    case 'per-task-approval-confirmed':
      return 'per-task app-control approval confirmed'
    case 'permission-blocked':
      return `blocked: ${event.reason}`
  }
}
