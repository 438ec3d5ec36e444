import type { PopupOptions } from '../desktop-shell.ts'
import type { WindowTarget } from './window-browser.ts'

/** A new window that loads nothing, such as one for a mail address, is closed after this time. */
const FIRST_REQUEST_TIMEOUT_MS = 1_000

type DecidePopup = (url: string) => PopupOptions | null
type PausedRequest = { requestId: string; request: { url: string } }

/** Asks the app about every window that a page opens, and about those that such a window opens in turn. */
export function askAboutPopups(opener: WindowTarget, decide: DecidePopup) {
  const requestedUrls: string[] = []
  const popups = new Set<WindowTarget>()
  opener.page.on('Page.windowOpen', ({ url }) => requestedUrls.push(url))
  opener.on('closed', () => {
    for (const popup of popups) popup.close()
  })
  opener.on('popup', (popup) => {
    popups.add(popup)
    popup.on('closed', () => popups.delete(popup))
    askAboutPopups(popup, decide)
    settlePopup(opener, popup, requestedUrls.shift() ?? '', decide).catch(() => {}) // either has gone meanwhile
  })
}

/** Nothing of a refused popup reaches a server, or a one-time link in it would be spent. */
async function settlePopup(opener: WindowTarget, popup: WindowTarget, requestedUrl: string, decide: DecidePopup) {
  const { page } = popup
  page.send('Page.enable') // or it would not tell of the windows that it opens itself
  // Only a blank popup makes no request of its own; any other is judged by the address it really asks for.
  const request = requestedUrl.startsWith('about:blank') ? null : await resumeUntilFirstRequest(popup)
  const options = decide(request?.request.url ?? requestedUrl)
  // Closed while it still waits, a popup would hang its opener.
  if (!request) await page.send('Runtime.runIfWaitingForDebugger')

  if (!options) {
    if (request) await page.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Aborted' })
    return popup.close()
  }
  await page.send('Fetch.disable') // lets the waiting request go
  await placeOver(opener, popup, options)
}

function resumeUntilFirstRequest({ page }: WindowTarget): Promise<PausedRequest | null> {
  return new Promise((resolve, reject) => {
    page.on('Fetch.requestPaused', resolve)
    setTimeout(resolve, FIRST_REQUEST_TIMEOUT_MS, null).unref()
    const started = [
      page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ]
    Promise.all(started).catch(reject)
  })
}

async function placeOver({ id, browser }: WindowTarget, popup: WindowTarget, { width, height }: PopupOptions) {
  const [over, { windowId }] = await Promise.all(
    [id, popup.id].map((targetId) => browser.send('Browser.getWindowForTarget', { targetId })),
  )
  const left = Math.round(over.bounds.left + (over.bounds.width - width) / 2)
  const top = Math.round(over.bounds.top + (over.bounds.height - height) / 2)
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
}
