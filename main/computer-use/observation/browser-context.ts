/*
 * Finds out which web page matters for the current turn and brings it into one shape, whichever
 * source it came from. The driven browser is asked first, and only if it yields nothing does the
 * page of the browser in front get extracted. A null result means that neither source had a page
 * to tell of.
 */
import type { BrowserSession } from '../browser/browser-session.ts'
import type { ExtractBrowserDom } from '../browser/dom-extraction.ts'
import { isBrowserAppName } from './build-observation.ts'
import type { BrowserContext } from './observation.ts'

const MAX_TEXT_LENGTH = 4_000
const MAX_ELEMENTS = 20

type Dependencies = { browser: BrowserSession; extractBrowserDom: ExtractBrowserDom }

/** The page that the driven browser shows, else that of the user's own browser while it is in front. */
export async function readBrowserContext(
  { browser, extractBrowserDom }: Dependencies,
  appName: string | null,
  hasBrowserIntent: boolean,
): Promise<BrowserContext | null> {
  const isBrowser = isBrowserAppName(appName)
  // Intent alone is enough to ask the driven browser, but not to extract from another app: that
  // needs a browser in front.
  if ((isBrowser || hasBrowserIntent) && (await browser.isBrowserAlive())) {
    const context = await readDrivenBrowser(browser)
    if (context) return context
  }
  const snapshot = isBrowser ? await extractBrowserDom() : null
  if (!snapshot) return null
  const { url = null, title = null, dom = null, screenshot = null, tabs } = snapshot
  return {
    available: !!(dom || screenshot), // with an address alone, the model is to work with the window itself
    source: 'dom-extractor',
    url,
    title,
    domExcerpt: dom,
    screenshotDataUrl: screenshot,
    tabs: tabs ?? [],
  }
}

async function readDrivenBrowser(browser: BrowserSession): Promise<BrowserContext | null> {
  const [url, text, clickableElements, tabs, screenshotDataUrl] = await Promise.all([
    browser.browserCurrentUrl(),
    browser.browserReadText(MAX_TEXT_LENGTH),
    browser.browserClickableElements(MAX_ELEMENTS),
    browser.browserListTabs(),
    browser.browserScreenshot(),
  ])
  // A browser that is alive but has nothing to show counts as absent, which lets the caller try
  // the other source.
  if (!url && !text && !screenshotDataUrl && clickableElements.length === 0 && tabs.length === 0) return null
  return {
    available: true,
    source: 'driven-browser',
    url: url || null,
    title: (tabs.find((tab) => tab.url === url) ?? tabs[0])?.title || null,
    textExcerpt: text || null,
    screenshotDataUrl,
    clickableElements,
    tabs: tabs.map((tab) => ({ url: tab.url, title: tab.title })),
  }
}
