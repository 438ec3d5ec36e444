import { join } from 'node:path'
import type { DesktopShell } from '../../../desktop/desktop-shell.ts'
import type { OverlayWindow } from './overlay-window.ts'

/** The ways to call the overlay from anywhere on the desktop. */
export function installShortcutsAndTray(
  { app, system }: DesktopShell,
  overlay: Pick<OverlayWindow, 'toggleWindow'>,
  logMain: (message: string) => void,
) {
  if (!system.shortcut('Alt+Space', () => overlay.toggleWindow('shortcut Alt+Space'))) {
    logMain(
      process.platform === 'darwin'
        ? 'Alt+Space shortcut registration failed — macOS input sources may claim it'
        : 'Alt+Space is not available as a shortcut',
    )
  }
  system.shortcut('CommandOrControl+Shift+K', () => overlay.toggleWindow('shortcut Cmd/Ctrl+Shift+K'))
  system.tray({
    icon: join(app.resourcesFolder, 'trayTemplate.png'),
    tooltip: 'Tarvio',
    click: () => overlay.toggleWindow('tray click'),
    menu: [
      { label: 'Show Tarvio', run: () => overlay.toggleWindow('tray menu Show Tarvio') },
      { label: 'Quit', run: () => app.quit() },
    ],
  })
  app.onActivate(() => overlay.toggleWindow('app activate'))
}
