/*
 * Connects the pages' requests about updates and opening at login to the two services, and adds no
 * rules of its own.
 */
import type { AnswerRequest } from '../page-calls.ts'
import type { AutoUpdates } from './auto-updates.ts'
import type { LaunchAtLogin } from './launch-at-login.ts'

type Services = { autoUpdates: AutoUpdates; launchAtLogin: LaunchAtLogin; appVersion: string }

export function answerUpdateRequests(
  answer: AnswerRequest,
  { autoUpdates, launchAtLogin, appVersion }: Services,
): void {
  answer('update:check-now', () => autoUpdates.checkForUpdatesNow())
  answer('update:install-now', () => autoUpdates.installUpdateNow())
  answer('update:get-current-version', () => appVersion)
  answer('update:get-auto-enabled', () => autoUpdates.getAutoUpdateEnabled())
  answer('update:set-auto-enabled', (enabled) => {
    autoUpdates.setAutoUpdateEnabled(enabled)
    // Read back from the service, so the page shows the state that now holds.
    return { ok: true, enabled: autoUpdates.getAutoUpdateEnabled() }
  })
  answer('auto-launch:get', () => launchAtLogin.getLaunchAtLogin())
  answer('auto-launch:set', (enabled) => {
    launchAtLogin.setLaunchAtLogin(enabled)
    // Asked of the system again, whose answer may differ from what was requested.
    return { ok: true, enabled: launchAtLogin.getLaunchAtLogin() }
  })
}
