/*
 * Builds the functions through which a page reaches the browser in which the user works and the
 * embedded browsers of agents. Nearly all come ready from the transport, bound to one channel and,
 * where they send, to a number of forwarded arguments. Frames need more: each viewer gets its own
 * listener, while a count per agent, shared by all viewers on the page, decides when the main
 * process is asked to start or stop sending.
 */
import { type BridgeTransport, withoutWaiting } from './bridge-transport.ts'

export type BrowserBridge = ReturnType<typeof createBrowserBridge>

export function createBrowserBridge({ request, message, subscription }: BridgeTransport) {
  const subscribeFrames = request('tarvio:eb-subscribe-frames', 1)
  const unsubscribeFrames = request('tarvio:eb-unsubscribe-frames', 1)
  const onFrame = subscription('tarvio:eb-frame-update')
  /** By agent: the main process counts a page once, however many of its parts look on. */
  const viewers = new Map<string, number>()
  // Returns the new count, by which the caller knows the first viewer and the last. Two viewers of
  // one agent give 1 and 2 as they come, then 1 and 0 as they go. The entry stays in the map at 0,
  // which counts the same as a missing one.
  const countViewers = (agentId: string, change: 1 | -1) => {
    const count = (viewers.get(agentId) ?? 0) + change
    viewers.set(agentId, count)
    return count
  }

  return {
    getChromeExtensionStatus: request('dori:chrome-extension-status', 0),
    listChromeTabs: request('dori:chrome-list-tabs', 0),
    readTab: request('dori:chrome-read-tab', 1),
    screenshotTab: request('dori:chrome-screenshot-tab', 1),
    reconnectChromeBridge: request('dori:chrome-reconnect', 0),

    embeddedBrowserCreate: request('tarvio:eb-create', 2),
    embeddedBrowserDestroy: request('tarvio:eb-destroy', 1),
    embeddedBrowserShow: request('tarvio:eb-show', 1),
    embeddedBrowserHide: request('tarvio:eb-hide', 0),
    embeddedBrowserGetState: request('tarvio:eb-get-state', 1),
    embeddedBrowserThumbnail: request('tarvio:eb-thumbnail', 1),
    embeddedBrowserGetFrame: request('tarvio:eb-get-frame', 2),
    embeddedBrowserSendInput: request('tarvio:eb-send-input', 2),
    embeddedBrowserSetControl: request('tarvio:eb-set-control', 2),
    embeddedBrowserSetBounds: message('tarvio:eb-set-bounds', 1),
    embeddedBrowserNavigateUrl: request('tarvio:eb-navigate-url', 2),
    embeddedBrowserGoBack: request('tarvio:eb-go-back', 1),
    embeddedBrowserGoForward: request('tarvio:eb-go-forward', 1),
    embeddedBrowserDoReload: request('tarvio:eb-do-reload', 1),
    embeddedBrowserNewTab: request('tarvio:eb-new-tab', 2),
    embeddedBrowserSwitchTab: request('tarvio:eb-switch-tab', 2),
    embeddedBrowserCloseTab: request('tarvio:eb-close-tab', 2),
    embeddedBrowserReorderTabs: request('tarvio:eb-reorder-tabs', 2),
    browserRecordingListRuns: request('tarvio:br-list-runs', 1),
    browserRecordingGetRun: request('tarvio:br-get-run', 2),
    browserRecordingGetScreenshot: request('tarvio:br-get-screenshot', 2),
    issueBrowserConfirmationToken: request('browser:issue-confirmation-token', 1),
    cancelBrowserConfirmation: request('browser:cancel-confirmation', 1),

    onBrowserActivityUpdate: subscription('tarvio:browser-activity-update'),
    onBrowserConfirmationRequired: subscription('browser:confirmation-required'),
    onEmbeddedBrowserStateChanged: subscription('tarvio:eb-state-changed'),
    onOpenBrowserPanel: subscription('tarvio:open-browser-panel'),
    onChromeBridgeStatus: subscription('dori:chrome-bridge-status-changed'),
    /** The pictures of one agent's browser, as data addresses; the main process sends them only while somebody listens. */
    onEmbeddedBrowserFrame(agentId: string, callback: (dataUrl: string) => void): () => void {
      // Listening starts before frames are asked for, so an early one is not missed. The channel
      // is not bound to an agent, so frames of others are dropped here, as are those without a
      // picture.
      const stopListening = onFrame((frame) => {
        if (frame.agentId === agentId && frame.dataUrl) callback(frame.dataUrl)
      })
      if (countViewers(agentId, 1) === 1) withoutWaiting(subscribeFrames(agentId))
      let isListening = true
      return () => {
        // A second call must change nothing. Counted twice, it would take away the place of
        // another viewer and stop the frames while that one still looks on.
        if (!isListening) return
        isListening = false
        stopListening()
        if (countViewers(agentId, -1) === 0) withoutWaiting(unsubscribeFrames(agentId))
      }
    },
  }
}
