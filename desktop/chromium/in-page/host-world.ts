/** The host's world of a page: carries the page's calls to the app, and tells the host what only a page can know. */
import { cutIntoPieces, joinPieces } from '../text-pieces.ts'
import type { PageSetup, WindowState } from './page-setup.ts'
import { offerTextMenu } from './text-menu.ts'

/** The user closes the window; the app ends, which tells the page so itself. */
const ENDS = ['beforeunload', 'pagehide']

/** The two ways to the app, which the browser puts into this world alone. */
declare const callApp: (call: string) => void
declare const callHost: (told: string) => void

export function startHostWorld({ key, framed }: PageSetup) {
  if (framed) markFrame()
  Object.assign(globalThis, { tellHost, ...relayCalls(key), ...keepHandedFiles(key) })
  reportWindowState()
  reportDisplayChanges()
  openLinksAsPopups()
  offerTextMenu((command) => tellHost('edit', command))
}

/** Also for the scripts that the host runs in this world later. */
function tellHost(subject: string, value?: unknown) {
  callHost(JSON.stringify({ subject, value }))
}

function relayCalls(key: string) {
  document.addEventListener(`${key}>`, (event) => {
    for (const piece of cutIntoPieces((event as CustomEvent<string>).detail)) callApp(piece)
  })
  const join = joinPieces()
  return {
    receiveFromApp(piece: string) {
      const received = join(piece)
      if (received !== null) document.dispatchEvent(new CustomEvent(`${key}<`, { detail: received }))
    },
  }
}

/** The browser tells the path of a file only to the app, so the app takes the file from here. */
function keepHandedFiles(key: string) {
  const files = new Map<number, File>()
  let handed = 0
  document.addEventListener(`${key}file`, (event) => files.set(++handed, (event as CustomEvent<File>).detail))
  return {
    takeFile(number: number) {
      const file = files.get(number)
      files.delete(number)
      return file
    },
  }
}

/** Before the page's own code runs, but not before there is an element to mark. */
function markFrame() {
  const mark = () => document.documentElement.toggleAttribute('data-framed', true)
  document.addEventListener('readystatechange', mark, { once: true })
}

function reportWindowState() {
  const darkScheme = matchMedia('(prefers-color-scheme: dark)')
  const report = (event?: Event) => {
    const state: WindowState = {
      x: screenX,
      y: screenY,
      width: outerWidth,
      height: outerHeight,
      focused: document.hasFocus(),
      hidden: document.hidden,
      dark: darkScheme.matches,
      closing: event !== undefined && ENDS.includes(event.type),
      pointer: event instanceof PointerEvent ? { x: event.screenX, y: event.screenY } : null,
    }
    tellHost('window-state', state)
  }
  for (const name of ['pointermove', 'pointerdown', 'focus', 'blur', 'resize', ...ENDS]) {
    addEventListener(name, report, { capture: true, passive: true })
  }
  document.addEventListener('visibilitychange', report)
  darkScheme.addEventListener('change', report)
  report()
}

async function reportDisplayChanges() {
  // Not in every browser, and refused where the host could not allow it; the displays are then read with the next window.
  const details = await (window as { getScreenDetails?: () => Promise<EventTarget> })
    .getScreenDetails?.()
    .catch(() => null)
  for (const name of ['screenschange', 'currentscreenchange']) {
    details?.addEventListener(name, () => tellHost('displays-changed'))
  }
}

/** With a modifier key or the middle button, the browser would open the link in a tab of its own without asking the app. */
function openLinksAsPopups() {
  const linkOf = (event: Event) => (event.target as Element | null)?.closest?.('a[href]') as HTMLAnchorElement | null
  const open = (event: MouseEvent) => {
    const link = linkOf(event)
    const withModifier = event.button === 0 && (event.ctrlKey || event.metaKey || event.shiftKey)
    if (!link || event.defaultPrevented || !(withModifier || event.button === 1)) return
    event.preventDefault()
    window.open(link.href, '_blank', 'noopener')
  }
  addEventListener('click', open)
  addEventListener('auxclick', open)
}
