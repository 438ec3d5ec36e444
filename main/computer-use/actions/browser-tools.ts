/** Works in the page of the browser that the app drives. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import { cutText } from '../../cut-text.ts'
import type { BrowserResult } from '../browser/browser-session.ts'
import { quoteTyped } from '../traces/automation-texts.ts'
import { type ActionArguments, numberOf, plainTextOf, TEXT_MISSING } from './action-arguments.ts'
import { type ActionRun, failed, succeeded } from './action-run.ts'
import type { CuaAction, CuaActionResult } from './cua-action.ts'
import { withoutSecret } from './keyboard.ts'

const USUAL_SCROLL = 500
/**
 * More is read from the page than is told: up to 4000 characters are asked for, and cutText() gets
 * a limit of 2000.
 */
const MAX_READ_LENGTH = 4_000
const MAX_TOLD_LENGTH = 2_000
const MAX_ELEMENTS = 20
const HOW_TO_ANSWER = 'Answer with press_key, "enter" to accept or "escape" to cancel.'

export async function browserOpen({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  // An empty or blank address counts as none, and the browser is opened without one.
  const url = plainTextOf(args['url']).trim() || undefined
  const result = await desktop.browser.browserOpen(url, context.signal)
  return answer(result, url ? `Opened browser: ${url}` : 'Opened browser', { type: 'browser_open', url })
}

export async function browserNavigate(
  { desktop, context }: ActionRun,
  args: ActionArguments,
): Promise<CuaActionResult> {
  const url = plainTextOf(args['url']).trim()
  const result = await desktop.browser.browserNavigate(url, context.signal)
  return answer(result, `Navigated to: ${url}`, { type: 'browser_navigate', url })
}

export async function browserClick({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { browser } = desktop
  const { signal } = context
  // Empty strings become undefined, so that a model that fills unused arguments with "" still gets
  // to the next way of clicking.
  const selector = plainTextOf(args['selector']) || undefined
  const text = plainTextOf(args['text']) || undefined
  const [x, y] = [numberOf(args['x']), numberOf(args['y'])]
  // The first way that is given wins: selector, then text, then the point. Coordinates are
  // compared with null because 0 is a valid one. With none of them, the result has the same form
  // as a failed click, so answer() handles both alike.
  const click = () => {
    if (selector) return browser.browserClickSelector(selector, signal)
    if (text) return browser.browserClickText(text, signal)
    if (x !== null && y !== null) return browser.browserClickAt(x, y, signal)
    return { success: false, error: 'selector, text or x and y are required' }
  }
  const done = `Browser clicked: ${selector ?? text ?? `(${x},${y})`}`
  return answer(await click(), done, { type: 'browser_click', selector, text })
}

export async function browserType({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { browser } = desktop
  const { signal } = context
  const selector = plainTextOf(args['selector']) || undefined
  // Catches null and undefined, but lets an empty string through, which is a text that was given.
  if (args['text'] == null) return failed(`browser_type failed: ${TEXT_MISSING}`, { type: 'browser_type', selector })
  const text = plainTextOf(args['text'])
  // "clear" has an effect with a selector alone, and has to be the boolean true: the string "true"
  // does not clear.
  const result = selector
    ? await browser.browserTypeInto(selector, text, args['clear'] === true, signal)
    : await browser.browserTypeKeys(text, signal)
  // Used for both the message and the recorded action, so that the two do not differ in what they
  // show of the typed text.
  const shown = withoutSecret(text, result.isSecret)
  const done = `Browser typed: ${quoteTyped(shown)}`
  return answer(result, done, { type: 'browser_type', selector, text: shown })
}

export async function browserScroll({ desktop, context }: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const direction = plainTextOf(args['direction']) || 'down'
  // 0 and anything that is no number fall back to 500, while the text "250" is read as 250.
  const amount = numberOf(args['amount']) || USUAL_SCROLL
  const result = await desktop.browser.browserScroll(direction, amount, context.signal)
  // The amount is recorded if the page did scroll. Spreading false adds no key.
  const action = { type: 'browser_scroll', direction, ...(result.success && { amount }) } as const
  return answer(result, `Browser scrolled ${direction}`, action)
}

/**
 * Shared end of the tools that act on the page. A question from the page is added to failures as
 * well as successes, because the model has to answer it either way. The failure text starts with
 * the action's type, as in "browser_click failed: ...".
 */
function answer({ success, error, question }: BrowserResult, done: string, action: CuaAction): CuaActionResult {
  const asked = question === undefined ? '' : `. The page asks: "${oneLine(question)}" ${HOW_TO_ANSWER}`
  return success ? succeeded(done + asked, action) : failed(`${action.type} failed: ${error}${asked}`, action)
}

export async function browserRead({ desktop }: ActionRun): Promise<CuaActionResult> {
  const { browser, extractBrowserDom } = desktop
  const [pageUrl, pageText, tabs] = await Promise.all([
    browser.browserCurrentUrl(),
    browser.browserReadText(MAX_READ_LENGTH),
    browser.browserListTabs(),
  ])
  let [url, text] = [pageUrl, pageText]
  // The title of the tab with the same address, or else of the first tab; empty without tabs.
  let title = (tabs.find((tab) => tab.url === url) ?? tabs[0])?.title ?? ''
  // The extraction is a second source, asked when the page gave neither address nor text. A title
  // already found among the tabs is kept.
  if (!url && !text) {
    const snapshot = await extractBrowserDom()
    url = snapshot?.url ?? ''
    title ||= snapshot?.title ?? ''
    text = snapshot?.dom ?? ''
  }
  const action = { type: 'browser_read', ...(url && { url }) } as const
  // Finding nothing is still a success: the tool has looked, and the model is told so.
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
  // The extraction is asked for an address when there is neither an address nor an element. If
  // elements were found, a missing address stays missing and the heading leaves it out.
  const url = pageUrl || (elements.length === 0 && (await extractBrowserDom())?.url) || undefined
  // oneLine() is applied to the whole entry, as its parts come from the page and the list has one
  // line for each element.
  const lines = elements.map(({ tag, text, selector }) =>
    oneLine(`- ${tag} | ${text || '[no text]'} | selector: ${selector}`),
  )
  const list = lines.length > 0 ? lines.join('\n') : 'No clickable browser elements were found.'
  return succeeded(`Browser elements${url ? ` for ${url}` : ''}:\n${list}`, { type: 'browser_elements', url })
}
