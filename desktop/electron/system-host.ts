/*
 * Builds the object through which the shell reaches system services, most of it thin calls into
 * Electron. Creating it already has effects: it hands the environment to `goThroughProxy` and
 * registers a handler for quitting. The object's functions share two pieces of state, the set that
 * keeps icons and notifications alive and the updater, which is made on first use. The open and
 * save dialogs go through `parentFor`, which settles by platform whether they belong to a window.
 * Several calls answer with false, null or 0 where the platform has nothing to offer.
 */
import { join } from 'node:path'
import {
  app,
  BrowserWindow,
  clipboard,
  desktopCapturer,
  dialog,
  globalShortcut,
  Menu,
  Notification,
  nativeImage,
  type OpenDialogOptions,
  powerMonitor,
  type SaveDialogOptions,
  safeStorage,
  shell,
  systemPreferences,
  Tray,
} from 'electron'
import type { AppHost, AppWindow, SystemHost, Updater } from '../desktop-shell.ts'
import { KeyringSecrets } from '../linux/keyring-secrets.ts'
import { openAtLogin, opensAtLogin } from '../linux/open-at-login.ts'
import { goThroughProxy } from '../user-proxy.ts'
import { fetchFromWeb } from './fetch-from-web.ts'
import { loadUpdater } from './updater.ts'

const IS_MAC = process.platform === 'darwin'
const IS_LINUX = process.platform === 'linux'

export function createSystemHost(host: AppHost): SystemHost {
  /** Without a reference of ours the icon and the clicks on a notification would soon be gone. */
  const inUse = new Set<Tray | Notification>()
  let updater: Updater | null = null
  goThroughProxy(process.env) // what is not sent with `fetch` below knows nothing of the system's
  app.on('will-quit', () => {
    // Shortcuts cannot be touched before the app is ready, and it may quit earlier than that.
    if (app.isReady()) globalShortcut.unregisterAll()
  })

  return {
    // False when the shortcut was not registered, for example because another program holds it.
    shortcut: (accelerator, run) => globalShortcut.register(accelerator, run),

    tray({ icon, tooltip, click, menu }) {
      const image = nativeImage.createFromPath(icon)
      // A missing or unreadable file gives an empty image instead of an error, and the icon would
      // be invisible.
      if (image.isEmpty()) return false
      // macOS then colours the icon to suit its menu bar, using only the transparency of the
      // picture.
      image.setTemplateImage(true)
      const tray = new Tray(image)
      // Nothing takes an icon out again, so it stays until the app ends.
      inUse.add(tray)
      tray.setToolTip(tooltip)
      tray.on('click', () => click())
      const items = Menu.buildFromTemplate(menu.map(({ label, run }) => ({ label, click: () => run() })))
      // On macOS a menu of the icon's own would open with every click.
      if (IS_MAC) tray.on('right-click', () => tray.popUpContextMenu(items))
      else tray.setContextMenu(items)
      return true
    },

    notify({ click, ...options }) {
      // True below means only that showing was attempted; a failure arrives later as 'failed'.
      if (!Notification.isSupported()) return false
      const notification = new Notification(options)
      inUse.add(notification)
      const forget = () => inUse.delete(notification)
      notification.on('click', () => {
        // Let go first, so that an error in `click` cannot keep the notification in the set. A
        // later 'close' finds nothing to delete, which does no harm.
        forget()
        click?.()
      })
      notification.on('close', forget)
      notification.on('failed', forget)
      notification.show()
      return true
    },

    async chooseFiles({ title, many, filters, over }) {
      const properties: OpenDialogOptions['properties'] = many ? ['openFile', 'multiSelections'] : ['openFile']
      return openDialog({ title, filters, properties }, over)
    },
    async chooseFolder({ over }) {
      const paths = await openDialog({ properties: ['openDirectory', 'createDirectory'] }, over)
      // A cancelled dialog gives null for the list, and this passes it on as null.
      return paths?.[0] ?? null
    },
    async chooseSavePath({ suggestedName, over }) {
      const options: SaveDialogOptions = {
        defaultPath: suggestedName,
        properties: ['createDirectory', 'showOverwriteConfirmation'],
      }
      const asking = parentFor(over)
      const answer = await (asking ? dialog.showSaveDialog(asking, options) : dialog.showSaveDialog(options))
      return answer.canceled ? null : answer.filePath
    },

    readClipboard: async () => clipboard.readText(),
    writeClipboard: async (text) => clipboard.writeText(text),

    secrets: host.packaged ? electronSecrets : shareSecrets(host.userDataFolder),

    // Windows finds the entry by path and arguments, so reading must name the same ones as
    // writing, hence the shared `loginItem`.
    openAtLogin: () => (IS_LINUX ? opensAtLogin() : app.getLoginItemSettings(loginItem()).openAtLogin),
    setOpenAtLogin(on) {
      if (IS_LINUX) openAtLogin(on ? host.startCommand() : null)
      else app.setLoginItemSettings({ openAtLogin: on, ...loginItem() })
    },

    openAddress: (url) => shell.openExternal(url),
    openFile: (path) => shell.openPath(path),
    showInFolder: (path) => shell.showItemInFolder(path),

    onWake(run) {
      let asleepSince = Date.now()
      powerMonitor.on('suspend', () => {
        asleepSince = Date.now()
      })
      // Suspended at 1,000 ms and resumed at 61,000 ms gives 60,000. Without a suspend before it,
      // the time counts from the last one, or from this registration.
      powerMonitor.on('resume', () => run('resume', Date.now() - asleepSince))
      powerMonitor.on('unlock-screen', () => run('unlock-screen', 0))
    },

    fetch: fetchFromWeb,
    get updater() {
      // Stays null in an app that is not packaged; otherwise the first read loads it and later
      // reads get the same one.
      if (app.isPackaged) updater ??= loadUpdater()
      return updater
    },

    hideDock: () => app.dock?.hide(),
    accessibilityTrusted: (ask) => (IS_MAC ? systemPreferences.isTrustedAccessibilityClient(ask) : null),
    screenCaptureAccess: () => (IS_MAC ? systemPreferences.getMediaAccessStatus('screen') : null),
    async countCapturableScreens() {
      // Here 0 means that nothing was asked, not that there is no screen.
      if (!IS_MAC) return 0
      // Only the number of sources counts, so the pictures are kept as small as possible.
      const thumbnailSize = { width: 1, height: 1 }
      return (await desktopCapturer.getSources({ types: ['screen'], thumbnailSize })).length
    },
  }

  function loginItem() {
    const { command, args } = host.startCommand()
    return { path: command, args }
  }
}

const electronSecrets: SystemHost['secrets'] = {
  available: () => safeStorage.isEncryptionAvailable(),
  encrypt: (text) => safeStorage.encryptString(text),
  decrypt: (bytes) => safeStorage.decryptString(bytes),
  unlock: async () => false, // the system asks before the app is ready
}

/** An app that is not packaged also runs in a plain browser, on the same data, and must then find its keys. */
function shareSecrets(userFolder: string): SystemHost['secrets'] {
  const secrets = new KeyringSecrets(join(userFolder, 'new-keyring-keys'))
  app.on('will-quit', () => secrets.close())
  return secrets
}

async function openDialog(options: OpenDialogOptions, over: AppWindow | undefined) {
  const asking = parentFor(over)
  const answer = await (asking ? dialog.showOpenDialog(asking, options) : dialog.showOpenDialog(options))
  return answer.canceled ? null : answer.filePaths
}

/** On macOS a dialog stands for itself: the overlay would cover one that belongs to it. */
function parentFor(window: AppWindow | undefined): BrowserWindow | null {
  if (IS_MAC) {
    // Brings the app to the front even while another is active, since no parent window does so for
    // the dialog.
    app.focus({ steal: true })
    return null
  }
  // Also null when the window is already destroyed; the dialog then opens without a parent.
  return window ? BrowserWindow.fromId(window.id) : null
}
