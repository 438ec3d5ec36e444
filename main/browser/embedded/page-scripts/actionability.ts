/*
 * Decides inside the page whether an element can be clicked or typed into, and whether the pointer
 * has come to it. The check scrolls if it must, compares the element's box over two animation
 * frames and then hit-tests points on it; it answers with a centre or with the reason for a
 * refusal. For a hidden tick box, a label that passes the same check supplies the answer. Inside a
 * frame the centre counts from the frame's own corner, so the element's box there is sent along.
 * The two pointer scripts share a path kept on `window`: the watcher has to run before the pointer
 * moves, the other one after it.
 */
import { SUBMITTING_NAMES } from './target-descriptor.ts'

/**
 * One selector list for `matches` and `querySelector`. `JSON.stringify` puts it into the script,
 * which keeps the quotes of `[contenteditable=""]` from ending the string there. It is tried on
 * the element, on what lies inside it and on the shadow roots of both, since a click on a wrapper
 * often focuses the editor within.
 */
const EDITABLE = [
  'input:not([readonly]):not([type=hidden])',
  'textarea:not([readonly])',
  'select',
  '[contenteditable=true]',
  '[contenteditable=""]',
  '[contenteditable=plaintext-only]',
  '[role=textbox]',
  '.ProseMirror',
  '[data-lexical-editor]',
  '[pseudo^=-webkit-datetime-edit]', // a part of a date
].join(',')

/**
 * In a frame it scrolls in any case, as a hit test there can't tell whether the frame itself is in
 * view. The first box is measured after scrolling, or the scroll would count as movement. With
 * `mayPulse`, a button that grows from x 50, width 100 to x 48, width 104 passes: its middle stays
 * at 100. When another button lies on the middle, four more points are tried: (20,10), (20,90),
 * (180,10) and (180,90) for a box of 200 by 100 at the origin. Being covered refuses only a click;
 * for typing it is merely reported.
 */
const CHECK_ELEMENT = `async (element, intent, block, mayPulse) => {
  const no = (reason) => ({ ok: false, reason })
  if (element?.nodeType !== 1 || !element.isConnected) return no('not_attached')
  const centerOf = ({ x, y, width, height }) => ({ x: x + width / 2, y: y + height / 2 })
  const hitAt = ({ x, y }) => {
    let hit = document.elementFromPoint(x, y)
    while (hit?.shadowRoot && hit !== element) {
      const inner = hit.shadowRoot.elementFromPoint(x, y)
      if (!inner || inner === hit) break
      hit = inner
    }
    return hit
  }
  const isWithin = (inner, outer) => {
    for (let node = inner; node; node = node.parentNode ?? node.host) if (node === outer) return true
    return false
  }
  // Many menus close, and long lists are drawn anew, as soon as anything is scrolled.
  const isInReach = window === top && isWithin(hitAt(centerOf(element.getBoundingClientRect())), element)
  if (!isInReach) try { element.scrollIntoView({ block, inline: 'nearest', behavior: 'instant' }) } catch {}
  const style = getComputedStyle(element)
  if (style.visibility === 'hidden' || style.display === 'none') return no('not_visible')
  if (Number.parseFloat(style.opacity || '1') === 0) return no('not_visible')
  const first = element.getBoundingClientRect()
  if (first.width === 0 || first.height === 0) return no('not_visible')
  await new Promise((done) => {
    requestAnimationFrame(() => requestAnimationFrame(done))
    setTimeout(done, 1000) // some pages put a function of their own in place of animation frames
  })
  const box = element.getBoundingClientRect()
  const middle = centerOf(box)
  const hasMoved = ['x', 'y', 'width', 'height'].some((side) => box[side] !== first[side])
  const staysInPlace = Math.hypot(middle.x - centerOf(first).x, middle.y - centerOf(first).y) < 1
  if (hasMoved && !(mayPulse && staysInPlace)) return no('not_stable')

  const hasWeight = (node) => ${SUBMITTING_NAMES}.test((node.getAttribute('aria-label') || node.innerText || node.value || '').trim())
  /** Such as "Buy now" on the card of a product, when only the card was meant. */
  const isOtherButton = (hit) => {
    const button = hit?.closest('a, button, input, [role=button]')
    if (!button || button === element || !isWithin(button, element)) return false
    return element.localName === 'label' ? button !== element.control : hasWeight(button) && !hasWeight(element)
  }
  // The middle of a link that goes on in the next line may lie beside it.
  const points = [middle, ...[...element.getClientRects()].map(centerOf)]
  if (isOtherButton(hitAt(middle))) {
    const share = [0.1, 0.9]
    points.push(...share.flatMap((x) => share.map((y) => ({ x: box.x + box.width * x, y: box.y + box.height * y }))))
  }
  const place = points.find((point) => isWithin(hitAt(point), element) && !isOtherButton(hitAt(point)))
  const hit = hitAt(middle)
  const center = place ?? middle
  const isCovered = !place && !(hit && isWithin(element, hit))
  if (intent === 'click' && (isCovered || style.pointerEvents === 'none')) return no('not_receiving_pointer')
  if (element.disabled === true || element.getAttribute('aria-disabled') === 'true') return no('not_enabled')
  if (intent === 'type') {
    const editable = ${JSON.stringify(EDITABLE)}
    const holdsEditor = (root) =>
      root.querySelector(editable) !== null ||
      [...root.querySelectorAll('*')].some(({ shadowRoot }) => shadowRoot?.querySelector(editable))
    let canType = element.isContentEditable
    try {
      canType ||= element.matches(editable) || holdsEditor(element) ||
        Boolean(element.shadowRoot && element.shadowRoot.querySelector(editable))
    } catch {}
    // Other elements may be editors of the page's own.
    if (!canType) return { ...no('not_editable'), isField: element.matches('input, textarea'), center, isCovered }
  }
  return { ok: true, center, isCovered }
}`

/**
 * Runs on an element: whether it can be clicked or typed into now, and where its centre is. `intent` is "click" or "type",
 * `block` where it is scrolled to; `mayPulse` lets it grow and shrink, as some buttons do without end. Many pages draw their
 * boxes to tick themselves and hide the real one: its label is what a user clicks.
 */
export const ACTIONABILITY_CHECK_SCRIPT = `async function (intent, block, mayPulse) {
  const check = ${CHECK_ELEMENT}
  const verdict = await check(this, intent, block, mayPulse)
  const isHidden = ['not_visible', 'not_receiving_pointer'].includes(verdict.reason)
  const label = intent === 'click' && isHidden && /^(?:checkbox|radio)$/.test(this.type) && !this.disabled && this.labels?.[0]
  const other = label ? await check(label, intent, block, mayPulse) : verdict
  const { x, y, width: w, height: h } = this.getBoundingClientRect()
  return { ...(other.ok ? other : verdict), ...(window !== top && { boxInFrame: { x, y, w, h } }) }
}`

/**
 * Source text for both scripts, not a symbol. `Symbol.for` finds the same key in each separate
 * run. The watcher starts with an empty list, so a pointer that never moved matches nothing. Seen
 * from `window`, the path into a closed shadow root begins at its host, which is why the host is
 * compared there.
 */
const POINTER = `Symbol.for('tarvio pointer')`

/** Runs on an element, before the pointer is moved to it. */
export const WATCH_POINTER_SCRIPT = `function () {
  window[${POINTER}] = []
  addEventListener('mousemove', (event) => { window[${POINTER}] = event.composedPath() }, { once: true, capture: true })
}`

/** Runs on the element afterwards: whether the pointer has come to it, or to the label of a box to tick. */
export const HAS_POINTER_SCRIPT = `function () {
  const root = this.getRootNode()
  const hit = window[${POINTER}]
  return [this, ...(this.labels ?? [])].some((element) => hit.includes(element)) || (root.mode === 'closed' && hit[0] === root.host)
}`
