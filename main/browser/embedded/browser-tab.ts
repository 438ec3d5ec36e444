/**
 * One tab of an agent's browser. What is known of its page is kept from events, so that it can be told without asking a page
 * that may hang or be gone. No call waits for ever: neither an endless script nor a dialog stops the agent.
 */
import type { AgentBrowser, AgentPage, DevTools, Off } from '../../../desktop/desktop-shell.ts'
import { answerLogins } from '../../../desktop/proxy-login.ts'
import type { BrowserTabInfo } from '../../../window-bridge/browser.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { fileAddressOf } from '../file-address.ts'
import { PageFrames } from './page-frames.ts'
import { canBePage, KEEP_PROGRAMS_CLOSED_SCRIPT } from './page-scripts/keep-programs-closed.ts'
import { answerWithin, PageTimeoutError } from './page-timeout.ts'

export const PAGE_WIDTH = 1_280
export const PAGE_HEIGHT = 800
const CALL_TIMEOUT_MS = 30_000
const NAVIGATION_TIMEOUT_MS = 30_000
const CLOSE_TIMEOUT_MS = 1_000
/** A capture that begins while another page comes may never be answered. The next one is. */
const FIRST_CAPTURE_TIMEOUT_MS = 2_000
/** A page that is silent for so long hangs, or is too busy to be worth waiting for when it is left. */
const ANSWER_TIMEOUT_MS = 1_000
const LEAVE_TIMEOUT_MS = 5_000
/** Pictures, and scripts that the page does not need, may hang for ever. It can be used without them. */
const EXTRAS_TIMEOUT_MS = 5_000
/**
 * Documents, as links, scripts and redirections lead to files, and frames show them; and what may be answered with a question
 * for a password. The browser would ask it unseen, and take every click until then.
 */
const GUARDED_REQUESTS = [
  { urlPattern: 'file://*', resourceType: 'Document' },
  ...['Document', 'XHR', 'Fetch', 'Image'].map((resourceType) => ({ urlPattern: 'http*', resourceType })),
]
/** While an element holds the pointer, as in a 3D view, every click would go to it, and Escape does not free it here. */
const KEEP_POINTER_FREE_SCRIPT = `document.addEventListener('pointerlockchange', () => document.exitPointerLock())`

/** Another page has come; what was meant for the one before would hit a stranger in it. */
export class PageLeftError extends Error {}
/** The address leads to a file, and the page stays where it was. */
export class DownloadError extends Error {}

type Frame = { id: string; parentId?: string; loaderId: string; securityOrigin: string }
type PausedRequest = { requestId: string; request: { url: string } }
type HistoryEntry = { id: number; url: string; title: string }
export type Dialog = { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; message: string }
type CallResult = {
  result?: { value?: unknown; unserializableValue?: string; objectId?: string }
  exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
}
export type Viewport = { vw: number; vh: number; sx: number; sy: number }

export type TabEvents = {
  frame: (tab: BrowserTab, jpeg: Buffer) => void
  popup: (url: string) => void
  /** The page has opened a window. */
  window: (page: AgentPage, opener: BrowserTab) => void
  /** Its page is gone. */
  closed: () => void
  /** Another document, or another address within it. */
  navigated: (tab: BrowserTab) => void
  dialog: (tab: BrowserTab, dialog: Dialog, wasAccepted: boolean) => void
  /** The page wanted to save a file here. */
  downloadRefused: (url: string) => void
  /** The page wanted to be given a file. */
  uploadRefused: () => void
  /** Whether the user has just allowed what the page asks to confirm. */
  mayConfirm: (tab: BrowserTab, dialog: Dialog) => boolean
  /** Whether a page, or a frame in one, may be the file at this address. */
  mayShowFile: (url: string) => boolean
  log: (message: string) => void
}

export class BrowserTab {
  readonly id: string
  readonly #page: AgentPage
  readonly #events: TabEvents
  readonly #whenLoaded = new Set<() => void>()
  #mainFrameId = ''
  #wantedUrl = ''
  #history: { currentIndex: number; entries: HistoryEntry[] } = { currentIndex: 0, entries: [] }
  #isGivenUp = false
  #waitForExtras: NodeJS.Timeout | undefined
  #hasCrashed = false
  /** The documents that came one after the other from where the page is now. */
  #site = { origin: '', documents: new Set<string>() }
  /** Documents that came as the answer to a form. */
  readonly #formAnswers = new Set<string>()
  readonly pageFrames: PageFrames
  #searches = 0
  /** The one that has opened it. Some talk with each other, as for a sign-in. */
  opener: BrowserTab | null = null
  /** Node ids are only good within one document. */
  documentId = ''
  isLoading = false
  latestFrame: Buffer | null = null
  latestFrameAt = 0

  static async open(id: string, browser: AgentBrowser, events: TabEvents): Promise<BrowserTab> {
    const page = await browser.newPage({ width: PAGE_WIDTH, height: PAGE_HEIGHT, framesPerSecond: 0 })
    const tab = new BrowserTab(id, page, events)
    await tab.#prepare()
    return tab
  }

  /** For a window that a page has opened. `begin` is called with its first address, which many pages only give it later. */
  static adopt(id: string, page: AgentPage, opener: BrowserTab, begin: (url: string) => void): BrowserTab {
    const tab = new BrowserTab(id, page, opener.#events)
    tab.opener = opener
    const follow = (url: string) => {
      for (const off of offs) off()
      if (!canBePage(url)) return void tab.close() // it was to call another program, such as a phone
      tab.#wantedUrl = url
      begin(url)
    }
    const offs = [
      tab.on('Network.requestWillBeSent', ({ frameId, type, request }) => {
        if (type !== 'Document' || !tab.#isMainFrame(frameId)) return
        tab.isLoading = true
        follow(request.url)
      }),
      tab.on('Page.documentOpened', () => follow('about:blank')), // the opener writes the page itself, such as a receipt
      opener.#page.on('closed', () => void tab.close()), // nobody has seen it, nor will
    ]
    tab.#prepare().catch(() => {}) // it was closed at once
    return tab
  }

  private constructor(id: string, page: AgentPage, events: TabEvents) {
    this.id = id
    this.#page = page
    this.#events = events
    this.pageFrames = new PageFrames({
      page,
      callPage: (method, params) => this.call(method, params),
      guard: (session) => this.#guard(session),
    })
  }

  async #prepare() {
    const page = this.#page
    page.on('frame', (jpeg) => this.#keepFrame(jpeg))
    page.on('popup', (url) => this.#events.popup(url))
    page.on('window', (opened) => this.#events.window(opened, this))
    page.on('crashed', (reason) => {
      this.#events.log(`Tab ${this.id} renderer crashed: ${reason}`)
      this.#hasCrashed = true
      this.#setLoading(false)
    })
    page.on('closed', () => {
      this.#setLoading(false)
      this.#events.closed()
    })
    this.on('Page.javascriptDialogOpening', (dialog: Dialog) => this.#answerDialog(dialog))
    this.on('Page.downloadWillBegin', ({ url }: { url: string }) => this.#events.downloadRefused(url))
    this.on('Page.frameStartedLoading', ({ frameId }: { frameId: string }) => {
      if (frameId === this.#mainFrameId) this.#setLoading(true)
    })
    this.on('Page.domContentEventFired', () => {
      clearTimeout(this.#waitForExtras)
      this.#waitForExtras = setTimeout(() => this.#setLoading(false), EXTRAS_TIMEOUT_MS).unref()
    })
    this.on('Page.frameStoppedLoading', ({ frameId }: { frameId: string }) => {
      if (frameId === this.#mainFrameId) this.#setLoading(false)
    })
    this.on('Page.frameNavigated', ({ frame, type }: { frame: Frame; type: string }) => {
      if (frame.parentId) return
      this.#mainFrameId = frame.id
      this.documentId = frame.loaderId
      if (frame.securityOrigin !== this.#site.origin) {
        this.#site = { origin: frame.securityOrigin, documents: new Set() }
      }
      this.#site.documents.add(frame.loaderId)
      this.#hasCrashed = false
      // Nothing else tells so where the page before was still waiting for its extras.
      if (type === 'Navigation') this.#setLoading(true)
      this.#noteNavigation()
    })
    this.on('Network.requestWillBeSent', ({ requestId, loaderId, frameId, request }) => {
      if (requestId !== loaderId || !this.#isMainFrame(frameId)) return
      if (request.method === 'GET') this.#formAnswers.delete(loaderId)
      else this.#formAnswers.add(loaderId)
    })
    this.on('Page.navigatedWithinDocument', ({ frameId }: { frameId: string }) => {
      if (frameId === this.#mainFrameId) this.#noteNavigation()
    })
    const [{ frameTree }] = await Promise.all([
      this.call('Page.getFrameTree'),
      this.call('Runtime.enable'),
      this.call('Log.enable'),
      this.call('Network.enable'),
      this.call('WebAuthn.enable'), // or the browser would ask for a passkey, unseen, and take every click until then
      this.#guard(page.devtools),
      this.pageFrames.follow(),
    ])
    this.#mainFrameId ||= frameTree.frame.id
    this.documentId ||= frameTree.frame.loaderId // a window may have its first page by now
  }

  /** A window sends for its first page before it tells of its frames. */
  #isMainFrame(frameId: string): boolean {
    return !this.#mainFrameId || frameId === this.#mainFrameId
  }

  /** The same for the page and for each frame of another site. */
  async #guard(session: DevTools) {
    session.on('Page.fileChooserOpened', () => this.#events.uploadRefused())
    session.on('Fetch.requestPaused', (request: PausedRequest) => this.#answerRequest(session, request))
    answerLogins(session, 'CancelAuth')
    await Promise.all([
      session.send('Page.enable'),
      session.send('DOM.enable'),
      session.send('Fetch.enable', { patterns: GUARDED_REQUESTS, handleAuthRequests: true }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      ...[KEEP_PROGRAMS_CLOSED_SCRIPT, KEEP_POINTER_FREE_SCRIPT].map((source) =>
        session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'tarvio' }),
      ),
    ])
  }

  /** Its page went with the browser, or hung for good; the address is still known. */
  get isGone(): boolean {
    return this.#page.gone || this.#isGivenUp
  }

  get isUsable(): boolean {
    return !this.isGone && !this.#hasCrashed
  }

  /** As many pages do after a login or a payment. To open it again could do the same once more. */
  get hasClosedItself(): boolean {
    return this.#page.gone && !this.#hasCrashed && !this.#isGivenUp
  }

  forgetAddress(): void {
    this.#wantedUrl = ''
    this.#history = { currentIndex: 0, entries: [] }
  }

  /** Throws when the page that something was meant for has been left. */
  expectDocument(documentId: string): void {
    if (documentId === this.documentId) return
    throw new PageLeftError('The page has changed meanwhile. Call eb_get_state to refresh.')
  }

  /** Whether the page has led from that document to this one without leaving for another site. */
  isSiteOf(documentId: string): boolean {
    return this.#site.documents.has(documentId)
  }

  // ---- calls

  async call(method: string, params?: object, timeoutMs = CALL_TIMEOUT_MS) {
    try {
      return await answerWithin(timeoutMs, this.#page.devtools.send(method, params))
    } catch (error) {
      // Until then it may only be busy.
      if (error instanceof PageTimeoutError && timeoutMs >= CALL_TIMEOUT_MS) void this.#freePage()
      throw error
    }
  }

  on(method: string, run: Parameters<AgentPage['devtools']['on']>[1]): Off {
    return this.#page.devtools.on(method, run)
  }

  /** What the script returns, by value. Throws what it throws. */
  async evaluate(
    expression: string,
    options: { userGesture?: boolean; awaitPromise?: boolean; throwOnSideEffect?: boolean } = {},
    timeoutMs?: number,
  ): Promise<unknown> {
    const params = { expression, awaitPromise: true, returnByValue: true, ...options }
    return unwrap(await this.call('Runtime.evaluate', params, timeoutMs))
  }

  /** The same for a script that may change nothing. */
  async read(expression: string, awaitPromise: boolean): Promise<unknown> {
    const watched = { awaitPromise: false, throwOnSideEffect: true }
    if (!awaitPromise) return this.evaluate(expression, watched)
    const { result } = await this.call('Runtime.evaluate', { expression, ...watched })
    // Only a real promise is waited for: what merely has a `then` would run it, when nothing watches the script any more.
    if (result.subtype !== 'promise') return this.evaluate(expression, watched)
    return unwrap(await this.call('Runtime.awaitPromise', { promiseObjectId: result.objectId, returnByValue: true }))
  }

  /** Asks the page, or the frame of another site that the node is in. */
  async callNode(method: string, backendNodeId: number, params?: object) {
    const { call, ownId } = this.pageFrames.locate(backendNodeId)
    return call(method, { ...params, backendNodeId: ownId })
  }

  /** Runs a function with the element as `this`. */
  async callOn(backendNodeId: number, functionDeclaration: string, ...args: unknown[]): Promise<unknown> {
    const { call, ownId } = this.pageFrames.locate(backendNodeId)
    const { object } = await call('DOM.resolveNode', { backendNodeId: ownId })
    const { objectId } = object
    try {
      return unwrap(
        await call('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration,
          arguments: args.map((value) => ({ value })),
          returnByValue: true,
          awaitPromise: true,
          userGesture: true,
        }),
      )
    } finally {
      call('Runtime.releaseObject', { objectId }).catch(() => {}) // it may have gone with the page
    }
  }

  /** The nodes that a function answers in a list, which runs with another one as `this`. */
  async findNodes(backendNodeId: number, functionDeclaration: string): Promise<number[]> {
    const { call, ownId, toTab } = this.pageFrames.locate(backendNodeId)
    const objectGroup = `found ${++this.#searches}`
    try {
      const { object } = await call('DOM.resolveNode', { backendNodeId: ownId, objectGroup })
      const { result } = await call('Runtime.callFunctionOn', {
        objectId: object.objectId,
        functionDeclaration,
        objectGroup,
      })
      if (!result.objectId) return []
      const list = await call('Runtime.getProperties', { objectId: result.objectId, ownProperties: true })
      const elements: { objectId: string }[] = list.result.flatMap(({ value }: { value?: { subtype?: string } }) =>
        value?.subtype === 'node' ? [value] : [],
      )
      const found = await Promise.all(elements.map(({ objectId }) => call('DOM.describeNode', { objectId })))
      return found.map(({ node }) => toTab(node.backendNodeId))
    } finally {
      call('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {}) // it may have gone with the page
    }
  }

  async getViewport(): Promise<Viewport> {
    const { cssLayoutViewport: layout, cssVisualViewport: visual = layout } = await this.call('Page.getLayoutMetrics')
    return {
      vw: Math.round(layout?.clientWidth ?? PAGE_WIDTH),
      vh: Math.round(layout?.clientHeight ?? PAGE_HEIGHT),
      sx: Math.round(visual?.pageX ?? 0),
      sy: Math.round(visual?.pageY ?? 0),
    }
  }

  /** `width` of the picture in pixels; the page is never enlarged. */
  async capture(quality: number, width = PAGE_WIDTH): Promise<Buffer> {
    const { vw, vh, sx, sy } = await this.getViewport()
    // While a part or a smaller picture is taken, clicks go past the page's frames of other sites.
    const clip = width < vw && { x: sx, y: sy, width: vw, height: vh, scale: width / vw }
    return Buffer.from(await this.#takePicture({ format: 'jpeg', quality, ...(clip && { clip }) }), 'base64')
  }

  /** Waits longer each time, since a large page on a busy computer takes its time. */
  async #takePicture(params: object, timeoutMs = FIRST_CAPTURE_TIMEOUT_MS): Promise<string> {
    try {
      return (await this.call('Page.captureScreenshot', params, timeoutMs)).data
    } catch (error) {
      if (!(error instanceof PageTimeoutError) || timeoutMs >= CALL_TIMEOUT_MS) throw error
      return this.#takePicture(params, timeoutMs * 4)
    }
  }

  // ---- where it is

  get info(): BrowserTabInfo {
    const { currentIndex, entries } = this.#history
    return {
      id: this.id,
      title: this.title || 'New Tab',
      url: this.url || 'about:blank',
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
      isLoading: this.isLoading,
    }
  }

  /** While the first page is on its way, the address that it will have: the tab may have to be opened again. */
  get url(): string {
    const { url = '' } = this.#history.entries[this.#history.currentIndex] ?? {}
    return !url || url === 'about:blank' ? this.#wantedUrl || url : url
  }

  get title(): string {
    return this.#history.entries[this.#history.currentIndex]?.title ?? ''
  }

  /** Answered by the browser, even while the page hangs. */
  async refresh(): Promise<void> {
    if (this.isGone) return
    this.#history = await this.call('Page.getNavigationHistory')
  }

  /** Answers whether something else took the place of the page, such as a redirection by a script. */
  async load(url: string): Promise<{ wasReplaced: boolean }> {
    // It would press in this page what waits for the user's word.
    if (URL.parse(url)?.protocol === 'javascript:') throw new Error('A script is no address of a page')
    if (!canBePage(url)) throw new Error(`${url} is no address of a page. It has to begin with https:// or http://`)
    this.#wantedUrl = url
    await this.#makeFreeToLeave()
    const giveUpAt = performance.now() + NAVIGATION_TIMEOUT_MS
    const timeout = () => new PageTimeoutError('Navigation timed out after 30s')
    let answer: { errorText?: string; isDownload?: boolean }
    try {
      answer = await this.call('Page.navigate', { url }, NAVIGATION_TIMEOUT_MS)
    } catch (error) {
      throw error instanceof PageTimeoutError ? timeout() : error
    }
    if (answer.isDownload) throw new DownloadError(`${url} is a file to download, which is refused here.`)
    const wasReplaced = answer.errorText?.includes('ERR_ABORTED') ?? false
    if (answer.errorText && !wasReplaced) throw new Error(`${answer.errorText} loading '${url}'`)
    if (await this.waitForLoad(giveUpAt - performance.now())) return { wasReplaced }
    void this.#answers(ANSWER_TIMEOUT_MS).then(async (answers) => {
      if (!answers) await this.#freePage()
    })
    throw timeout()
  }

  #answerRequest(session: DevTools, { requestId, request }: PausedRequest) {
    const mayLoad = fileAddressOf(request.url) === null || this.#events.mayShowFile(request.url)
    const [method, answer] = mayLoad
      ? ['Fetch.continueRequest', {}]
      : ['Fetch.failRequest', { errorReason: 'AccessDenied' }]
    session.send(method, { requestId, ...answer }).catch(() => {}) // it was left meanwhile
  }

  /** `step` is -1 for back and 1 for forward. Answers false where nothing lies there. */
  async goTo(step: -1 | 1): Promise<boolean> {
    await this.refresh()
    const entry = this.#history.entries[this.#history.currentIndex + step]
    if (!entry) return false
    await this.#makeFreeToLeave()
    await this.call('Page.navigateToHistoryEntry', { entryId: entry.id })
    return true
  }

  /** Never sends a form again: it may have paid for something. */
  async reload(): Promise<void> {
    await this.#makeFreeToLeave()
    if (this.#formAnswers.has(this.documentId)) await this.call('Page.navigate', { url: this.url })
    else await this.call('Page.reload')
  }

  /** Answers whether the page has stopped loading. */
  async waitForLoad(timeoutMs = NAVIGATION_TIMEOUT_MS): Promise<boolean> {
    if (!this.isLoading) return true
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const loaded = () => resolve(true)
    this.#whenLoaded.add(loaded)
    const timer = setTimeout(resolve, Math.max(0, timeoutMs), false)
    return promise.finally(() => {
      clearTimeout(timer)
      this.#whenLoaded.delete(loaded)
    })
  }

  // ---- its picture and its end

  /** 0 when nobody looks. */
  setFrameRate(framesPerSecond: number) {
    this.#page.setFrameRate(framesPerSecond)
  }

  /** A window that a page has opened may share its place with that page: only the one in front is painted. */
  bringToFront() {
    this.#page.devtools.send('Page.bringToFront').catch(() => {}) // it is gone
  }

  /** A hanging page would refuse to close. */
  async close(): Promise<void> {
    if (this.isGone) return
    await this.call('Runtime.terminateExecution', {}, CLOSE_TIMEOUT_MS).catch(() => {})
    this.#page.close()
  }

  #keepFrame(jpeg: Buffer) {
    this.latestFrame = jpeg
    this.latestFrameAt = Date.now()
    this.#events.frame(this, jpeg)
  }

  #setLoading(isLoading: boolean) {
    clearTimeout(this.#waitForExtras)
    this.isLoading = isLoading
    if (isLoading) return
    for (const loaded of this.#whenLoaded) loaded()
    this.#readHistory()
  }

  #noteNavigation() {
    this.#events.navigated(this)
    this.#readHistory()
  }

  #readHistory() {
    this.refresh().catch((error) => {
      if (!this.isGone) this.#events.log(`Tab ${this.id} does not tell where it is: ${errorMessage(error)}`)
    })
  }

  #answerDialog(dialog: Dialog) {
    const { type } = dialog
    const accept =
      type === 'alert' || type === 'beforeunload' || (type === 'confirm' && this.#events.mayConfirm(this, dialog))
    this.#events.dialog(this, dialog, accept)
    // It fails when the page has closed the dialog itself.
    this.#page.devtools.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
  }

  /** Once a page that hangs is asked to go elsewhere, nothing can free it any more. */
  async #makeFreeToLeave() {
    if (await this.#answers(ANSWER_TIMEOUT_MS)) return
    await this.#freePage(LEAVE_TIMEOUT_MS)
    if (!this.#isGivenUp) return
    this.#history = { currentIndex: 0, entries: [] } // it opens again where it was to go
    throw new PageTimeoutError('The page before did not let go and was closed. Try again.')
  }

  /** Ends a script that never ends. A page that hangs even then is given up: the next action opens its tab again. */
  async #freePage(patienceMs = CALL_TIMEOUT_MS) {
    this.#page.devtools.send('Runtime.terminateExecution').catch(() => {})
    // Where no script runs, the next one would be ended in its place, so that is an empty one.
    if (await this.#answers(patienceMs)) return
    this.#isGivenUp = true
    this.#events.log(`Tab ${this.id} hangs and is closed`)
    this.#page.close()
  }

  async #answers(timeoutMs: number): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const timer = setTimeout(resolve, timeoutMs, false)
    const answered = () => resolve(true) // also when it has crashed, which tells so itself
    this.#page.devtools.send('Runtime.evaluate', { expression: '0' }).then(answered, answered)
    return promise.finally(() => clearTimeout(timer))
  }
}

function unwrap({ result, exceptionDetails }: CallResult): unknown {
  if (exceptionDetails) {
    const { exception, text } = exceptionDetails
    throw new Error(exception?.description ?? (exception ? String(exception.value) : text))
  }
  return result?.unserializableValue ?? result?.value
}
