export type ContentBounds = { x: number; y: number; width: number; height: number }

export type OverlayRequests = {
  'tarvio:animate-height': (change: { from: number; to: number; durationMs: number }) => void
  'tarvio:is-visible': () => boolean
  /** What the operating system prefers. */
  'tarvio:get-theme': () => { isDark: boolean }
  /** Answers whether screen captures leave the overlay out now, which not every system can do. */
  'tarvio:set-ghost-mode': (on: boolean) => boolean
}

export type OverlayMessages = {
  'tarvio:resize-height': [height: number]
  'tarvio:set-window-width': [width: number]
  'tarvio:hide-window': []
  'tarvio:set-ignore-mouse-events': [ignore: boolean, options: { forward?: boolean }]
  'tarvio:start-drag': []
  'tarvio:stop-drag': []
  'tarvio:report-content-bounds': [bounds: ContentBounds]
}

export type OverlayPushes = {
  'tarvio:window-shown': []
  'tarvio:theme-changed': [dark: boolean]
}
