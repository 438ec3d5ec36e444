/**
 * Carries what runs report into the session store. A tab's text is handed on once for each frame of the screen, and always
 * before the next thing that happens in the tab.
 */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { SessionStore } from './session-store.ts'

/** A hidden window draws no frames, and what is said meanwhile has to be stored all the same. */
const LONGEST_FRAME_MS = 250

function waitForScreen(run: () => void) {
  const runOnce = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    run()
  }
  const frame = requestAnimationFrame(runOnce)
  const timer = setTimeout(runOnce, LONGEST_FRAME_MS)
}

/** For as long as the page lives. Returns the function that hands on at once what waits for the next frame. */
export function followTabEvents(tarvio: TarvioBridge, store: SessionStore, waitForFrame = waitForScreen): () => void {
  const { handleNormalizedEvent, handleError, handleStatusChange } = store.getState()
  /** By tab, in the order in which the tabs began to wait. */
  const waitingText = new Map<string, string>()
  let isFrameAwaited = false

  function handOn(tabId: string) {
    const text = waitingText.get(tabId)
    if (text === undefined) return
    waitingText.delete(tabId)
    handleNormalizedEvent(tabId, { type: 'text_chunk', text })
  }

  function handOnAll() {
    isFrameAwaited = false
    for (const tabId of waitingText.keys()) handOn(tabId)
  }

  tarvio.onEvent((tabId, event) => {
    if (event.type === 'text_chunk') {
      waitingText.set(tabId, (waitingText.get(tabId) ?? '') + event.text)
      if (!isFrameAwaited) waitForFrame(handOnAll)
      isFrameAwaited = true
      return
    }
    handOn(tabId)
    handleNormalizedEvent(tabId, event)
  })
  tarvio.onError((tabId, error) => {
    handOn(tabId)
    handleError(tabId, error)
  })
  tarvio.onTabStatusChange((tabId, status) => {
    handOn(tabId)
    handleStatusChange(tabId, status)
  })
  tarvio.onSkillStatus(({ state, name, error }) => {
    if (state === 'failed') console.warn(`[Tarvio] Skill install failed: ${name} — ${error}`)
  })
  return handOnAll
}
