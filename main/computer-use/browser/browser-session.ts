/**
 * The browser that a model drives while it works with the desktop. It has a window that the user sees, and a profile that goes
 * with it. One is open at a time; it stays open after the task.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { BrowserContext, Dialog, Page } from 'playwright-core'
import { readProfileOwner } from '../../../desktop/chromium/profile-owner.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Log } from '../../app/log.ts'
import { startDrivenChrome, waitForProfile } from '../../browser/driven-chrome.ts'
import type { ClickableElement } from '../observation/observation.ts'
import { clickTextScript, IS_PASSWORD_FOCUSED, listClickablesScript, readTextScript } from './page-scripts.ts'

const LOAD_TIMEOUT_MS = 20_000
const SELECTOR_TIMEOUT_MS = 5_000
const READ_TIMEOUT_MS = 3_000

/** `question` is what the page asks in a window of its own; nothing else can be done with it before that is answered. */
export type BrowserResult = { success: boolean; error?: string; question?: string }
/** What went into a password field must not be recorded. */
export type TypingResult = BrowserResult & { isSecret: boolean }
export type BrowserTab = { index: number; url: string; title: string }

type Dependencies = { findBrowserExecutable: () => string | null; log: Log }

export class BrowserSession {
  readonly #dependencies: Dependencies
  #opening: Promise<void> | null = null
  #chrome: BrowserContext | null = null
  /** The one that came to the front last. */
  #page: Page | null = null
  #removing: Promise<void> | undefined
  /** What pages ask at the moment. */
  readonly #questions = new WeakMap<Page, string>()
  /** Rejects with the browser: Playwright leaves some calls waiting for ever then. */
  #ended = createEnd()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- the browser

  async browserOpen(url?: string, signal?: AbortSignal): Promise<BrowserResult> {
    try {
      if (!(await this.isBrowserAlive())) {
        this.#opening ??= this.#open().finally(() => {
          this.#opening = null
        })
        await this.#opening
      }
    } catch (error) {
      return { success: false, error: messageOf(error) }
    }
    return url ? this.browserNavigate(url, signal) : { success: true }
  }

  async isBrowserAlive(): Promise<boolean> {
    if (this.#page && this.#questions.has(this.#page)) return true
    return (await this.#read((page) => page.evaluate<number>('1'), 0)) === 1
  }

  async browserListTabs(): Promise<BrowserTab[]> {
    const list = (page: Page) =>
      Promise.all(
        page
          .context()
          .pages()
          .map(async (tab, index) => {
            const title = await within(READ_TIMEOUT_MS / 2, tab.title()).catch(() => '')
            return { index, url: tab.url(), title: title || tab.url() }
          }),
      )
    return this.#read(list, [])
  }

  async close(): Promise<void> {
    await this.#opening?.catch(() => {})
    await this.#chrome?.close().catch(() => {})
    await this.#removing
  }

  // ---- its page

  browserNavigate(url: string, signal?: AbortSignal): Promise<BrowserResult> {
    return this.#act(signal, async (page) => {
      await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_TIMEOUT_MS })
    })
  }

  browserClickSelector(selector: string, signal?: AbortSignal): Promise<BrowserResult> {
    return this.#act(signal, async (page) => {
      const element = await page.waitForSelector(selector, { timeout: SELECTOR_TIMEOUT_MS })
      // Waits until it can be clicked, so that the click itself comes at once or never.
      await element.click({ trial: true, timeout: SELECTOR_TIMEOUT_MS })
      signal?.throwIfAborted()
      await element.click({ timeout: SELECTOR_TIMEOUT_MS })
    })
  }

  browserClickText(text: string, signal?: AbortSignal): Promise<BrowserResult> {
    return this.#act(signal, async (page) => {
      const isFound = await page.evaluate<boolean>(clickTextScript(text))
      if (!isFound) throw new Error(`Text "${text}" not found`)
    })
  }

  browserClickAt(x: number, y: number, signal?: AbortSignal): Promise<BrowserResult> {
    return this.#act(signal, (page) => page.mouse.click(x, y))
  }

  async browserTypeInto(selector: string, text: string, clear = false, signal?: AbortSignal): Promise<TypingResult> {
    let isSecret = true // until it is known
    const result = await this.#act(signal, async (page) => {
      const field = await page.waitForSelector(selector, { timeout: SELECTOR_TIMEOUT_MS })
      signal?.throwIfAborted()
      await field.focus()
      isSecret = await page.evaluate<boolean>(IS_PASSWORD_FOCUSED)
      if (clear) {
        await field.selectText()
        await page.keyboard.press('Delete')
      }
      await typeKeys(page, text, signal)
    })
    return { ...result, isSecret }
  }

  async browserTypeKeys(text: string, signal?: AbortSignal): Promise<TypingResult> {
    let isSecret = true
    const result = await this.#act(signal, async (page) => {
      isSecret = await page.evaluate<boolean>(IS_PASSWORD_FOCUSED)
      await typeKeys(page, text, signal)
    })
    return { ...result, isSecret }
  }

  browserScroll(direction: string, amount = 500, signal?: AbortSignal): Promise<BrowserResult> {
    return this.#act(signal, async (page) => {
      await page.evaluate(`scrollBy(0, ${Number(direction === 'up' ? -amount : amount)})`)
    })
  }

  async browserCurrentUrl(): Promise<string> {
    return this.#page?.url() ?? ''
  }

  browserReadText(max = 5_000): Promise<string> {
    return this.#read((page) => page.evaluate<string>(readTextScript(max)), '')
  }

  browserClickableElements(max = 30): Promise<ClickableElement[]> {
    return this.#read((page) => page.evaluate<ClickableElement[]>(listClickablesScript(max)), [])
  }

  /** A data URL. */
  browserScreenshot(): Promise<string | null> {
    return this.#read(async (page) => {
      const picture = await page.screenshot({ timeout: READ_TIMEOUT_MS })
      return `data:image/png;base64,${picture.toString('base64')}`
    }, null)
  }

  // ---- inside

  async #act(signal: AbortSignal | undefined, act: (page: Page) => Promise<void>): Promise<BrowserResult> {
    const page = this.#page
    if (!page) return { success: false, error: 'Browser not open' }
    const question = this.#questions.get(page)
    if (question !== undefined) return { success: false, error: 'The page waits for an answer', question }
    const asked = Promise.withResolvers<string>()
    const stopped = Promise.withResolvers<never>()
    const listen = (dialog: Dialog) => asked.resolve(dialog.message())
    const stop = () => stopped.reject(signal?.reason)
    page.on('dialog', listen)
    signal?.addEventListener('abort', stop)
    try {
      signal?.throwIfAborted()
      const newQuestion = await Promise.race([act(page), asked.promise, stopped.promise, this.#ended.promise])
      return { success: true, ...(newQuestion !== undefined && { question: newQuestion }) }
    } catch (error) {
      return { success: false, error: messageOf(error) }
    } finally {
      page.off('dialog', listen)
      signal?.removeEventListener('abort', stop)
    }
  }

  /** A page that hangs, or waits for an answer, is read like an empty one. */
  async #read<Value>(read: (page: Page) => Promise<Value>, otherwise: Value): Promise<Value> {
    const page = this.#page
    if (!page || this.#questions.has(page)) return otherwise
    return within(READ_TIMEOUT_MS, read(page)).catch(() => otherwise)
  }

  async #open(): Promise<void> {
    const { findBrowserExecutable, log } = this.#dependencies
    await this.#chrome?.close().catch(() => {})
    this.#forget()
    const executablePath = findBrowserExecutable()
    if (!executablePath) throw new Error('Chrome/Edge/Brave not found.')
    log('browser', `Launching: ${executablePath}`)
    const profileDir = await mkdtemp(join(tmpdir(), 'tarvio-browser-'))
    const removeProfile = async (owner?: number | null) => {
      await waitForProfile(profileDir, owner)
      await rm(profileDir, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
    }
    try {
      const args = ['--no-first-run', '--no-default-browser-check', '--disable-backgrounding-occluded-windows']
      const chrome = await startDrivenChrome({ executablePath, profileDir, headless: false, args })
      this.#chrome = chrome
      const owner = readProfileOwner(profileDir)
      chrome.on('close', () => {
        log('browser', 'Browser disconnected')
        if (this.#chrome === chrome) this.#forget()
        this.#removing = removeProfile(owner)
      })
      chrome.on('page', (page) => this.#follow(page))
      const page = chrome.pages()[0] ?? (await chrome.newPage())
      this.#follow(page)
      // Playwright would keep what is downloaded to itself, and delete it with the browser.
      const devTools = await chrome.newCDPSession(page)
      await devTools.send('Browser.setDownloadBehavior', { behavior: 'default' })
    } catch (error) {
      log('browser', `Open failed: ${messageOf(error)}`)
      if (!this.#chrome) await removeProfile()
      throw error
    }
  }

  /** Playwright would answer "Cancel" at once, also while the user works with the page. */
  async #leaveQuestions(page: Page) {
    page.on('dialog', (dialog) => this.#questions.set(page, dialog.message()))
    const devTools = await page.context().newCDPSession(page)
    devTools.on('Page.javascriptDialogClosed', () => this.#questions.delete(page))
    await devTools.send('Page.enable')
  }

  /** A link may open its page in another tab, and that is then the one that the user sees. */
  #follow(page: Page) {
    this.#page = page
    this.#leaveQuestions(page).catch(() => {}) // it is closed already
    const leave = () => {
      if (this.#page === page)
        this.#page =
          page
            .context()
            .pages()
            .findLast((other) => other !== page) ?? null
    }
    page.on('close', leave)
    page.on('crash', leave)
  }

  #forget() {
    this.#chrome = null
    this.#page = null
    this.#ended.reject(new Error('The browser was closed.'))
    this.#ended = createEnd()
  }
}

/** Key by key, so that it ends in the middle of a text when the user stops it. */
async function typeKeys(page: Page, text: string, signal: AbortSignal | undefined) {
  for (const character of text.replaceAll('\r\n', '\n')) {
    signal?.throwIfAborted()
    await page.keyboard.type(character)
  }
}

function createEnd() {
  const end = Promise.withResolvers<never>()
  end.promise.catch(() => {}) // nobody may be waiting
  return end
}

/** What is said of an error in one line, without the colours and the log that Playwright adds. */
function messageOf(error: unknown): string {
  const [message = ''] = stripVTControlCharacters(errorMessage(error)).split('\n', 1)
  return message
}

function within<Value>(timeoutMs: number, work: Promise<Value>): Promise<Value> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(`no answer within ${timeoutMs} ms`)), timeoutMs)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}
