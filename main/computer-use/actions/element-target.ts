/** The element that a model means, as it saw it, and where that element is by now. */
import type { ElementBox, ElementNode, ElementQuery, NumberedElement, SeenElement } from '../desktop/elements.ts'
import type { ActionRun } from './action-run.ts'
import {
  bboxCenter,
  findElementBBox,
  findElementById,
  findWindowOf,
  hasPasswordField,
  type Point,
  TYPEABLE_ROLES,
} from './element-lookup.ts'
import { uncover } from './pointer.ts'

export type ElementTarget = {
  id: string
  role: string
  name: string
  bbox: ElementBox | undefined
  /** What is typed there may be a password, and must not be kept. */
  isSecure?: boolean
}
type Reached = { ok: true; point: Point | null } | { ok: false; reason: string }

export function toTarget(node: ElementNode, tree: ElementNode[]): ElementTarget {
  const { id, role, name = '' } = node
  return { id, role, name, bbox: findElementBBox(tree, id), isSecure: mayHoldPassword(node, tree) }
}

/** Where no field is meant, the text goes to whichever has the keyboard. */
function mayHoldPassword({ role, isSecure }: ElementNode, tree: ElementNode[]): boolean {
  return isSecure ?? (!TYPEABLE_ROLES.has(role) && hasPasswordField(tree))
}

/** The numbers stand beside the tree, and as markers in the picture. */
export function findNumbered(run: ActionRun, elementId: string): (ElementTarget & NumberedElement) | undefined {
  const { numberedElements, tree } = run.context
  const element = /^\d+$/.test(elementId) ? numberedElements.get(Number(elementId)) : undefined
  if (!element) return undefined
  const { num, id, role, name, bbox } = element
  run.log(`[som] Resolved element #${num} → ${role} "${name}" at (${bbox[0]},${bbox[1]})`)
  const node = tree ? findElementById(tree, id) : undefined
  return { ...element, isSecure: !!tree && !!node && mayHoldPassword(node, tree) }
}

export function queryOf({ role, name, identifier }: NumberedElement): ElementQuery {
  return { ...(role && { role }), ...(name && { title: name }), ...(identifier && { identifier }) }
}

export function seenOf({ role, name }: ElementTarget): SeenElement {
  return { ...(role && { role }), ...(name && { title: name }) }
}

/**
 * Finds the place to click for an element that could not be pressed. None when it has no box. Where another element stands by
 * now, or another program's window lies over it, nothing may be clicked.
 */
export async function reach(run: ActionRun, target: ElementTarget, refusal = ''): Promise<Reached> {
  if (/stale/i.test(refusal)) return { ok: false, reason: refusal }
  let { bbox } = target
  const { elements } = run
  if (elements) {
    const now = await run.ask(elements.bridge.getState(target.id, elements.appPid, seenOf(target)))
    if (!now.success && !now.isUnanswered) {
      const reason = now.reason || 'the element is gone'
      return { ok: false, reason: /stale/i.test(reason) ? reason : `stale: ${reason}` }
    }
    if (now.state?.enabled === false) return { ok: false, reason: 'it is disabled' }
    bbox = now.state?.bbox ?? bbox
  }
  if (!bbox) return { ok: true, point: null }
  const point = bboxCenter(bbox)
  const covering = await uncover(run, point, await findFrame(run, target))
  if (!covering) return { ok: true, point }
  return { ok: false, reason: `the window "${covering.title}" of ${covering.ownerName} lies over it` }
}

/** Of its window, which may have been moved. */
async function findFrame(run: ActionRun, { id }: ElementTarget): Promise<ElementBox | undefined> {
  const { elements } = run
  const { tree } = run.context
  const window = tree ? findWindowOf(tree, id) : undefined
  const now = elements && window && (await run.ask(elements.bridge.getState(window.id, elements.appPid)))
  return now?.state?.bbox ?? window?.bbox
}
