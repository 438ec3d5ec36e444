/** Works in the page of the browser that the app drives. */
import { cutText } from '../../cut-text.ts'
import { type ActionArguments, numberOf, plainTextOf } from './action-arguments.ts'
import { type ActionRun, failed, succeeded } from './action-run.ts'
import type { CuaActionResult } from './cua-action.ts'

const USUAL_SCROLL = 500
const MAX_READ_LENGTH = 4_000
const MAX_TOLD_LENGTH = 2_000
const MAX_ELEMENTS = 20
const MAX_SHOWN_LENGTH = 50

export async function browserOpen({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const url = plainTextOf(args['url']).trim() || undefined
  const action = { type: 'browser_open', url } as const
  const { success, error } = await desktop.browser.browserOpen(url, context.signal)
  if (!success) return failed(`browser_open failed: ${error}`, action)
  return succeeded(url ? `Opened browser: ${url}` : 'Opened browser', action)
}

export async function browserNavigate(
  { desktop, context }: ActionRun,
  args: ActionArguments,
): Promise<CuaActionResult> {
  const url = plainTextOf(args['url']).trim()
  const action = { type: 'browser_navigate', url } as const
  const { success, error } = await desktop.browser.browserNavigate(url, context.signal)
  return success ? succeeded(`Navigated to: ${url}`, action) : failed(`browser_navigate failed: ${error}`, action)
}

export async function browserClick({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { browser } = desktop
  const { signal } = context
  const selector = plainTextOf(args['selector']) || undefined
  const text = plainTextOf(args['text']) || undefined
  const [x, y] = [numberOf(args['x']), numberOf(args['y'])]
  const action = { type: 'browser_click', selector, text } as const
  if (!selector && !text && (x === null || y === null)) {
    return failed('browser_click failed: selector, text or x and y are required', action)
  }
  const { success, error } = selector
    ? await browser.browserClickSelector(selector, signal)
    : text
      ? await browser.browserClickText(text, signal)
      : await browser.browserClickAt(x!, y!, signal)
  if (!success) return failed(`browser_click failed: ${error}`, action)
  return succeeded(`Browser clicked: ${selector ?? text ?? `(${x},${y})`}`, action)
}

export async function browserType({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { browser } = desktop
  const { signal } = context
  const selector = plainTextOf(args['selector']) || undefined
  const text = plainTextOf(args['text'])
  const { success, error, isSecret } = selector
    ? await browser.browserTypeInto(selector, text, args['clear'] === true, signal)
    : await browser.browserTypeKeys(text, signal)
  const shown = isSecret ? '*'.repeat(text.length) : text
  const action = { type: 'browser_type', selector, text: shown } as const
  if (!success) return failed(`browser_type failed: ${error}`, action)
  return succeeded(`Browser typed: "${cutText(shown, MAX_SHOWN_LENGTH)}"`, action)
}

export async function browserScroll({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const direction = plainTextOf(args['direction']) || 'down'
  const amount = numberOf(args['amount']) || USUAL_SCROLL
  const { success, error } = await desktop.browser.browserScroll(direction, amount, context.signal)
  if (!success) return failed(`browser_scroll failed: ${error}`, { type: 'browser_scroll', direction })
  return succeeded(`Browser scrolled ${direction}`, { type: 'browser_scroll', direction, amount })
}

export async function browserRead({ desktop }: ActionRun): Promise<CuaActionResult> {
  const { browser, extractBrowserDom } = desktop
  const [pageUrl, pageText, tabs] = await Promise.all([
    browser.browserCurrentUrl(),
    browser.browserReadText(MAX_READ_LENGTH),
    browser.browserListTabs(),
  ])
  let [url, text] = [pageUrl, pageText]
  let title = (tabs.find((tab) => tab.url === url) ?? tabs[0])?.title ?? ''
  if (!url && !text) {
    const snapshot = await extractBrowserDom()
    url = snapshot?.url ?? ''
    title ||= snapshot?.title ?? ''
    text = snapshot?.dom ?? ''
  }
  const action = { type: 'browser_read', ...(url && { url }) } as const
  if (!url && !title && !text) return succeeded('No browser page context is currently available.', action)
  const lines = [
    'Browser read:',
    url && `URL: ${url}`,
    title && `Title: ${title}`,
    text && `Text:\n${cutText(text, MAX_TOLD_LENGTH)}`,
  ]
  return succeeded(lines.filter(Boolean).join('\n'), action)
}

export async function browserElements({ desktop }: ActionRun): Promise<CuaActionResult> {
  const { browser, extractBrowserDom } = desktop
  const [elements, pageUrl] = await Promise.all([
    browser.browserClickableElements(MAX_ELEMENTS),
    browser.browserCurrentUrl(),
  ])
  const url = pageUrl || (elements.length === 0 && (await extractBrowserDom())?.url) || undefined
  const lines = elements.map(({ tag, text, selector }) => `- ${tag} | ${text || '[no text]'} | selector: ${selector}`)
  const list = lines.length > 0 ? lines.join('\n') : 'No clickable browser elements were found.'
  return succeeded(`Browser elements${url ? ` for ${url}` : ''}:\n${list}`, { type: 'browser_elements', url })
}
