/**
 * Carries what runs report into the session store. A tab's text is handed on once for each frame of the screen, and always
 * before the next thing that happens in the tab.
 */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { SessionStore } from './session-store.ts'

/** A hidden window draws no frames, and what is said meanwhile has to be stored all the same. */
const MAX_FRAME_MS = 250
const MAX_DRAWING_MS = 1_000

/**
 * Waits for the next frame, and until the text before is drawn: on a slow computer, one that came in the middle of a drawing
 * would make it begin anew each time, and a long answer would stand still.
 */
function createScreen() {
  let drawn: Promise<unknown> = Promise.resolve()
  return async (run: () => void) => {
    const frame = new Promise((resolve) => {
      requestAnimationFrame(resolve)
      setTimeout(resolve, MAX_FRAME_MS)
    })
    await Promise.all([frame, drawn])
    run()
    drawn = new Promise((resolve) => requestIdleCallback(resolve, { timeout: MAX_DRAWING_MS }))
  }
}

/** For as long as the page lives. Returns the function that hands on at once what waits for the next frame. */
export function followTabEvents(
  tarvio: TarvioBridge,
  store: SessionStore,
  waitForFrame: (run: () => void) => void = createScreen(),
): () => void {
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
  tarvio.onTabStatusChange((tabId, status, note) => {
    handOn(tabId)
    handleStatusChange(tabId, status, note)
  })
  tarvio.onSkillStatus(({ state, name, error }) => {
    if (state === 'failed') console.warn(`[Tarvio] Skill install failed: ${name} — ${error}`)
  })
  return handOnAll
}
