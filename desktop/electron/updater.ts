import { createRequire } from 'node:module'
import type { UpdateEvent, Updater } from '../desktop-shell.ts'

/** The updater brings a lot along, so it is loaded only where it is used: in a packaged app with windows. */
export function loadUpdater(): Updater {
  const { autoUpdater } = createRequire(import.meta.url)('electron-updater') as typeof import('electron-updater')
  autoUpdater.autoInstallOnAppQuit = false
  autoUpdater.allowPrerelease = false
  autoUpdater.logger = null // the app reports the events itself

  return {
    get autoDownload() {
      return autoUpdater.autoDownload
    },
    set autoDownload(on) {
      autoUpdater.autoDownload = on
    },
    async check() {
      const result = await autoUpdater.checkForUpdates()
      result?.downloadPromise?.catch(() => {}) // a failed download is reported as an event
      return result && { version: result.updateInfo.version }
    },
    installAndRestart: () => autoUpdater.quitAndInstall(),
    on(run: (event: UpdateEvent) => void) {
      autoUpdater.on('checking-for-update', () => run({ type: 'checking' }))
      autoUpdater.on('update-not-available', () => run({ type: 'not-available' }))
      autoUpdater.on('update-available', ({ version, releaseDate }) => run({ type: 'available', version, releaseDate }))
      autoUpdater.on('download-progress', ({ percent, transferred, total, bytesPerSecond }) =>
        run({ type: 'progress', percent, transferred, total, bytesPerSecond }),
      )
      autoUpdater.on('update-downloaded', ({ version }) => run({ type: 'downloaded', version }))
      autoUpdater.on('error', (error) => run({ type: 'error', error }))
    },
  }
}
