import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'

declare global {
  /** The window bridge. It is there before any code of the page runs, in every window of the app and nowhere else. */
  const tarvio: TarvioBridge
}
