import type { HostDialog } from './app-pages.ts'
import { PageBridge } from './page-bridge.ts'
import { answerPageRequests, PAGE_ORIGIN } from './page-requests.ts'
import type { WindowBrowser } from './window-browser.ts'

/** Answers what the dialog decided on, or null when it was closed without a decision. */
export async function askInDialog(dialog: HostDialog, browser: WindowBrowser, script: string): Promise<unknown> {
  const { title, background, html, width, height, over, answer } = dialog
  const middle = over?.bounds() ?? { x: 0, y: 0, width: 1920, height: 1080 }
  const x = Math.round(middle.x + (middle.width - width) / 2)
  const y = Math.round(middle.y + (middle.height - height) / 2)
  const target = await browser.openWindow({ title, background, place: { x, y, width, height } })
  // A window handed over to the running browser begins with the size of the one before.
  const { windowId } = await target.browser.send('Browser.getWindowForTarget', { targetId: target.id })
  await target.browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } })

  const decision = Promise.withResolvers<unknown>()
  target.on('closed', () => decision.resolve(null))
  /** A click on the window that waits hides the dialog behind it. */
  const raise = () => void target.page.send('Page.bringToFront').catch(() => {}) // it has just been closed
  const detach = [over?.on('closed', () => target.close()), over?.on('focus', raise)]
  const bridge = new PageBridge({
    page: target.page,
    frameId: target.id,
    script,
    origin: PAGE_ORIGIN,
    role: 'dialog',
    calls: {
      request: (_channel, [question]) => answer(question),
      message: (_channel, [decided]) => {
        decision.resolve(decided)
        target.close()
      },
      told: () => {},
    },
  })
  await Promise.all([
    target.page.send('Page.enable'),
    bridge.install(),
    answerPageRequests({
      page: target.page,
      frameId: target.id,
      read: async () => ({ status: 200, type: 'text/html; charset=utf-8', body: Buffer.from(html) }),
      mayNavigate: (url) => url === `${PAGE_ORIGIN}/`,
    }),
  ])
  await target.page.send('Page.navigate', { url: `${PAGE_ORIGIN}/` })
  raise()
  return decision.promise.finally(() => {
    for (const off of detach) off?.()
  })
}
