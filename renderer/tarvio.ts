import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'

declare global {
  /** The window bridge. It is there before any code of the page runs, in every window of the app and nowhere else. */
  const tarvio: TarvioBridge
  /** Tells the path of a file that the user dropped on the page or picked in it; empty for one that lies nowhere. */
  const tarvioFiles: { pathOf(file: File): Promise<string> }
}
