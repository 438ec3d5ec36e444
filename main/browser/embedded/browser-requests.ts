/** What the pages ask of the agents' browsers: to show them, to work in them, and to allow what an agent wants to do there. */
import type { AppWindow } from '../../../desktop/desktop-shell.ts'
import type { AnswerRequest, AnswerWindowRequest } from '../../app/page-calls.ts'
import type { EmbeddedBrowserManager } from './embedded-browser-manager.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'

const THUMBNAIL = { width: 600, quality: 75 }
const FRAME_QUALITY = 80

type Pages = { answer: AnswerRequest; answerWindow: AnswerWindowRequest }

/**
 * Ties each channel to the browsers' manager. Requests that change a browser go through change
 * below; the others are handed on directly.
 */
export function answerBrowserRequests({ answer, answerWindow }: Pages, browsers: EmbeddedBrowserManager): void {
  // The void drops the session, so the page gets no value back, only word that the browser is
  // there.
  answer('tarvio:eb-create', async (agentId, agentName) => void (await browsers.createBrowser(agentId, agentName)))
  answer('tarvio:eb-destroy', (agentId) => browsers.destroyBrowser(agentId))
  answer('tarvio:eb-show', (agentId) => browsers.showBrowser(agentId))
  answer('tarvio:eb-hide', () => browsers.hideBrowser())
  answer('tarvio:eb-get-state', (agentId) => browsers.getState(agentId))
  answer('tarvio:eb-set-control', (agentId, mode) => browsers.setControlMode(agentId, mode))

  /** null where the agent has no browser. */
  const change = async (agentId: string, work: (session: EmbeddedBrowserSession) => unknown, { saves = true } = {}) => {
    const session = await browsers.getOpenSession(agentId)
    if (!session) return null
    // Awaited before saving and broadcasting, so both see the result of the work. If it throws,
    // neither happens and the error goes to whoever asked.
    await work(session)
    if (saves) browsers.saveTabs(agentId)
    return browsers.broadcastState(agentId)
  }
  // For going back, going forward and reloading: the new state is broadcast, but the tabs aren't
  // saved.
  const onlyShown = { saves: false }
  answer('tarvio:eb-navigate-url', (agentId, url) =>
    change(agentId, (session) => {
      // Must come before the navigation it allows. Only addresses given through these requests are
      // allowed this way; an agent's own open and navigate don't call it.
      session.allowForUser(url)
      return session.navigate(url)
    }),
  )
  answer('tarvio:eb-go-back', (agentId) => change(agentId, (session) => session.goBack(), onlyShown))
  answer('tarvio:eb-go-forward', (agentId) => change(agentId, (session) => session.goForward(), onlyShown))
  answer('tarvio:eb-do-reload', (agentId) => change(agentId, (session) => session.reload(), onlyShown))
  answer('tarvio:eb-new-tab', (agentId, url) =>
    change(agentId, (session) => {
      // A new tab may be asked for without an address; then there is nothing to allow.
      if (url) session.allowForUser(url)
      return session.createTab(url)
    }),
  )
  answer('tarvio:eb-switch-tab', (agentId, tabId) => change(agentId, (session) => session.switchTab(tabId)))
  answer('tarvio:eb-close-tab', (agentId, tabId) => change(agentId, (session) => session.closeTab(tabId)))
  answer('tarvio:eb-reorder-tabs', (agentId, tabIds) => change(agentId, (session) => session.reorderTabs(tabIds)))

  answer('tarvio:eb-thumbnail', (agentId) => browsers.getPicture(agentId, THUMBNAIL.quality, THUMBNAIL.width))
  // A width that is missing, 0 or negative is passed on as undefined.
  answer('tarvio:eb-get-frame', (agentId, width) =>
    browsers.getPicture(agentId, FRAME_QUALITY, width && width > 0 ? width : undefined),
  )
  // Frames are sent to a window and not merely returned, so this needs to know which window asked;
  // the same window has to be named to end it.
  answerWindow('tarvio:eb-subscribe-frames', (from: AppWindow, agentId) => {
    if (agentId) browsers.watch(agentId, from)
    // Without an agent nothing is watched, and the answer says so.
    return { ok: Boolean(agentId) }
  })
  answerWindow('tarvio:eb-unsubscribe-frames', (from: AppWindow, agentId) => {
    browsers.unwatch(agentId, from)
    return { ok: true }
  })
  // The answer is false when the agent has no browser, so the page can tell that the input went
  // nowhere.
  answer('tarvio:eb-send-input', (agentId, event) => ({
    ok: browsers.getSession(agentId)?.sendInputEvent(event) ?? false,
  }))

  const { confirmations, recordings } = browsers
  // The user's yes to a question comes back as a token for the page to use; a no is recorded
  // through the request below.
  answer('browser:issue-confirmation-token', (given) => {
    const token = confirmations.issueConfirmationToken(given)
    return { ok: true as const, token }
  })
  answer('browser:cancel-confirmation', (given) => {
    confirmations.recordConfirmationCancellation(given)
    return { ok: true as const }
  })
  // These three only read what was recorded on disk, so they also answer for agents whose browser
  // is closed.
  answer('tarvio:br-list-runs', (agentId) => recordings.listRuns(agentId))
  answer('tarvio:br-get-run', (agentId, runId) => recordings.getRun(agentId, runId))
  answer('tarvio:br-get-screenshot', (agentId, file) => recordings.getScreenshot(agentId, file))
}
