/** Runs before the page in a world of its own, and gives the page its bridge objects. */
import { contextBridge, ipcRenderer, webUtils } from 'electron'
import { forwardScheduledJobs } from '../../window-bridge/orb-frames.ts'
import type { PageLink } from '../../window-bridge/page-link.ts'
import type { Result } from '../../window-bridge/result.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { createTarvioDaemonBridge } from '../../window-bridge/tarvio-daemon-bridge.ts'
import { PushListeners } from '../push-listeners.ts'
import { FILE_CHANNEL, MESSAGE_CHANNEL, PUSH_CHANNEL, REQUEST_CHANNEL } from './page-channels.ts'

declare const document: Parameters<typeof forwardScheduledJobs>[1]

const listeners = new PushListeners()
// All pushes share one Electron channel; the app's own channel name comes as the first argument
// and picks the listeners.
ipcRenderer.on(PUSH_CHANNEL, (_event, channel: string, args: unknown[]) => listeners.deliver(channel, args))

const link: PageLink = {
  platform: process.platform,
  async request(channel, args) {
    // The main process answers with a failure as data, and it becomes an error only here. A
    // rejected `invoke` would reach the page with Electron's own words in front of the message.
    const outcome: Result<{ value: unknown }> = await ipcRenderer.invoke(REQUEST_CHANNEL, channel, args)
    if (!outcome.ok) throw new Error(outcome.error)
    return outcome.value
  },
  message: (channel, args) => ipcRenderer.send(MESSAGE_CHANNEL, channel, args),
  on: listeners.on,
}

forwardScheduledJobs(link, document)
contextBridge.exposeInMainWorld('tarvio', createTarvioBridge(link))
contextBridge.exposeInMainWorld('tarvioDaemon', createTarvioDaemonBridge(link))
contextBridge.exposeInMainWorld('tarvioFiles', {
  async pathOf(file: File) {
    // Empty for a file that a script made and that lies on no disk; then nothing is reported.
    // Otherwise the main process is told before the page gets the path.
    const path = webUtils.getPathForFile(file)
    if (path) ipcRenderer.send(FILE_CHANNEL, path)
    return path
  },
})
