/** What an agent does in a page: click, type, press a key, scroll. Input arrives as if from a user. */
import { cutText } from '../../cut-text.ts'
import {
  type ActionabilityReason,
  actionabilityReasonToFailure,
  type BrowserToolResult,
  type DebugRecord,
  fail,
  type ObservedChange,
  ok,
} from './action-result.ts'
import type { BrowserTab } from './browser-tab.ts'
import { typeDatePart } from './date-parts.ts'
import type { ElementTargets, TargetEntry } from './element-targets.ts'
import { findKey, GO_TO_END, keyRecord, pressKey, SELECT_ALL } from './keys.ts'
import type { PageEpoch } from './page-epoch.ts'
import type { Point } from './page-frames.ts'
import { CHOOSE_OPTION_SCRIPT, type ChosenOption, LIST_OPTIONS_SCRIPT } from './page-scripts/choose-option.ts'
import { DOM_TYPE_FALLBACK_SCRIPT, type DomTypeOutcome, type DomTypePayload } from './page-scripts/dom-typing.ts'
import { SCROLL_PAGE_SCRIPT } from './page-scripts/scroll-page.ts'
import { waitForActionability, waitForDocumentReady, waitForPageSettle } from './page-waits.ts'
import { isSwitchedOn } from './switches.ts'

/** Typing begins with a click, which would press or move them without the user being asked. */
const PRESSED_ROLES = 'button link menuitem menuitemcheckbox menuitemradio checkbox radio switch tab slider'.split(' ')
/** Some editors are built of elements that do not look editable. */
const EDITOR_ROLES = ['textbox', 'searchbox', 'combobox', 'spinbutton']
/**
 * Added as a hint only where the reason is not_editable; for the other reasons a click would be no
 * way out.
 */
const CLICK_INSTEAD = 'Nothing can be typed there. Click it: many such fields open a calendar or a list.'
/**
 * Shortens only the text repeated in the answer. The field gets all of it.
 */
const MAX_SHOWN_TYPED = 50
/**
 * Longer texts are not split into single characters, even where the field is too short for them.
 */
const MAX_CODE_LENGTH = 40
/**
 * Asks the element's own root, because inside a shadow tree the document names only the host as
 * its active element.
 */
const IS_FOCUSED_SCRIPT = 'function () { return this.getRootNode().activeElement === this }'

/** The page that is worked on, and what is remembered of it. */
export type PageWork = {
  tab: BrowserTab
  targets: ElementTargets
  epoch: PageEpoch
  log: (message: string) => void
  /** Throws when the user has taken over meanwhile. */
  expectControl: () => void
}
/** `point` is null where a click would hit something that lies above; the element has the focus then. */
type Found = { ok: true; entry: TargetEntry; point: Point | null } | { ok: false; failure: BrowserToolResult }

/** `judgedIn`: the document in which it was asked whether this may be done. */
export async function click(work: PageWork, id: string, judgedIn?: string): Promise<BrowserToolResult> {
  // Has to come before anything touches the page: the address and epoch noted here are what finish
  // compares with.
  const action = startAction(work)
  const found = await findTarget(work, id, 'click', action, judgedIn)
  if (!found.ok) return found.failure
  const { entry, point } = found
  await action.time('cdp_dispatch_duration_ms', () => clickAt(work.tab, point, entry))
  // Where the field offers options, the agent is told them at once, as type can then choose one by
  // its text.
  const options = await work.tab.callOn(entry.backendNodeId, LIST_OPTIONS_SCRIPT).catch(() => '') // it has gone with the page
  const change = await action.finish({ waitForNavFirst: true })
  return ok({
    data: `Clicked ${id}: ${entry.role} "${entry.name}"${options ? `. To choose, type one of its options: ${options}` : ''}`,
    target_fingerprint: entry.fingerprint,
    ...change,
  })
}

/**
 * Tries three ways in turn: choosing an option, filling one part of a date, and typing as a user
 * would. The first two answer null for an element that is not of their kind, and typing starts
 * only after both have.
 */
export async function type(
  work: PageWork,
  id: string,
  text: string,
  { clear = true, submit = false, judgedIn }: { clear?: boolean; submit?: boolean; judgedIn?: string } = {},
): Promise<BrowserToolResult> {
  const { tab } = work
  const action = startAction(work)
  const found = await findTarget(work, id, 'type', action, judgedIn)
  if (!found.ok) return found.failure
  const { entry } = found
  const refuse = (error: string) =>
    fail('invalid_input', { error, target_fingerprint: entry.fingerprint, debug: action.debug() })
  const chosen =
    ((await tab.callOn(entry.backendNodeId, CHOOSE_OPTION_SCRIPT, text)) as ChosenOption | null) ??
    (await typeDatePart(tab, entry, text))
  // Returns before Enter is pressed, so a form is not sent with a value the field did not take.
  if (chosen?.error) return refuse(chosen.error)
  const fallback = chosen ? null : await typeText(tab, found, { text, clear }, action)
  if (fallback?.reason === 'no_room') return refuse('It takes no more characters: the end of the text is missing.')
  if (fallback?.reason === 'no_number') return refuse('It takes only a number, such as 1000.5, and is empty now.')
  // Only now: a page that sends and empties its field would get the text a second time. Some go on by themselves.
  if (submit && tab.documentId === entry.documentId) await pressKey(tab, keyRecord('Enter'))

  // True only if the choice, the date part or the DOM fallback reports a change. Apart from
  // no_room and no_number, a failed fallback does not fail the action, so this is where the agent
  // can notice it.
  const value_changed = (chosen ?? fallback)?.changed === true
  const change = await action.finish({ waitForNavFirst: submit, value_changed })
  const filled = fallback?.changed ? ` (DOM fallback filled ${fallback.target || 'editable target'})` : ''
  return ok({
    data: `Typed "${cutText(text, MAX_SHOWN_TYPED)}" into ${id}: ${entry.role} "${entry.name}"${filled}`,
    target_fingerprint: entry.fingerprint,
    ...change,
  })
}

/**
 * Focuses and clicks the field, empties it or goes to its end, reads what is left, and then
 * inserts the text. Text that fits is followed by the DOM fallback; text that is too long is
 * judged by whether the focus has moved on.
 */
async function typeText(
  tab: BrowserTab,
  { entry, point }: Extract<Found, { ok: true }>,
  { text, clear }: { text: string; clear: boolean },
  action: ReturnType<typeof startAction>,
): Promise<DomTypeOutcome> {
  const { backendNodeId, documentId } = entry
  // Without a limit maxLength is -1, and elements that lack the property give no positive number
  // either. Only a value above 0 is treated as a limit.
  const room = Number(await tab.callOn(backendNodeId, 'function () { return this.maxLength }'))
  let isTooLong = false
  let before: string | null = null
  await action.time('cdp_dispatch_duration_ms', async () => {
    await tab.callNode('DOM.focus', backendNodeId).catch(() => {}) // the click may do it
    await clickAt(tab, point, entry)
    if (clear) {
      // Emptied with keys, not by setting the value, so that the page sees the same events as from
      // a user.
      await pressKey(tab, SELECT_ALL)
      await pressKey(tab, keyRecord('Backspace'))
    } else {
      await pressKey(tab, GO_TO_END)
    }
    // Read after clearing, so that it holds what the page put back by itself. With room for 10 and
    // 7 characters kept, 4 more are too long, as 11 > 10; with clear only the 4 count.
    before = await readField(tab, backendNodeId)
    // What is still there after clearing is the page's own, such as "__/__", and makes room.
    isTooLong = room > 0 && (clear ? 0 : (before?.length ?? 0)) + text.length > room
    // The click or the keys may have led to another page, and the text is meant only for the
    // document in which the element was found.
    tab.expectDocument(documentId)
    // Where a code has a field for each digit, the page goes on to the next one by itself.
    const parts = isTooLong && text.length <= MAX_CODE_LENGTH ? [...text] : [text]
    // "123456" in a field with room for one makes six inserts of one digit each, and each lands
    // where the focus is by then. Text that fits goes in with a single insert.
    for (const part of parts) {
      if (tab.documentId !== documentId) break // the code is complete, and the page goes on
      // Alone, this line break would send the form, which the user may have to allow.
      await tab.call('Input.insertText', { text: part === '\n' ? '\r\n' : part })
    }
  })
  // The page would get more than a user could type there.
  if (isTooLong) {
    const isFocused = () => tab.callOn(backendNodeId, IS_FOCUSED_SCRIPT).catch(() => false) // gone with a complete code
    // If the field still has the focus after too much text, nothing moved on and the end is
    // missing. If the focus or the page has gone on, the characters went into the next fields, and
    // that counts as done.
    const isStillThere = tab.documentId === documentId && (await isFocused())
    return { ok: !isStillThere, changed: false, reason: isStillThere ? 'no_room' : 'already_satisfied' }
  }
  // Runs after every text that fits, since the insert itself does not tell what the field took.
  // before lets the script compare with what was there.
  const fallback = await action.time('dom_type_fallback_duration_ms', () =>
    runDomTypeFallback(tab, entry, { text, clear, before }),
  )
  action.note({
    dom_type_fallback_changed: fallback.changed,
    dom_type_fallback_reason: fallback.reason,
    dom_type_fallback_target: fallback.target,
  })
  return fallback
}

export async function press(work: PageWork, key: string, judgedIn?: string): Promise<BrowserToolResult> {
  const { tab } = work
  const action = startAction(work)
  if (!isSwitchedOn('TARVIO_DISABLE_ACTIONABILITY')) {
    // A key goes to whatever has the focus, so there is no element to wait for, only the document.
    const { ok: isReady, duration_ms } = await waitForDocumentReady(tab)
    action.note({ actionability_duration_ms: duration_ms })
    if (!isReady) return fail('page_loading', { error: 'actionability_failed: timeout', debug: action.debug() })
  }
  const record = await findKey(tab, key)
  // Decided before anything is sent, so an unknown key leaves the page untouched.
  if (!record) {
    return fail('invalid_input', {
      error: `"${key}" is no single key, such as "Enter" or "Tab".`,
      debug: action.debug(),
    })
  }
  // Both checks come after the waiting, during which the page may have changed or the user may
  // have taken over, and directly before the key.
  if (judgedIn !== undefined) tab.expectDocument(judgedIn)
  work.expectControl()
  await action.time('cdp_dispatch_duration_ms', () => pressKey(tab, record))
  return ok({ data: `Pressed key: ${key}`, ...(await action.finish({ waitForNavFirst: true })) })
}

export async function scroll(
  { tab, targets, epoch }: PageWork,
  direction: string,
  amount = 500,
): Promise<BrowserToolResult> {
  // Scrolling moves the elements, so places remembered from before would make later clicks miss.
  targets.forgetPlaces()
  // Any direction other than "down" scrolls up: "up" with 500 gives -500.
  const distance = direction === 'down' ? amount : -amount
  const offset = (await scrollWithin(tab, await tab.pageFrames.findPageDocument(), distance)) ?? 0
  return ok({
    data: `Scrolled ${direction} ${amount}px (scrollY: ${offset})`,
    pageTitle: tab.title,
    pageUrl: tab.url,
    dom_epoch: epoch.value,
  })
}

/**
 * Where the document's script answers null, the search goes on in the frame at the middle of the
 * view, and from there further inwards. Only if that yields nothing is the same document tried
 * again with the last argument set, so the innermost one gets its second try first.
 */
async function scrollWithin(tab: BrowserTab, document: number, distance: number): Promise<unknown> {
  const offset = await tab.callOn(document, SCROLL_PAGE_SCRIPT, distance)
  if (offset !== null) return offset
  const script = 'function () { return [this.elementFromPoint(innerWidth / 2, innerHeight / 2)] }'
  const [middle] = await tab.findNodes(document, script)
  const inner = middle && (await tab.pageFrames.findDocumentIn(middle))
  return (
    (inner && (await scrollWithin(tab, inner, distance))) ?? tab.callOn(document, SCROLL_PAGE_SCRIPT, distance, true)
  )
}

// ---- shared by them

/** Measures an action and what it does to the page. */
function startAction({ tab, targets, epoch }: PageWork) {
  // The returned functions share one debug record, which grows during the action. It goes along
  // with failures too, so they show how far the action came.
  const start = performance.now()
  const [url, domEpoch] = [tab.url, epoch.value]
  const debug: DebugRecord = {}
  const isTimed = !isSwitchedOn('TARVIO_DISABLE_TIMING')
  const note = (entries: DebugRecord) => void Object.assign(debug, entries)
  const measure = (name: string, since: number) => {
    // Switching timing off silences only what is measured here. Durations passed to note directly,
    // such as settle_duration_ms, are still recorded.
    if (isTimed) note({ [name]: Math.round(performance.now() - since) })
  }
  const total = () => {
    measure('total_duration_ms', start)
    return debug
  }
  return {
    note,
    debug: total,
    async time<Value>(name: string, step: () => Promise<Value>): Promise<Value> {
      const since = performance.now()
      try {
        return await step()
      } finally {
        // In finally, so that a step that throws leaves its duration as well; the error itself
        // goes on to the caller.
        measure(name, since)
      }
    },
    // The order matters: the page has to settle before the epoch is sampled and the title and
    // address are refreshed. Compared earlier, they would describe a page that is still changing.
    async finish({ waitForNavFirst = false, ...change }: { waitForNavFirst?: boolean } & Partial<ObservedChange>) {
      targets.forgetPlaces()
      const { duration_ms } = await waitForPageSettle(tab, { waitForNavFirst })
      note({ settle_duration_ms: duration_ms })
      await epoch.sample(tab)
      await tab.refresh()
      return {
        pageTitle: tab.title,
        pageUrl: tab.url,
        dom_epoch: epoch.value,
        observed_change: {
          ...change,
          url_changed: tab.url !== url,
          dom_epoch_changed: epoch.value !== domEpoch,
          new_url: tab.url,
        },
        debug: total(),
      }
    },
  }
}

/**
 * Turns an id into an element and the point to click, or into a failure ready to be returned.
 * Nothing is clicked or typed here; at most a covered element gets the focus.
 */
async function findTarget(
  { tab, targets, log, expectControl }: PageWork,
  id: string,
  intent: 'click' | 'type',
  action: ReturnType<typeof startAction>,
  judgedIn: string | undefined,
): Promise<Found> {
  const target = await targets.resolve(tab, id)
  if (target.kind === 'fingerprint_unresolvable') {
    const { role, accessibleName } = target.fingerprint
    const failure = fail('fingerprint_unresolvable', {
      error: `Fingerprint resolution failed after all 5 strategies. The element you referenced (${id}, role=${role}, name='${accessibleName}') is not present on the current page (${tab.url}). Call eb_get_state to refresh, then retarget by interactive_index.`,
      target_fingerprint: target.fingerprint,
      debug: action.debug(),
    })
    return { ok: false, failure: { ...failure, escalation_hint: 'fingerprint_unresolvable' } }
  }
  if (target.kind === 'not_found') {
    return {
      ok: false,
      failure: fail('stale_target', { error: `Element ${id} not found. Call eb_get_state to refresh.` }),
    }
  }
  const { entry } = target
  // An element can be found again by its fingerprint, so finding it does not prove that the page
  // is still the one for which the action was judged.
  if (judgedIn !== undefined) tab.expectDocument(judgedIn)
  const refuse = (reason: ActionabilityReason): Found => ({
    ok: false,
    failure: fail(actionabilityReasonToFailure(reason), {
      error: `actionability_failed: ${reason}`,
      ...(reason === 'not_editable' && { recovery_hint: CLICK_INSTEAD }),
      target_fingerprint: entry.fingerprint,
      debug: action.debug(),
    }),
  })
  // Refused before any waiting, and also when the actionability checks are switched off.
  if (intent === 'type' && PRESSED_ROLES.includes(entry.role)) return refuse('not_editable')
  const { x, y, w, h } = entry.bbox
  // A box at 100, 40 that is 80 wide and 20 high gives the point 140, 50. It is used only without
  // the checks; otherwise the verdict brings a fresher centre.
  const boxCenter = { x: x + w / 2, y: y + h / 2 }
  if (isSwitchedOn('TARVIO_DISABLE_ACTIONABILITY')) return { ok: true, entry, point: boxCenter }

  const verdict = await waitForActionability(tab, entry, intent)
  // The waiting can take a while, so control is checked after it and before the element is focused
  // or clicked.
  expectControl()
  action.note({ actionability_duration_ms: verdict.duration_ms })
  if (!verdict.ok) {
    const isField = verdict.reason !== 'not_editable' || verdict.isField
    // Lets through just one failed verdict: not editable, not a field, but with the role of an
    // editor. Such an element is then handled like one that passed.
    if (isField || !EDITOR_ROLES.includes(entry.role.toLowerCase())) return refuse(verdict.reason)
    log(`type actionability continuing for custom editor role=${entry.role} axId=${id}`)
  }
  const { center, isCovered } = verdict
  if (!isCovered) return { ok: true, entry, point: center }
  const { backendNodeId } = entry
  // A refused focus becomes false instead of an error, so the agent gets not_receiving_pointer as
  // the reason.
  const isFocused = await tab.callNode('DOM.focus', backendNodeId).then(
    () => true,
    () => false,
  )
  return isFocused ? { ok: true, entry, point: null } : refuse('not_receiving_pointer')
}

async function clickAt(tab: BrowserTab, point: Point | null, { documentId }: TargetEntry) {
  if (!point) return
  const press = { ...point, button: 'left', clickCount: 1 }
  await tab.call('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point, button: 'none' })
  // Moving the pointer can already set off scripts of the page, so the document is checked once
  // more before the press. No check stands between press and release, as stopping there would
  // leave the button held down.
  tab.expectDocument(documentId)
  await tab.call('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
  await tab.call('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }).catch((error) => {
    if (!tab.isGone) throw error // else the click has closed the page, as at the end of a sign-in
  })
}

async function runDomTypeFallback(
  tab: BrowserTab,
  { backendNodeId, documentId }: TargetEntry,
  payload: DomTypePayload,
): Promise<DomTypeOutcome> {
  const script = `function (payload) { return (${DOM_TYPE_FALLBACK_SCRIPT})(this, payload) }`
  const missing: DomTypeOutcome = { ok: false, changed: false, reason: 'resolve_failed' }
  // A changed page or a failed call ends as resolve_failed instead of an error. The text may have
  // been taken and the page gone on, so type still finishes and reports what it sees.
  if (tab.documentId !== documentId) return missing
  return ((await tab.callOn(backendNodeId, script, payload).catch(() => null)) as DomTypeOutcome | null) ?? missing
}

/**
 * Uses the script of the fallback with probe set, so that both have the same idea of what the
 * field holds. null means that it could not be read, which differs from an empty field.
 */
async function readField(tab: BrowserTab, backendNodeId: number): Promise<string | null> {
  const script = `function (payload) { return (${DOM_TYPE_FALLBACK_SCRIPT})(this, payload) }`
  const field = await tab.callOn(backendNodeId, script, { probe: true }).catch(() => null)
  return (field as { text: string } | null)?.text ?? null
}
