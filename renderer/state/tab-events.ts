/**
 * Carries what runs report into the session store. A tab's text is handed on once for each frame of the screen, and always
 * before the next thing that happens in the tab.
 */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { SessionStore } from './session-store.ts'

type Frames = { request: (run: () => void) => number; cancel: (frame: number) => void }

const SCREEN_FRAMES: Frames = {
  request: (run) => requestAnimationFrame(run),
  cancel: (frame) => cancelAnimationFrame(frame),
}

/** Returns the function that ends it. */
export function followTabEvents(tarvio: TarvioBridge, store: SessionStore, frames = SCREEN_FRAMES): () => void {
  const { handleNormalizedEvent, handleError, handleStatusChange } = store.getState()
  /** By tab, in the order in which the tabs began to wait. */
  const waitingText = new Map<string, string>()
  let frame: number | undefined

  function handOn(tabId: string) {
    const text = waitingText.get(tabId)
    if (text === undefined) return
    waitingText.delete(tabId)
    handleNormalizedEvent(tabId, { type: 'text_chunk', text })
  }

  function handOnAll() {
    frame = undefined
    for (const tabId of waitingText.keys()) handOn(tabId)
  }

  const subscriptions = [
    tarvio.onEvent((tabId, event) => {
      if (event.type === 'text_chunk') {
        waitingText.set(tabId, (waitingText.get(tabId) ?? '') + event.text)
        frame ??= frames.request(handOnAll)
        return
      }
      handOn(tabId)
      handleNormalizedEvent(tabId, event)
    }),
    tarvio.onError((tabId, error) => {
      handOn(tabId)
      handleError(tabId, error)
    }),
    tarvio.onTabStatusChange((tabId, status) => {
      handOn(tabId)
      handleStatusChange(tabId, status)
    }),
    tarvio.onSkillStatus(({ state, name, error }) => {
      if (state === 'failed') console.warn(`[Tarvio] Skill install failed: ${name} — ${error}`)
    }),
  ]
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
    if (frame !== undefined) frames.cancel(frame)
    waitingText.clear()
  }
}
