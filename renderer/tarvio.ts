import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import type { TarvioDaemonBridge } from '../window-bridge/tarvio-daemon-bridge.ts'

declare global {
  /** The window bridge. It is there before any code of the page runs, in every window of the app and nowhere else. */
  const tarvio: TarvioBridge
  /** The same for the program that keeps the user's Telegram, WhatsApp and Slack connected. */
  const tarvioDaemon: TarvioDaemonBridge
  /** Tells the path of a file that the user dropped on the page or picked in it; empty for one that lies nowhere. */
  const tarvioFiles: { pathOf(file: File): Promise<string> }
}
