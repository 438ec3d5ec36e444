/** Waits until an element can be used, and until a page has reacted to what was done. */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { ActionabilityReason } from './action-result.ts'
import type { BrowserTab } from './browser-tab.ts'
import type { TargetEntry } from './element-targets.ts'
import type { Box, Point } from './page-frames.ts'
import { ACTIONABILITY_CHECK_SCRIPT, HAS_POINTER_SCRIPT, WATCH_POINTER_SCRIPT } from './page-scripts/actionability.ts'
import { PAGE_SETTLE_SCRIPT } from './page-scripts/settle.ts'
import { isSwitchedOn } from './switches.ts'

const ACTIONABILITY_BUDGET_MS = 2_500
const BACKOFF_MS = [0, 20, 100, 100, 500]
const SCROLL_ALIGNMENTS = ['center', 'start', 'end']
const ATTEMPTS_FOR_REST = 3
const POINTER_TRIES = 5
const PAINTED_SCRIPT = `new Promise((painted) => {
  requestAnimationFrame(() => requestAnimationFrame(painted))
  setTimeout(painted, 1000)
})`
const SETTLE = { budgetMs: 2_000, quietMs: 250, ariaBusyCapMs: 1_000 }
const SETTLE_GRACE_MS = 500
const NAVIGATION_WAIT_MS = 1_000
const READY_TIMEOUT_MS = 500
const READY_POLL_MS = 50

/** `isCovered`: a click there would hit something else. */
type Place = { center: Point; isCovered: boolean }
/** `isField`: what can't be typed into is a field of the browser's, not an editor that the page has built. */
type Verdict =
  | ({ ok: true } & Place)
  | ({ ok: false; reason: 'not_editable'; isField: boolean } & Place)
  | { ok: false; reason: Exclude<ActionabilityReason, 'not_editable'> }
/** Where the element is, as its frame sees it. */
type InFrame = { boxInFrame: Box }
export type Actionability = { duration_ms: number } & Verdict

/** Tries again until the element can be clicked or typed into, each time scrolled to another place. */
export async function waitForActionability(
  tab: BrowserTab,
  { backendNodeId, documentId }: Pick<TargetEntry, 'backendNodeId' | 'documentId'>,
  intent: 'click' | 'type',
): Promise<Actionability> {
  const start = performance.now()
  const elapsed = () => Math.round(performance.now() - start)
  let failure: Extract<Verdict, { ok: false }> = { ok: false, reason: 'timeout' }
  for (let attempt = 0; elapsed() < ACTIONABILITY_BUDGET_MS; attempt++) {
    await wait(BACKOFF_MS[attempt] ?? BACKOFF_MS.at(-1))
    if (elapsed() >= ACTIONABILITY_BUDGET_MS) break
    const mayPulse = attempt >= ATTEMPTS_FOR_REST
    const verdict = await check(tab, backendNodeId, intent, SCROLL_ALIGNMENTS[attempt % 3]!, mayPulse)
    tab.expectDocument(documentId)
    if (verdict?.ok) return { ...verdict, duration_ms: elapsed() }
    if (verdict) failure = verdict
  }
  return { ...failure, duration_ms: elapsed() }
}

/** null when the page gave no usable answer. */
async function check(tab: BrowserTab, backendNodeId: number, ...args: unknown[]): Promise<Verdict | null> {
  try {
    const verdict = (await tab.callOn(backendNodeId, ACTIONABILITY_CHECK_SCRIPT, ...args)) as Verdict & Partial<InFrame>
    const { boxInFrame } = verdict
    return 'center' in verdict && boxInFrame
      ? await placeInView(tab, backendNodeId, { ...verdict, boxInFrame }, args[0])
      : verdict
  } catch (error) {
    return /\bnode\b.* (?:id|found|belong)/i.test(errorMessage(error)) ? { ok: false, reason: 'resolve_failed' } : null
  }
}

/**
 * A frame counts from its own corner, and does not know what lies above it: the pointer tells. What stands around a frame may still
 * be on its way to where the frame has scrolled it, and a click there would hit a stranger.
 */
async function placeInView(
  tab: BrowserTab,
  backendNodeId: number,
  { boxInFrame, ...found }: Extract<Verdict, Place> & InFrame,
  intent: unknown,
): Promise<Verdict> {
  for (let tries = 0; tries < POINTER_TRIES && !found.isCovered; tries++) {
    await Promise.all([tab.evaluate(PAINTED_SCRIPT), tab.callOn(backendNodeId, WATCH_POINTER_SCRIPT)])
    const center = await tab.pageFrames.findPoint(backendNodeId, found.center, boxInFrame)
    await tab.call('Input.dispatchMouseEvent', { type: 'mouseMoved', ...center, button: 'none' })
    if (await tab.callOn(backendNodeId, HAS_POINTER_SCRIPT)) return { ...found, center }
  }
  return intent === 'click' ? { ok: false, reason: 'not_receiving_pointer' } : { ...found, isCovered: true }
}

export type Settled = { ok: boolean; reason?: string; duration_ms: number }

/** Never fails an action: a page that goes on changing is left to itself. */
export async function waitForPageSettle(tab: BrowserTab, { waitForNavFirst = false } = {}): Promise<Settled> {
  if (isSwitchedOn('TARVIO_DISABLE_SETTLE')) return { ok: true, reason: 'disabled', duration_ms: 0 }
  const start = performance.now()
  const elapsed = () => Math.round(performance.now() - start)
  if (waitForNavFirst) await tab.waitForLoad(NAVIGATION_WAIT_MS)
  try {
    const script = `(${PAGE_SETTLE_SCRIPT})(${JSON.stringify(SETTLE)})`
    const outcome = await tab.evaluate(script, {}, SETTLE.budgetMs + SETTLE_GRACE_MS)
    if (isRecord(outcome)) return { duration_ms: elapsed(), ...outcome } as Settled
  } catch {
    // Another page has come meanwhile; what the agent does next is meant for that one.
    await tab.waitForLoad(NAVIGATION_WAIT_MS)
  }
  return { ok: false, reason: 'settle_error', duration_ms: elapsed() }
}

export async function waitForDocumentReady(tab: BrowserTab): Promise<{ ok: boolean; duration_ms: number }> {
  const start = performance.now()
  while (true) {
    // One that a script has written goes on saying that it loads, unless the script has closed it.
    const isReady = await tab.evaluate('document.readyState').then(
      (state) => state !== 'loading' || !tab.isLoading,
      () => false,
    )
    const duration_ms = Math.round(performance.now() - start)
    if (isReady) return { ok: true, duration_ms }
    if (duration_ms >= READY_TIMEOUT_MS) return { ok: false, duration_ms }
    await wait(READY_POLL_MS)
  }
}
