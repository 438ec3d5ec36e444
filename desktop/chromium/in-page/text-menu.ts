/**
 * A press of the right mouse button offers what a user can do with text, where there is text, and else nothing. The browser's
 * own menu would offer to go back, to save the page and to inspect it.
 */
import type { EditCommand } from './page-setup.ts'

type Item = { command: EditCommand; label: string; possible: boolean }

const STYLE = `
  :host { all: initial }
  :popover-open {
    position: fixed; inset: auto; box-sizing: border-box; min-width: 150px; margin: 0; padding: 6px;
    border: 1px solid var(--tarvio-popover-border, GrayText); border-radius: 12px;
    background: var(--tarvio-popover-bg, Canvas); box-shadow: var(--tarvio-popover-shadow, 0 8px 24px rgb(0 0 0 / .2));
    color: var(--tarvio-text-primary, CanvasText);
    font: 13px/18px var(--font-interface, system-ui, sans-serif); cursor: default; user-select: none;
  }
  [role=menuitem] { padding: 5px 10px; border-radius: 6px }
  [role=menuitem].active { background: var(--tarvio-surface-hover, color-mix(in srgb, CanvasText 10%, Canvas)) }
  [aria-disabled=true] { opacity: .45 }
`
const FROM_EDGE = 8
const TEXT_FIELDS =
  'textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit], [type=file], [type=range])'
/** Inside a label, these take the click for themselves. */
const OWN_CLICKS = 'button, a[href], input, select, [tabindex]'

type TextField = HTMLInputElement | HTMLTextAreaElement

export function offerTextMenu(run: (command: EditCommand) => void) {
  let close = () => {}
  addEventListener('contextmenu', (event) => {
    close()
    if (event.defaultPrevented) return
    event.preventDefault()
    const [target] = event.composedPath()
    const element = target instanceof Element ? target : null
    const field = element && fieldAt(element)
    const items = itemsFor(element, field)
    if (!items.some(({ possible }) => possible)) return
    if (field !== document.activeElement) field?.focus({ preventScroll: true }) // the commands go to where the focus is
    close = openMenu(items, event, run)
  })
}

/** Also the one that a click here would lead to. */
function fieldAt(element: Element): TextField | null {
  const field = element.closest<TextField>(TEXT_FIELDS)
  if (field || element.closest(OWN_CLICKS)) return field
  const labelled = element.closest('label')?.control
  return labelled?.matches(TEXT_FIELDS) ? (labelled as TextField) : null
}

function itemsFor(element: Element | null, field: TextField | null): Item[] {
  const isEditable = field
    ? !field.readOnly && !field.disabled
    : element instanceof HTMLElement && element.isContentEditable
  const isSelected = field ? field.selectionStart !== field.selectionEnd : !getSelection()?.isCollapsed
  const mayCopy = isSelected && field?.type !== 'password'
  const copy: Item = { command: 'copy', label: 'Copy', possible: mayCopy }
  if (!field && !isEditable) return [copy]
  return [
    { command: 'cut', label: 'Cut', possible: mayCopy && isEditable },
    copy,
    { command: 'paste', label: 'Paste', possible: isEditable },
    { command: 'selectAll', label: 'Select all', possible: field?.value !== '' },
  ]
}

/** The field keeps the focus, and with it its selection, so the menu takes the keys before they get there. */
function openMenu(items: Item[], at: MouseEvent, run: (command: EditCommand) => void): () => void {
  const host = document.createElement('div')
  const menu = document.createElement('div')
  const style = document.createElement('style')
  style.textContent = STYLE
  host.attachShadow({ mode: 'closed' }).append(style, menu)
  menu.popover = 'manual' // above the page's own dialogs
  menu.role = 'menu'
  let active = -1
  let isPressed = false // the release that follows the opening press is no choice
  const rows = items.map(({ label, possible }, index) => {
    const row = document.createElement('div')
    row.role = 'menuitem'
    row.textContent = label
    row.ariaDisabled = String(!possible)
    row.addEventListener('pointermove', () => activate(index))
    row.addEventListener('pointerup', () => isPressed && choose(index))
    return row
  })
  menu.append(...rows)
  document.documentElement.append(host)
  menu.showPopover()
  const { offsetWidth: width, offsetHeight: height } = menu
  menu.style.left = `${Math.max(FROM_EDGE, Math.min(at.clientX, innerWidth - width - FROM_EDGE))}px`
  menu.style.top = `${Math.max(FROM_EDGE, Math.min(at.clientY, innerHeight - height - FROM_EDGE))}px`

  const open = new AbortController()
  const close = () => {
    open.abort()
    host.remove()
  }
  const activate = (index: number) => {
    active = items[index]?.possible ? index : -1
    for (const [each, row] of rows.entries()) row.classList.toggle('active', each === active)
  }
  const choose = (index: number) => {
    const item = items[index]
    if (!item?.possible) return
    close()
    run(item.command)
  }
  const step = (by: 1 | -1) => {
    let next = active < 0 && by < 0 ? 0 : active
    do next = (next + by + items.length) % items.length
    while (!items[next]!.possible)
    activate(next)
  }
  const keys: Record<string, () => void> = {
    ArrowDown: () => step(1),
    ArrowUp: () => step(-1),
    Enter: () => choose(active),
    ' ': () => choose(active),
    Escape: close,
    Tab: close,
  }

  const listen = { capture: true, signal: open.signal }
  const takeKey = (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    keys[event.key]?.()
  }
  /** A press beside the menu only closes it. One on it must not reach the page, whose own menus would take it for theirs. */
  const takePress = (event: Event) => {
    const isOnMenu = event.target === host
    if (!isOnMenu) return event.type === 'pointerdown' ? close() : undefined
    isPressed = true
    if (event.type !== 'pointerdown') event.preventDefault() // the focus stays where it is
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', takeKey, listen)
  for (const name of ['pointerdown', 'mousedown', 'click', 'contextmenu']) {
    addEventListener(name, takePress, listen)
  }
  for (const name of ['blur', 'resize', 'wheel']) addEventListener(name, close, { signal: open.signal })
  return close
}
