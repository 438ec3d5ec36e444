import type { ScreenHost } from '../../../desktop/desktop-shell.ts'
import type { AnswerRequest, ListenToPages } from '../page-calls.ts'
import type { OverlayWindow } from './overlay-window.ts'
import type { WindowDrag } from './window-drag.ts'

type PageCalls = { answer: AnswerRequest; listen: ListenToPages }

type Dependencies = { overlay: OverlayWindow; drag: WindowDrag; screen: ScreenHost }

export function answerOverlayRequests({ answer, listen }: PageCalls, { overlay, drag, screen }: Dependencies) {
  answer('tarvio:is-visible', () => overlay.mainWindow?.visible ?? false)
  answer('tarvio:get-theme', () => ({ isDark: screen.dark() }))
  answer('tarvio:set-ghost-mode', (on) => overlay.applyGhostMode(Boolean(on)))
  listen('tarvio:hide-window', () => overlay.hideIfFloating())
  listen('tarvio:report-content-bounds', (_from, bounds) => overlay.clampWindowToWorkArea(bounds))

  listen('tarvio:set-ignore-mouse-events', (from, ignore) => {
    if (!from.gone) from.setClickThrough(ignore)
  })
  listen('tarvio:start-drag', (from) => drag.start(from))
  listen('tarvio:stop-drag', () => drag.stop())

  // Pages still send these, but the window keeps its size.
  answer('tarvio:animate-height', () => {})
  listen('tarvio:resize-height', () => {})
  listen('tarvio:set-window-width', () => {})
}
