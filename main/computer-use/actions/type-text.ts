/** Types into an element of the accessibility tree, or into whatever has the keyboard. */
import { cutText } from '../../cut-text.ts'
import { quoteTyped } from '../traces/automation-texts.ts'
import { type ActionArguments, plainTextOf, TEXT_MISSING } from './action-arguments.ts'
import { type ActionRun, failed, type ReachableElements, succeeded } from './action-run.ts'
import type { CuaActionResult } from './cua-action.ts'
import {
  CONTAINER_ROLES,
  findElementById,
  findOnlyTypeableElement,
  findTypeableElement,
  hasPasswordField,
} from './element-lookup.ts'
import { type ElementTarget, findNumbered, queryOf, reach, seenOf, toTarget } from './element-target.ts'
import { enterTargetApp, enterText, isPasswordFocused, leaveOwnWindow, withoutSecret } from './keyboard.ts'

const FOCUS_DELAY_MS = 100
/**
 * With the pause after each check, a field that keeps denying the focus costs about 300 ms before
 * another way is tried.
 */
const MAX_FOCUS_CHECKS = 3
const MAX_LOGGED_LENGTH = 30

/**
 * Tries the ways from the most precise to the least: a numbered element by its attributes, then a
 * target from the tree by its id, and last a click into its place. Without an element id the text
 * goes to the current focus.
 */
export async function typeText(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  // Only a missing text is refused. An empty string passes, so together with clear_first it can be
  // used to empty a field.
  if (args['text'] == null) return failed(`type_text failed: ${TEXT_MISSING}`, { type: 'type' })
  const text = plainTextOf(args['text'])
  const clear = args['clear_first'] === true
  const elementId = plainTextOf(args['element_id']).trim()
  if (!elementId) return typeIntoFocus(run, text, clear)

  const numbered = findNumbered(run, elementId)
  const { elements } = run
  if (numbered && elements) {
    const { num, role, isSecure } = numbered
    await enterTargetApp(run)
    const focused = await run.ask(elements.bridge.focusByAttributes(queryOf(numbered), elements.appPid))
    // A successful focus request is not enough, since the keys would go elsewhere if the element
    // had not really received the keyboard. If either check fails, the numbered element is tried
    // again below as an ordinary target.
    if (focused.success && (await hasFocus(run, elements, numbered))) {
      await enterText(run, text, clear)
      run.log(`[som] AX focus+type via query → success ${run.took}`)
      const action = { type: 'type', text: withoutSecret(text, isSecure), elementId, clear, tier: 1 } as const
      return succeeded(`Typed into [${num}] ${role} via AX query ${run.took}`, { ...action, tierMs: run.tierMs })
    }
  }
  const target = numbered ?? chooseTarget(run, elementId)
  if (target) return typeIntoTarget(run, target, text, clear)
  // The tree is certain to exist here, because chooseTarget answers null only after it has
  // searched one. No field was found, so the text is masked if the tree has any password field at
  // all.
  const action = { type: 'type', text: withoutSecret(text, hasPasswordField(run.context.tree!)), elementId } as const
  return failed(`Cannot type into ${elementId}: stale: it is not in the tree`, action)
}

async function typeIntoFocus(run: ActionRun, text: string, clear: boolean): Promise<CuaActionResult> {
  await leaveOwnWindow(run)
  // Asked before the keys go out, while the focus is still on the field that will receive them.
  const isSecure = await isPasswordFocused(run)
  await enterText(run, text, clear)
  run.log(`type_text (no element) → keyboard into current focus ${run.took}`)
  const shown = withoutSecret(text, isSecure)
  const message = `Typed ${quoteTyped(shown)} into current focus ${run.took}`
  return succeeded(message, { type: 'type', text: shown, clear, tier: 3, tierMs: run.tierMs })
}

/** Models name the window or a group where they mean the field in it. null for what isn't there. */
function chooseTarget(run: ActionRun, elementId: string): ElementTarget | null {
  const { tree } = run.context
  // Without a tree the id can't be checked, so it is passed on as it is and the accessibility
  // service decides whether it exists.
  if (!tree) return { id: elementId, role: '', name: '', bbox: undefined }
  const node = findElementById(tree, elementId)
  if (node && !CONTAINER_ROLES.has(node.role)) return toTarget(node, tree)
  const child = node && findTypeableElement([node])
  // A field inside the named container comes first. Otherwise the only suitable element of the
  // whole tree is taken, so with several candidates and an unknown id nothing is chosen and the
  // call fails as stale.
  const chosen = child ?? findOnlyTypeableElement(tree)
  // A container that leads to no field is still a target itself and may be clicked into; an
  // unknown id is not.
  if (!chosen) return node ? toTarget(node, tree) : null
  const what = `${chosen.role} '${chosen.id}'`
  if (child) run.log(`[tier] type_text: resolved container ${node.role} '${elementId}' → typeable child ${what}`)
  else if (node) {
    run.log(`[tier] type_text: container '${elementId}' has no typeable children → auto-resolved to ${what}`)
  } else run.log(`[tier] type_text: element '${elementId}' not found → auto-resolved to ${what}`)
  return toTarget(chosen, tree)
}

async function typeIntoTarget(
  run: ActionRun,
  target: ElementTarget,
  text: string,
  clear: boolean,
): Promise<CuaActionResult> {
  const { id: elementId, isSecure } = target
  const shown = withoutSecret(text, isSecure)
  const { elements } = run
  if (!elements) {
    // With a tree there is a box to click at even without the service. With neither, nothing can
    // be reached.
    if (run.context.tree) return typeIntoElement(run, target, text, clear)
    return failed(`Cannot type into ${elementId}: element not found`, { type: 'type', text: shown, elementId })
  }
  await enterTargetApp(run)
  const focused = await run.ask(elements.bridge.focus(elementId, elements.appPid, seenOf(target)))
  if (!focused.success || !(await hasFocus(run, elements, target))) {
    // The reason of the refusal goes along because reach takes it into account. It is undefined
    // when the focus request succeeded but the keyboard stayed elsewhere.
    return typeIntoElement(run, target, text, clear, focused.reason)
  }

  // Setting the value replaces all that stands in the field, so it is used only when the old text
  // is to go. Otherwise, or if the value did not take, the keyboard types it.
  if (clear && (await setValue(run, elements, target, text))) {
    const action = { type: 'type', text: shown, elementId, clear, tier: 1, tierMs: run.tierMs } as const
    return succeeded(`Set value of ${elementId} to ${quoteTyped(shown)} via AX ${run.took}`, action)
  }
  await enterText(run, text, clear)
  run.log(`type_text '${elementId}' → Tier 1 AX focus + keyboard ${run.took}`)
  const message = `Focused ${elementId} via AX, typed ${quoteTyped(shown)} via keyboard ${run.took}`
  return succeeded(message, { type: 'type', text: shown, elementId, clear, tier: 1, tierMs: run.tierMs })
}

/** Or a dialog in front of its window keeps the keyboard. What can't be told counts as focused. */
async function hasFocus(run: ActionRun, { bridge, appPid }: ReachableElements, target: ElementTarget) {
  for (let check = 0; check < MAX_FOCUS_CHECKS; check++) {
    const { state } = await run.ask(bridge.getState(target.id, appPid, seenOf(target)))
    // Only a clear false counts against the element. An answer without a state, or without
    // isFocused, is taken as focused.
    if (state?.isFocused !== false) return true
    await run.pause(FOCUS_DELAY_MS)
  }
  return false
}

/** Answers false when the text is still to be typed. */
async function setValue(
  run: ActionRun,
  { bridge, appPid }: ReachableElements,
  target: ElementTarget,
  text: string,
): Promise<boolean> {
  const { id, isSecure } = target
  const set = await run.ask(bridge.setValue(id, text, appPid, seenOf(target)))
  if (!set.success) return false
  // Read back because a program may accept the value and not keep it. If "new" was set and "old"
  // is read, the answer is false, and the caller types over the old text.
  const read = await run.ask(bridge.getState(id, appPid, seenOf(target)))
  const value = read.success ? read.state?.value : undefined
  // A value that can't be read is no proof of failure, so the text is not typed a second time.
  // Numbers are compared as text, so 5 equals "5".
  if (value !== undefined && value !== null && String(value) !== text) {
    // Both sides are masked before they are cut, since the value read back may be a password as
    // well.
    const [found, wanted] = [String(value), text].map((shown) =>
      cutText(withoutSecret(shown, isSecure), MAX_LOGGED_LENGTH),
    )
    const difference = `value is "${found}" not "${wanted}"`
    run.log(`[tier] axSetValue reported success but ${difference} — falling through to keyboard`)
    return false
  }
  run.log(`type_text '${id}' → Tier 1 AX setValue ${read.isUnanswered ? '(unverified)' : 'verified'} ${run.took}`)
  return true
}

/** With a click into it, and keys. `refusal` says why it could not be focused. */
export async function typeIntoElement(
  run: ActionRun,
  target: ElementTarget,
  text: string,
  clear: boolean,
  refusal?: string,
): Promise<CuaActionResult> {
  const { id: elementId, isSecure } = target
  const shown = withoutSecret(text, isSecure)
  // Looks for the element's place before the click; the point, not the id, is what the pointer
  // needs.
  const reached = await reach(run, target, refusal)
  // Two failures meet here: the element may not be clicked, with a reason given, or it may be but
  // has no place to click.
  if (!reached.ok || !reached.point) {
    const reason = reached.ok ? 'no bbox in tree' : reached.reason
    return failed(`Cannot type into ${elementId}: ${reason}`, { type: 'type', text: shown, elementId })
  }
  const { x, y } = reached.point
  await run.input.clickAt(x, y)
  // The program needs a moment to move the keyboard focus after the click, or the first keys could
  // be lost.
  await run.pause(FOCUS_DELAY_MS)
  await enterText(run, text, clear)
  run.log(`type_text '${elementId}' → Tier 3 coordinate (${x},${y}) ${run.took}`)
  const message = `Clicked ${elementId} at (${x},${y}), typed ${quoteTyped(shown)} ${run.took}`
  return succeeded(message, { type: 'type', text: shown, x, y, elementId, clear, tier: 3, tierMs: run.tierMs })
}
