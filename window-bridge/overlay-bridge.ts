/*
 * Binds the overlay's channels to functions that a page can call: requests bring an answer,
 * messages go one way, and subscriptions take what the main process pushes. The number beside a
 * channel is its count of arguments.
 */
import type { BridgeTransport } from './bridge-transport.ts'

export type OverlayBridge = ReturnType<typeof createOverlayBridge>

export function createOverlayBridge({ request, packingRequest, message, subscription }: BridgeTransport) {
  const ignoreMouseEvents = message('tarvio:set-ignore-mouse-events', 2)

  return {
    getTheme: request('tarvio:get-theme', 0),
    setGhostMode: request('tarvio:set-ghost-mode', 1),
    resizeHeight: message('tarvio:resize-height', 1),
    setWindowWidth: message('tarvio:set-window-width', 1),
    animateHeight: packingRequest('tarvio:animate-height', (from: number, to: number, durationMs: number) => ({
      from,
      to,
      durationMs,
    })),
    hideWindow: message('tarvio:hide-window', 0),
    isVisible: request('tarvio:is-visible', 0),
    // The channel's type requires `options`, so the default fills it in:
    // `setIgnoreMouseEvents(true)` sends `true, {}`.
    setIgnoreMouseEvents(ignore: boolean, options: { forward?: boolean } = {}): void {
      ignoreMouseEvents(ignore, options)
    },
    startDrag: message('tarvio:start-drag', 0),
    stopDrag: message('tarvio:stop-drag', 0),
    reportContentBounds: message('tarvio:report-content-bounds', 1),

    onWindowShown: subscription('tarvio:window-shown'),
    onThemeChange: subscription('tarvio:theme-changed'),
  }
}
