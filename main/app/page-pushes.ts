/**
 * Events that the main process sends to the pages. They reach the windows that are open at that moment and are not kept
 * for later ones.
 */
import type { AppWindow, WindowHost } from '../../desktop/desktop-shell.ts'
import type { ChannelName } from '../../window-bridge/ipc.ts'
import type { PushOn, PushToPages } from '../../window-bridge/messages.ts'

/** `mainWindow` answers the overlay, or null while there is none. */
export function createPagePushes(windows: WindowHost, mainWindow: () => AppWindow | null) {
  const broadcastToWindows: PushToPages = (channel, ...args) => {
    for (const window of windows.all()) pushToWindow(window, channel, ...args)
  }
  const sendToMainWindow: PushToPages = (channel, ...args) => {
    const window = mainWindow()
    if (window) pushToWindow(window, channel, ...args)
  }
  return { broadcastToWindows, sendToMainWindow }
}

export function pushToWindow<Channel extends ChannelName>(
  window: AppWindow,
  channel: Channel,
  ...args: PushOn<Channel>
) {
  window.push(channel, ...args)
}
