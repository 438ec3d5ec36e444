/** Clicks an element of the accessibility tree: over the accessibility service, else with the pointer. */
import type { NumberedElement } from '../desktop/elements.ts'
import { type ActionArguments, plainTextOf } from './action-arguments.ts'
import { type ActionRun, failed, succeeded } from './action-run.ts'
import type { CuaActionResult, CuaActionType } from './cua-action.ts'
import { CONTAINER_ROLES, findElementById } from './element-lookup.ts'
import { type ElementTarget, findNumbered, queryOf, reach, seenOf, toTarget } from './element-target.ts'
import { clickAndCheck, clickWithFallback, type ElementClick } from './pointer.ts'

/**
 * The action type that is recorded for each kind of click. The Record type makes the compiler
 * demand an entry here for a new kind of ElementClick.
 */
export const CLICK_ACTIONS: Record<ElementClick, CuaActionType> = {
  single: 'click',
  double: 'double_click',
  right: 'right_click',
}

/**
 * Whatever is not exactly 'double' or 'right' counts as a single click, also a missing value or
 * 'Double', so a bad click_type never makes a call fail.
 */
export function clickTypeOf(value: unknown): ElementClick {
  return value === 'double' || value === 'right' ? value : 'single'
}

export async function clickElement(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const elementId = plainTextOf(args['element_id']).trim()
  const clickType = clickTypeOf(args['click_type'])
  const type = CLICK_ACTIONS[clickType]
  // Numbers go before ids of the tree: "12" is first looked up among the numbered elements, and
  // only when none has that number is it taken for an id in the tree.
  const numbered = findNumbered(run, elementId)
  if (numbered) return clickNumbered(run, numbered, clickType)

  const { tree } = run.context
  const node = tree && findElementById(tree, elementId)
  // With a tree at hand, an unknown id ends the call before anything is clicked. Without one the
  // id cannot be checked, so it goes on as a bare target.
  if (tree && !node) {
    return failed(`Failed to click element ${elementId}: stale: it is not in the tree`, { type, elementId })
  }
  // The empty role of a bare target is in no set of containers, and seenOf leaves empty fields
  // out, so the bridge gets the id with nothing to compare.
  const target = tree && node ? toTarget(node, tree) : { id: elementId, role: '', name: '', bbox: undefined }
  if (CONTAINER_ROLES.has(target.role)) return clickContainer(run, target, clickType)

  const { elements } = run
  let refusal: string | undefined
  // A press is a single click, whatever was asked for: on "Delete" it does more than a right click.
  if (elements && clickType === 'single') {
    const pressed = await run.press(elements.bridge.click(elementId, elements.appPid, seenOf(target)))
    if (pressed.success) {
      run.log(`click_element '${elementId}' → Tier 1 AX ${run.took}`)
      const action = { type, elementId, tier: 1, tierMs: run.tierMs } as const
      return succeeded(`Clicked element ${elementId} via AX API ${run.took}`, action)
    }
    if (pressed.isUnanswered) run.log(`click_element '${elementId}' AX error: ${pressed.reason}`)
    // Never left empty after a failed press: clickWithPointer tells by it whether a press was
    // tried, and reach gives up when it contains "stale".
    refusal = pressed.reason || 'element invalid'
  }
  return clickWithPointer(run, target, clickType, refusal)
}

async function clickWithPointer(
  run: ActionRun,
  target: ElementTarget,
  clickType: ElementClick,
  refusal: string | undefined,
): Promise<CuaActionResult> {
  const { id: elementId } = target
  const type = CLICK_ACTIONS[clickType]
  // The refusal goes along because a stale element must not be clicked by its old box. Any other
  // refusal still lets the pointer try.
  const reached = await reach(run, target, refusal)
  if (!reached.ok) return failed(`Failed to click element ${elementId}: ${reached.reason}`, { type, elementId })
  const { point } = reached
  // Reached without a point means that neither the target nor the bridge had a box, so there is no
  // place to click.
  if (!point) {
    return refusal
      ? failed(`Failed to click element ${elementId}: ${refusal}`, { type, elementId, tier: 1 })
      : failed(`Cannot click element ${elementId}: no AX bridge and no bbox in tree`, { type, elementId })
  }
  const unchanged = await clickAndCheck(run, point, clickType)
  const place = `(${point.x},${point.y})`
  const how = refusal ? `Tier 1 failed (${refusal}), Tier 3 coordinate ${place}` : 'Tier 3 coordinate only'
  run.log(`click_element '${elementId}' → ${how} ${run.took}`)
  const way = refusal ? 'coordinate fallback' : 'coordinates'
  const message = `Clicked element ${elementId} at ${place} via ${way} ${run.took}${unchanged}`
  return succeeded(message, { type, ...point, elementId, tier: 3, tierMs: run.tierMs })
}

async function clickNumbered(
  run: ActionRun,
  element: NumberedElement,
  clickType: ElementClick,
): Promise<CuaActionResult> {
  const { num, role, name } = element
  const type = CLICK_ACTIONS[clickType]
  const elementId = String(num)
  const { elements } = run
  if (elements && clickType === 'single') {
    // Asks by role, title and identifier, not by id. A failure is not handed to reach as a
    // refusal, so even a "stale" one leads to a fresh question about the element's state.
    const clicked = await run.press(elements.bridge.clickByAttributes(queryOf(element), elements.appPid))
    if (clicked.success) {
      run.log(`[som] AX click via query {role:${role}, title:${name}} → success ${run.took}`)
      const message = `Clicked [${num}] ${role} "${name}" via AX query ${run.took}`
      return succeeded(message, { type, elementId, tier: 1, tierMs: run.tierMs })
    }
  }
  // Several may fit, such as "Delete" in each row: its place tells which one is meant.
  const reached = await reach(run, element)
  if (!reached.ok) return failed(`Failed to click element ${num}: ${reached.reason}`, { type, elementId })
  // Never null here: reach gives no point only for a target without a box, and a numbered element
  // brings its own.
  const point = reached.point!
  const unchanged = await clickAndCheck(run, point, clickType)
  const message = `Clicked [${num}] ${role} "${name}" at (${point.x},${point.y}) ${run.took}${unchanged}`
  return succeeded(message, { type, ...point, elementId, tier: 3, tierMs: run.tierMs })
}

async function clickContainer(
  run: ActionRun,
  target: ElementTarget,
  clickType: ElementClick,
): Promise<CuaActionResult> {
  const { id: elementId, role } = target
  const type = CLICK_ACTIONS[clickType]
  run.log(`[tier] Skipping AX on container role ${role} — using coordinate click`)
  // Checked before reach, which could otherwise answer with a null point. A container without a
  // box of its own is refused, even where the bridge might know one.
  if (!target.bbox) {
    return failed(`Element ${elementId} is a container (${role}) — click a child element instead`, { type, elementId })
  }
  const reached = await reach(run, target)
  if (!reached.ok) return failed(`Failed to click element ${elementId}: ${reached.reason}`, { type, elementId })
  const point = reached.point!
  // Clicks without the check that the other ways make, so this message carries advice and no
  // remark on what changed.
  await clickWithFallback(run, point, clickType)
  const place = `(${point.x},${point.y})`
  const advice = 'consider targeting a child element instead'
  const message = `Clicked container ${elementId} (${role}) at ${place} — ${advice} ${run.took}`
  return succeeded(message, { type, ...point, elementId, tier: 3, tierMs: run.tierMs })
}
