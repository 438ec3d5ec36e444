/** Lets orbs look into web pages with a browser that is started for each run. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser, Locator, Page, Request } from 'playwright-core'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'

type Action = Record<string, unknown>

const MAC = '/Applications'
/**
 * The order is the preference, as the first path that exists is taken. A platform without an entry
 * has no browser for orbs.
 */
const CHROMES: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    `${MAC}/Google Chrome.app/Contents/MacOS/Google Chrome`,
    `${MAC}/Google Chrome Canary.app/Contents/MacOS/Google Chrome Canary`,
    `${MAC}/Chromium.app/Contents/MacOS/Chromium`,
  ],
  win32: [
    ...(process.env.LOCALAPPDATA ? [join(process.env.LOCALAPPDATA, 'Google\\Chrome\\Application\\chrome.exe')] : []),
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
  ],
  linux: ['google-chrome-stable', 'google-chrome', 'chromium-browser', 'chromium'].map((name) => `/usr/bin/${name}`),
}

const NAVIGATION_TIMEOUT_MS = 30_000
const WAIT_TIMEOUT_MS = 5_000
const QUIET_MS = 500
const MAX_OPEN_REQUESTS = 2
const MAX_HTML_LENGTH = 50_000

/**
 * Looks at the disk on each call, so a browser that was installed meanwhile is found without a
 * restart.
 */
export function findChromeForOrbs(): string | null {
  return CHROMES[process.platform]?.find((path) => existsSync(path)) ?? null
}

export class OrbBrowsers {
  /**
   * Holds the launches and not the finished browsers, so that closeAll also reaches one that is
   * still starting.
   */
  readonly #open = new Set<Promise<Browser>>()

  /**
   * Opens a browser, visits the address if one is given, and carries out the actions in order. A
   * failed launch or first visit rejects the run. A failed action is noted in its own result, and
   * the next one still runs, so there are as many results as actions.
   */
  async automate(actions: unknown, options: unknown): Promise<object[]> {
    if (!Array.isArray(actions)) throw new Error('actions must be an array')
    const executablePath = findChromeForOrbs()
    if (!executablePath) throw new Error('Chrome/Chromium not found on this system')
    const { headless, url, timeout } = isRecord(options) ? options : {}
    const { chromium } = await import('playwright-core') // only few need it, and it takes a while to load
    // Root has no sandbox to offer.
    const chromiumSandbox = process.getuid?.() !== 0
    const opening = chromium.launch({ executablePath, headless: headless === true, chromiumSandbox })
    // Before the first await on the launch. If it came later, an app that quits during the start
    // would leave the browser behind.
    this.#open.add(opening)
    try {
      const browser = await opening
      const page = await browser.newPage()
      if (isText(url) && url) await goTo(page, url, isNumber(timeout) ? timeout : NAVIGATION_TIMEOUT_MS)
      const results: object[] = []
      // One at a time, since each action works on the page as the last one left it. One that is no
      // record becomes an empty action and is answered as an unknown type.
      for (const action of actions) results.push(await carryOut(page, isRecord(action) ? action : {}))
      return results
    } catch (error) {
      throw new Error(reasonOf(error))
    } finally {
      this.#open.delete(opening)
      // Runs after success and failure alike. The results are handed over once the browser is
      // closed.
      await close(opening)
    }
  }

  /** Also for an app that quits in the middle of a run. */
  async closeAll(): Promise<void> {
    await Promise.all([...this.#open].map(close))
  }
}

/**
 * A launch that failed has nothing to close. Its error is swallowed here, so that the cleanup
 * doesn't put another in its place; automate reports it.
 */
async function close(opening: Promise<Browser>) {
  const browser = await opening.catch(() => null)
  await browser?.close()
}

async function carryOut(page: Page, action: Action): Promise<object> {
  const { type } = action
  const name = `${type}`
  // The name comes from the orb. Without hasOwn, "toString" would be found on the prototype and
  // run as an action.
  const run = Object.hasOwn(ACTIONS, name) ? ACTIONS[name] : undefined
  if (!run) return { type, error: 'Unknown action type' }
  try {
    return { type, ...(await run(page, action)) }
  } catch (error) {
    return { type, error: reasonOf(error) }
  }
}

/** Below it stands a log of the attempts. */
function reasonOf(error: unknown): string {
  return errorMessage(error).split('\n')[0]!
}

const success = { success: true }
/**
 * What an action throws becomes its error in carryOut, so none of these needs its own catch. Those
 * that take a selector wait for the element through find.
 */
const ACTIONS: Record<string, ((page: Page, action: Action) => Promise<object>) | undefined> = {
  async goto(page, { url }) {
    await goTo(page, `${url}`, NAVIGATION_TIMEOUT_MS)
    return success
  },
  async click(page, { selector }) {
    await (await find(page, selector)).click()
    return success
  },
  async type(page, { selector, text }) {
    // Sends key after key, so that the page's own key handlers run as they would for a person. A
    // missing text types nothing.
    await (await find(page, selector)).pressSequentially(`${text ?? ''}`)
    return success
  },
  getText: async (page, { selector }) => ({ text: await (await find(page, selector)).textContent() }),
  // Cut at 50,000 characters, which may fall in the middle of a tag.
  getHTML: async (page) => ({ html: (await page.content()).slice(0, MAX_HTML_LENGTH) }),
  async screenshot(page, { fullPage }) {
    const picture = await page.screenshot({ fullPage: fullPage === true })
    return { image: `data:image/png;base64,${picture.toString('base64')}` }
  },
  async wait(page, { selector, timeout }) {
    await find(page, selector, isNumber(timeout) ? timeout : WAIT_TIMEOUT_MS)
    return success
  },
  async evaluate() {
    throw new Error('evaluate is not allowed for security reasons. Use getText, getHTML, or screenshot instead.')
  },
}

/**
 * Takes the first match and waits until it is in the document, not until it can be seen. That way
 * the text of a hidden element can be read too.
 */
async function find(page: Page, selector: unknown, timeout = WAIT_TIMEOUT_MS): Promise<Locator> {
  const element = page.locator(`${selector}`).first()
  await element.waitFor({ state: 'attached', timeout })
  return element
}

/** Until at most two requests are open for half a second: many pages keep one for good. */
async function goTo(page: Page, address: string, timeout: number): Promise<void> {
  // A file of the user is nothing for an orb.
  if (!['http:', 'https:', 'data:', 'about:'].includes(URL.parse(address)?.protocol ?? '')) {
    throw new Error('Only http and https URLs are allowed')
  }
  // Counts the open requests through the events of the page. The listeners have to stand before
  // the navigation starts, or its first requests would be missed.
  const open = new Set<Request>()
  let quietSince = Date.now()
  const begin = (request: Request) => open.add(request)
  const end = (request: Request) => {
    // The quiet begins when the count falls from 3 to 2. A request that was never seen to begin is
    // not in the set, so its end changes nothing.
    if (open.delete(request) && open.size === MAX_OPEN_REQUESTS) quietSince = Date.now()
  }
  page.on('request', begin)
  page.on('requestfinished', end)
  page.on('requestfailed', end)
  // One limit for both parts: what the loading uses up is missing from the wait for quiet.
  const deadline = Date.now() + timeout
  try {
    await page.goto(address, { timeout, waitUntil: 'load' })
    quietSince = Math.max(quietSince, Date.now() - QUIET_MS)
    // If the count falls to 2 at 1,000 ms, the wait ends at about 1,500. A third request that
    // opens and closes in between starts the half second anew.
    while (open.size > MAX_OPEN_REQUESTS || Date.now() - quietSince < QUIET_MS) {
      if (Date.now() > deadline) throw new Error(`Navigation timeout of ${timeout} ms exceeded`)
      await page.waitForTimeout(50)
    }
  } finally {
    // The page lives on for the next action. Listeners left behind would pile up with each visit.
    page.off('request', begin)
    page.off('requestfinished', end)
    page.off('requestfailed', end)
  }
}
