/**
 * A Chrome of the agent's own, with a profile in its folder: what it browses with when the browser that the user watches can't
 * serve it. Chrome starts with the first action and closes after a while without one. Answers are texts for the agent.
 */
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { BrowserContext, Page } from 'playwright-core'
import { isHeadless } from '../../../../desktop/chromium/headless.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { canLeadToFiles } from '../../../browser/file-address.ts'
import { cutText } from '../../../cut-text.ts'
import { launchChrome } from './launch-chrome.ts'

const IDLE_TIMEOUT_MS = 900_000
const LOAD_TIMEOUT_MS = 30_000
const SELECTOR_TIMEOUT_MS = 5_000
const MAX_WAIT_MS = 10_000
const VIEWPORT = { width: 1_280, height: 800 }

const MAX_SHOWN_TYPED = 50
const MAX_TEXT_LENGTH = 10_240
const MAX_LINKS = 50
const MAX_LINK_TEXT_LENGTH = 60

export type AgentBrowserSnapshot = {
  title: string
  url: string
  tabCount: number
  activeTabId: string
  /** From 1. */
  activeTabIndex: number
}

type Link = { text: string; href: string }
/** Runs in the page. */
const LIST_LINKS = `[...document.querySelectorAll('a[href]')].slice(0, ${MAX_LINKS}).map((link) =>
  ({ text: link.textContent, href: String(link.href) }))`

type Options = {
  agentId: string
  agentName: string
  agentDir: string
  /** Whether a page, or a frame in one, may be what lies at this address. */
  mayBrowse: (url: string) => boolean
  /** Without windows, as where there is no display. */
  headless?: boolean
  /** 0 keeps Chrome open. */
  idleTimeoutMs?: number
}

export class AgentBrowserSession {
  readonly #options: Required<Options>
  readonly #profileDir: string
  #chrome: BrowserContext | null = null
  #starting: Promise<BrowserContext> | null = null
  #closing: Promise<void> | undefined
  #hasEnded = false
  /** Rejects when Chrome has ended, however that came. */
  #ended = createEnd()
  #page: Page | null = null
  #snapshot: AgentBrowserSnapshot | null = null
  #idleTimer: NodeJS.Timeout | undefined
  readonly #tabIds = new WeakMap<Page, string>()
  #tabsSeen = 0
  /** They refuse everything. */
  readonly #crashed = new WeakSet<Page>()
  /** The last text that was typed where everybody may read it. */
  #plainText: string | null = null
  readonly #guarded = new WeakSet<BrowserContext>()

  constructor({ headless = isHeadless(), idleTimeoutMs = IDLE_TIMEOUT_MS, ...options }: Options) {
    this.#options = { headless, idleTimeoutMs, ...options }
    this.#profileDir = join(options.agentDir, 'browser-profile')
  }

  // ---- pages

  open(url?: string): Promise<string> {
    return this.#withPage(async (page) => {
      if (url) await this.#load(page, url)
      const place = url ? ` at ${page.url()}` : ''
      return `Opened isolated agent browser for ${this.#options.agentName}${place}.`
    })
  }

  navigate(url: string): Promise<string> {
    return this.#withPage(async (page) => {
      await this.#load(page, url)
      return `Navigated to: ${await titleOf(page)} (${page.url()})`
    })
  }

  back(): Promise<string> {
    return this.#withPage(async (page) => {
      await page.goBack({ waitUntil: 'domcontentloaded' })
      await this.#refreshSnapshot()
      return `Navigated back to: ${page.url()}`
    })
  }

  // ---- tabs

  newTab(url?: string): Promise<string> {
    return this.#withPage(async (active) => {
      const page = await active.context().newPage()
      await this.#activate(page)
      if (url) await this.#load(page, url)
      return `Opened tab ${url ? `at ${page.url()}` : 'in isolated browser'}.`
    })
  }

  listTabs(): Promise<string> {
    return this.#withPage(async (active) => {
      const lines = this.#pages().map(async (page, index) => {
        const mark = page === active ? '*' : '-'
        return `${mark} [${index + 1}] ${this.#tabId(page)} ${await titleOf(page)} — ${page.url()}`
      })
      return (await Promise.all(lines)).join('\n')
    })
  }

  /** `position` counts from 1. */
  focusTab(position: number): Promise<string> {
    return this.#withPage(async () => {
      const { page, index } = this.#pageAt(position)
      await this.#activate(page)
      return `Focused tab ${index + 1}: ${await titleOf(page)}`
    })
  }

  /** The active one without a position. */
  closeTab(position?: number): Promise<string> {
    return this.#withPage(async (active) => {
      const { page, index } = this.#pageAt(position ?? this.#pages().indexOf(active) + 1)
      await page.close()
      const next = this.#pages()[0]
      if (next) await this.#activate(next)
      return `Closed tab ${index + 1}.`
    })
  }

  // ---- the active page

  click(selector: string): Promise<string> {
    return this.#withPage(async (page) => {
      await page.click(selector, { timeout: SELECTOR_TIMEOUT_MS })
      return `Clicked: ${selector}`
    })
  }

  type(selector: string, text: string): Promise<string> {
    return this.#withPage(async (page) => {
      const field = await page.waitForSelector(selector, { timeout: SELECTOR_TIMEOUT_MS })
      const kind = await field.getAttribute('type')
      this.#plainText = kind?.toLowerCase() === 'password' ? null : text
      await field.focus()
      await page.keyboard.type(text)
      return `Typed "${cutText(text, MAX_SHOWN_TYPED)}" into ${selector}`
    })
  }

  scroll(direction = 'down', amount = 500): Promise<string> {
    return this.#withPage(async (page) => {
      await page.evaluate(`scrollBy(0, ${Number(direction === 'down' ? amount : -amount)})`)
      return `Scrolled ${direction} ${amount}px`
    })
  }

  waitFor(ms: number): Promise<string> {
    return this.#withPage(async (page) => {
      await page.waitForTimeout(Math.min(ms, MAX_WAIT_MS))
      return `Waited ${ms}ms`
    })
  }

  /** A JPEG as a data URL. */
  screenshot(): Promise<string> {
    return this.#withPage(async (page) => {
      const picture = await page.screenshot({ type: 'jpeg', quality: 60 })
      return `data:image/jpeg;base64,${picture.toString('base64')}`
    })
  }

  extractText(): Promise<string> {
    return this.#withPage(async (page) => cutText(await page.innerText(':root'), MAX_TEXT_LENGTH))
  }

  extractLinks(): Promise<string> {
    return this.#withPage(async (page) => {
      const links = await page.evaluate<Link[]>(LIST_LINKS)
      return links.map(({ text, href }) => `[${cutText(text.trim(), MAX_LINK_TEXT_LENGTH)}](${href})`).join('\n')
    })
  }

  evaluate(script: string): Promise<string> {
    return this.#withPage(async (page) => {
      const result: unknown = await page.evaluate(script)
      return typeof result === 'string' ? result : (JSON.stringify(result) ?? 'undefined')
    })
  }

  // ---- what the session is like

  async sessionInfo(): Promise<string> {
    const { title, url, tabCount, activeTabId, activeTabIndex } = await this.inspect()
    const { agentName, headless, idleTimeoutMs } = this.#options
    return `Agent browser: ${agentName}
Profile: ${this.#profileDir}
Headless: ${headless ? 'yes' : 'no'}
Idle timeout: ${Math.round(idleTimeoutMs / 60_000)}m
Tabs: ${tabCount}
Active tab: ${activeTabId} (#${activeTabIndex})
Current: ${title} — ${url}`
  }

  inspect(): Promise<AgentBrowserSnapshot> {
    return this.#withPage(() => this.#refreshSnapshot())
  }

  /** null while Chrome is closed; never starts it. */
  getSessionSnapshot(): AgentBrowserSnapshot | null {
    return this.#page ? this.#snapshot : null
  }

  /** What was typed, as others may keep it: as asterisks unless it is known that it went into no password field. */
  maskTyped(text: string): string {
    return text === this.#plainText ? text : '*'.repeat(text.length)
  }

  /** The next action starts Chrome again, on the same profile. */
  async close(): Promise<void> {
    const chrome = this.#starting
    this.#forget()
    if (chrome) this.#closing = chrome.then((context) => context.close()).catch(() => {}) // it may have ended by itself
    await this.#closing
  }

  /** For good: no later action starts Chrome. */
  end(): Promise<void> {
    this.#hasEnded = true
    return this.close()
  }

  // ---- Chrome

  /** Ends with the browser: Playwright leaves some calls waiting for ever then. */
  async #withPage<Answer>(act: (page: Page) => Promise<Answer>): Promise<Answer> {
    const starting = this.#starting ?? this.#start()
    try {
      return await Promise.race([this.#ensurePage(starting).then(act), this.#ended.promise])
    } catch (error) {
      throw new Error(stripVTControlCharacters(errorMessage(error))) // Playwright colours its messages
    }
  }

  async #ensurePage(starting: Promise<BrowserContext>): Promise<Page> {
    const chrome = await starting
    this.#touch()
    const pages = this.#pages()
    if (this.#page && pages.includes(this.#page)) return this.#page
    const page = pages[0] ?? (await chrome.newPage())
    await this.#activate(page)
    return page
  }

  #start(): Promise<BrowserContext> {
    if (this.#hasEnded) throw new Error('The browser was closed.')
    const { agentId, headless } = this.#options
    const earlier = this.#closing // it may still save its profile
    const starting = Promise.resolve(earlier).then(() =>
      launchChrome({ agentId, headless, profileDir: this.#profileDir }),
    )
    this.#starting = starting
    this.#ended = createEnd()
    const forget = (error?: unknown) => {
      if (this.#starting === starting) this.#forget(error)
    }
    starting.then((chrome) => {
      if (this.#starting === starting) this.#chrome = chrome
      chrome.on('close', () => forget())
    }, forget)
    return starting
  }

  #forget(reason: unknown = new Error('The browser was closed.')) {
    clearTimeout(this.#idleTimer)
    this.#starting = null
    this.#chrome = null
    this.#page = null
    this.#snapshot = null
    this.#ended.reject(reason)
  }

  /** Puts the end of the session off. */
  #touch() {
    clearTimeout(this.#idleTimer)
    const { idleTimeoutMs } = this.#options
    if (idleTimeoutMs > 0) this.#idleTimer = setTimeout(() => this.close(), idleTimeoutMs).unref()
  }

  async #activate(page: Page) {
    this.#page = page
    await page.setViewportSize(VIEWPORT)
    await page.bringToFront().catch(() => {}) // it can be worked with behind others, too
    await this.#refreshSnapshot()
  }

  async #load(page: Page, url: string) {
    if (canLeadToFiles(url)) await this.#guardFiles(page.context())
    await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_TIMEOUT_MS })
    await this.#refreshSnapshot()
  }

  async #guardFiles(chrome: BrowserContext) {
    if (this.#guarded.has(chrome)) return
    this.#guarded.add(chrome)
    await chrome.route('file://**', (route, request) =>
      request.isNavigationRequest() && !this.#options.mayBrowse(request.url())
        ? route.abort('accessdenied')
        : route.continue(),
    )
  }

  async #refreshSnapshot(): Promise<AgentBrowserSnapshot> {
    const page = this.#page!
    const pages = this.#pages()
    for (const open of pages) this.#tabId(open)
    this.#snapshot = {
      title: await titleOf(page),
      url: page.url() || 'about:blank',
      tabCount: pages.length,
      activeTabId: this.#tabId(page),
      activeTabIndex: pages.indexOf(page) + 1 || 1,
    }
    return this.#snapshot
  }

  #pages(): Page[] {
    return this.#chrome?.pages().filter((page) => !this.#crashed.has(page)) ?? []
  }

  #pageAt(position: number): { page: Page; index: number } {
    const index = Math.max(1, Math.trunc(position)) - 1
    const page = this.#pages()[index]
    if (!page) throw new Error(`Tab ${index + 1} not found.`)
    return { page, index }
  }

  /** Given in the order in which the tabs were first seen, and never again. */
  #tabId(page: Page): string {
    const known = this.#tabIds.get(page)
    if (known) return known
    const id = `tab-${++this.#tabsSeen}`
    this.#tabIds.set(page, id)
    page.on('crash', () => this.#crashed.add(page))
    return id
  }
}

function createEnd() {
  const end = Promise.withResolvers<never>()
  end.promise.catch(() => {}) // nobody may be waiting
  return end
}

/** A page that goes on to another one has no title for a moment. */
async function titleOf(page: Page): Promise<string> {
  return (await page.title().catch(() => '')) || 'Untitled'
}
