/*
 * Puts the operating system's side of `SystemHost` together from small parts. Choosers, clipboard,
 * notifications and the wake watch share one `pages` and work through the app's windows, while
 * addresses and files go to outside programs. What is not offered here answers with a fixed value
 * such as false or null. The caller ends it with `close`.
 */
import { join, resolve } from 'node:path'
import type { Launch, SystemHost } from '../../desktop-shell.ts'
import { KeyringSecrets } from '../../linux/keyring-secrets.ts'
import { openAtLogin, opensAtLogin } from '../../linux/open-at-login.ts'
import { goThroughProxy } from '../../user-proxy.ts'
import type { AppPages } from '../app-pages.ts'
import { Choosers } from './choosers/choosers.ts'
import { Clipboard } from './clipboard.ts'
import { Notifications } from './notifications.ts'
import { openWithSystem, showWithSystem } from './open-with-system.ts'
import { WakeWatch } from './wake-watch.ts'

type Dependencies = {
  pages: AppPages
  startCommand: () => Launch
  /** The same in every process of the user, wherever that process has its data. */
  userFolder: string
}

/** What the operating system offers, as far as plain Node, small programs and the pages of the app's windows reach it. */
export function createSystemHost({ pages, startCommand, userFolder }: Dependencies): SystemHost & { close(): void } {
  const choosers = new Choosers(pages)
  const clipboard = new Clipboard(pages)
  const notifications = new Notifications(pages)
  const wakeWatch = new WakeWatch(pages)
  const secrets = new KeyringSecrets(join(userFolder, 'new-keyring-keys'))
  const isLinux = process.platform === 'linux'
  goThroughProxy(process.env)

  return {
    // Neither registers nor shows anything.
    shortcut: () => false,
    tray: () => false,
    notify: (options) => notifications.notify(options),

    chooseFiles: (options) => choosers.chooseFiles(options),
    chooseFolder: (options) => choosers.chooseFolder(options),
    chooseSavePath: (options) => choosers.chooseSavePath(options),

    readClipboard: () => clipboard.read(),
    writeClipboard: (text) => clipboard.write(text),

    secrets,
    fetch,

    // Off Linux this answers false, and the setter below does nothing.
    openAtLogin: () => isLinux && opensAtLogin(),
    setOpenAtLogin(on) {
      if (isLinux) openAtLogin(on ? startCommand() : null)
    },

    async openAddress(url) {
      // `new URL` throws on a text such as 'notes.txt', so the call rejects before a program is
      // started. The opener answers its failures as text, which becomes an error here.
      const error = await openWithSystem(new URL(url).href)
      if (error) throw new Error(error)
    },
    // `openWithSystem` needs a whole path. A relative name such as '-R' would also look like an
    // option to the opener.
    openFile: (path) => openWithSystem(resolve(path)),
    // Resolves even when the folder could not be shown; the warning is the only sign of it.
    async showInFolder(path) {
      const error = await showWithSystem(resolve(path))
      if (error) console.warn(`[desktop] a folder was not shown: ${error}`)
    },

    onWake: (run) => wakeWatch.onWake(run),
    updater: null,

    hideDock() {},
    accessibilityTrusted: () => null,
    screenCaptureAccess: () => null,
    countCapturableScreens: async () => 0,

    close() {
      wakeWatch.close()
      secrets.close()
    },
  }
}
