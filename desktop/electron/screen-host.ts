/*
 * Answers questions about displays, pointer and dark mode through Electron, with displays passed
 * through `toDisplay` first. Listeners added here stay for good, since neither function returns a
 * way to remove them.
 */
import { app, type Display as ElectronDisplay, nativeTheme, screen } from 'electron'
import type { Display, ScreenHost } from '../desktop-shell.ts'

export const screenHost: ScreenHost = {
  displays: () => screen.getAllDisplays().map(toDisplay),
  pointer: () => screen.getCursorScreenPoint(),
  dark: () => nativeTheme.shouldUseDarkColors,
  onDark(run) {
    nativeTheme.on('updated', () => run(nativeTheme.shouldUseDarkColors))
  },
  async onDisplays(run) {
    await app.whenReady() // the displays cannot be asked for earlier
    screen.on('display-added', (_event, display) => run('added', toDisplay(display)))
    screen.on('display-removed', (_event, display) => run('removed', toDisplay(display)))
    screen.on('display-metrics-changed', (_event, display) => run('changed', toDisplay(display)))
  },
}

function toDisplay({ id, bounds, workArea }: ElectronDisplay): Display {
  // Which display is primary is asked at each call, so a kept answer can go out of date.
  return { id: String(id), primary: id === screen.getPrimaryDisplay().id, bounds, workArea }
}
