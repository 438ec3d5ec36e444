/**
 * One agent's browser: tabs that nobody sees unless the user looks on, with cookies and logins of their own. What an agent does
 * acts on the active tab.
 */
import type { AgentBrowser, AgentPage, BrowserHost } from '../../../desktop/desktop-shell.ts'
import type {
  BrowserControlMode,
  BrowserInputEvent,
  BrowserTabInfo,
  EmbeddedBrowserState,
} from '../../../window-bridge/browser.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { outsideAddress } from '../../outside-address.ts'
import { MAY_BE_DONE } from '../../unanswered-act.ts'
import { fileAddressOf } from '../file-address.ts'
import { type BrowserToolResult, type FailureReason, fail, ok } from './action-result.ts'
import { BrowserTab, DownloadError, PageLeftError, type TabEvents } from './browser-tab.ts'
import { click, type PageWork, press, scroll, type } from './element-actions.ts'
import { type ConfirmationTarget, describeFocusedTarget, ElementTargets, findFocused } from './element-targets.ts'
import { evaluateCode } from './evaluate-code.ts'
import type { ElementFingerprint } from './fingerprint.ts'
import { detectEscalationHint, isGroundingAmbiguous, rankGroundingCandidates } from './grounding.ts'
import { PageEpoch } from './page-epoch.ts'
import { PageLogs } from './page-logs.ts'
import { PageNotices } from './page-notices.ts'
import { ANNOUNCEMENTS_SCRIPT } from './page-scripts/announcements.ts'
import { GROUNDING_OVERLAY_CLEAR_SCRIPT, GROUNDING_OVERLAY_SCRIPT } from './page-scripts/grounding-overlay.ts'
import { REFUSED_FIELD_SCRIPT } from './page-scripts/refused-field.ts'
import {
  listElements,
  MAX_ELEMENTS,
  type Numbering,
  type PageStateSnapshot,
  readLegacyState,
  readPageTree,
} from './page-snapshot.ts'
import { PageTimeoutError } from './page-timeout.ts'
import { waitForPageSettle } from './page-waits.ts'
import { captureTab, describeOverrun } from './screenshots.ts'
import { isSwitchedOn } from './switches.ts'
import { type Clipboard, UserInput } from './user-input.ts'

/**
 * Handed over once, when the constructor opens the browser, so it belongs to the whole browser and
 * not to one tab.
 */
const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/131.0.0.0 Safari/537.36'
/**
 * Used where createTab gets no address, or an empty one. It passes through outsideAddress first,
 * so what is loaded may differ from what stands here.
 */
const DEFAULT_START_PAGE = 'https://www.google.com/'
/**
 * The rate for the active tab while somebody watches. Every other tab is set to 0 by
 * #setFrameRates.
 */
const WATCHED_FRAMES_PER_SECOND = 8
/**
 * Added to the state as its note when the list has reached MAX_ELEMENTS, so that the agent does
 * not take the list for the whole page.
 */
const MORE_ELEMENTS = `Only ${MAX_ELEMENTS} elements are listed, first those in view. Scroll to see others.`
/**
 * The time counts from the request that opened a tab, not from one that was ignored. For the same
 * address asked for at 0, 300 and 600 ms, tabs are opened at 0 and 600.
 */
const POPUP_REPEAT_MS = 500
const MAX_ANNOUNCEMENTS = 3
/**
 * The limit for one reading. An action that is followed reads twice, before and after, so a busy
 * page can hold it up by this much each time.
 */
const ANNOUNCEMENTS_TIMEOUT_MS = 1_000

/**
 * What serialize gives and restore takes back. The active tab is kept as a position in the list,
 * because ids are handed out anew when the tabs are opened again.
 */
export type SavedBrowser = {
  agentId: string
  agentName: string
  tabs: { url: string; title: string }[]
  activeTabIndex: number
  savedAt: number
}

/**
 * What the session needs from its owner. It doesn't decide itself where pictures go or which files
 * may be seen, but asks or calls back through these.
 */
type Options = {
  agentId: string
  agentName: string
  orgId: string | null
  browsers: BrowserHost
  clipboard: Clipboard
  /** A picture of the active tab, while somebody watches. */
  onFrame: (jpeg: Buffer) => void
  /** A page has opened a tab, or has closed its own. */
  onTabsChanged: () => void
  /** Whether the file at this address may be seen in it. */
  mayShowFile: (url: string) => boolean
  log: (message: string) => void
}

/**
 * An agent's action passes through #act, which brings ended tabs back, bundles the active tab with
 * the shared targets and epoch as PageWork, and turns whatever is thrown into a failed result.
 * Clicking, typing and pressing take #actAndFollow on top, to learn what the page did in return.
 * What the tabs report comes back through the one set of handlers made in the constructor. The
 * targets and the epoch belong to the page in the active tab, so they have to be forgotten
 * whenever that page or that tab changes.
 */
export class EmbeddedBrowserSession {
  readonly agentId: string
  readonly agentName: string
  readonly #options: Options
  readonly #browser: AgentBrowser
  readonly #events: TabEvents
  /**
   * The order of the entries is the order of the tabs: listTabs and serialize read it, reorderTabs
   * rebuilds the map for it, and closeTab falls back on the first entry.
   */
  #tabs = new Map<string, BrowserTab>()
  /**
   * Empty before the first tab is opened and after destroy. Otherwise it names an entry of #tabs,
   * whose page may have gone.
   */
  #activeTabId = ''
  /**
   * Only counts up, so the id of a closed tab is not given to another one. Numbers may be skipped,
   * as when opening a tab fails.
   */
  #lastTabNumber = 0
  #isWatched = false
  /**
   * Looked at after waiting, since destroy doesn't wait for tabs that are still being opened.
   */
  #isDestroyed = false
  #controlMode: BrowserControlMode = 'agent'
  /**
   * Has to be replaced by a new object for each tab that a page opens, not changed in place:
   * #actAndFollow compares the objects to see whether its action has opened one. `opened` settles
   * once that tab is there.
   */
  #lastPopup = { url: '', at: 0, opened: Promise.resolve() }
  /** The accessibility tree of the page can't be had. */
  #readsWithoutTree = false
  /** Where something is being done that the user has just allowed. */
  #confirmingTabId = ''
  /**
   * Set while tabs are being opened again, so that several callers of bringBack wait for the same
   * work and don't open the tabs twice.
   */
  #reopening: Promise<void> | null = null
  readonly #notices = new PageNotices()
  /**
   * Files the user has opened here, as fileAddressOf writes them. Both the entry and the question
   * pass through it, so that they can be compared.
   */
  readonly #filesOfUser = new Set<string | null>()
  readonly #targets: ElementTargets
  /**
   * Its value goes out as dom_epoch with what the agent is told. It is sampled after arriving at a
   * page and before reading its state.
   */
  readonly #epoch = new PageEpoch()
  readonly #logs = new PageLogs()
  readonly #input: UserInput

  constructor(options: Options) {
    const { agentId, agentName, orgId, browsers, clipboard, log } = options
    this.agentId = agentId
    this.agentName = agentName
    this.#options = options
    this.#targets = new ElementTargets(log)
    this.#input = new UserInput(clipboard)
    // The partition follows from agent and organisation alone, so a later session of the same
    // agent finds its cookies and logins again.
    this.#browser = browsers.open(partitionOf(agentId, orgId), { userAgent: USER_AGENT })
    // One set of handlers serves all tabs of the session. Each is told which tab it concerns where
    // that matters, and has to compare it with the active one itself.
    this.#events = {
      frame: (tab, jpeg) => {
        // A picture from a tab that has just gone to the background may still arrive. It would
        // show the watcher the wrong page.
        if (tab.id === this.#activeTabId) options.onFrame(jpeg)
      },
      popup: (url) => this.#openTabForPopup(url),
      window: (page, opener) => this.#followWindow(page, opener),
      closed: () => {
        // Once the session is destroyed there are no tabs to tidy, and its owner need not hear of
        // a change.
        if (this.#isDestroyed) return
        this.#dropClosedTabs()
        options.onTabsChanged()
      },
      // What happens in the other tabs says nothing of the elements that the agent was shown.
      navigated: (tab) => {
        if (tab.id === this.#activeTabId) this.#forgetPage()
      },
      dialog: (tab, dialog, wasAccepted) => {
        // A dialog is put among the tab's messages, as in "[alert] Hello", so that it can be found
        // through readConsoleLog as well as in the answer to the action.
        this.#logs.addMessage(tab, 'info', `[${dialog.type}] ${dialog.message}`)
        this.#notices.noteDialog(dialog, wasAccepted)
      },
      downloadRefused: (url) => this.#notices.noteDownload(url),
      uploadRefused: () => this.#notices.noteUpload(),
      // Yes is given for two reasons: the tab is the one in which whileAllowed is at work, or the
      // user has confirmed this question. While nothing is allowed #confirmingTabId is empty,
      // which equals no tab's id.
      mayConfirm: ({ id }, dialog) => id === this.#confirmingTabId || this.#notices.isConfirmedByUser(dialog),
      // A file the user opened passes by its own address only. Other files that it leads to are
      // put to options.mayShowFile.
      mayShowFile: (url) => this.#filesOfUser.has(fileAddressOf(url)) || options.mayShowFile(url),
      log,
    }
  }

  // ---- tabs

  /** Becomes the active tab. Its page goes on loading. */
  async createTab(url?: string | null): Promise<BrowserTabInfo> {
    // The number is taken before the wait, so two calls at the same time get different ids. The
    // promise settles when the tab exists, not when its page has loaded.
    const tab = await this.#openTab(`eb-tab-${++this.#lastTabNumber}`, url || outsideAddress(DEFAULT_START_PAGE))
    this.#activate(tab.id)
    this.#options.log(`Created tab ${tab.id} for agent "${this.agentName}"${url ? ` → ${url}` : ''}`)
    // Loading has only just begun, so the address that was asked for takes the place of the one in
    // tab.info.
    return { ...tab.info, ...(url && { url }) }
  }

  /**
   * Gives back a tab that has only begun to load, and a failing load is logged, not thrown.
   * createTab passes a new id, #reopenTabs the id of a tab that has ended.
   */
  async #openTab(id: string, url: string): Promise<BrowserTab> {
    const tab = await BrowserTab.open(id, this.#browser, this.#events)
    // destroy may have run while the tab was being opened. Without this the tab would land in the
    // emptied map and outlive its session.
    if (this.#isDestroyed) {
      void tab.close()
      throw new Error('The browser was closed.')
    }
    // Before the load begins, so that the first requests of the page are in the log, too.
    this.#logs.follow(tab)
    // Setting an id that the map has already keeps its position, so a tab that is opened again
    // stands where it stood before.
    this.#tabs.set(id, tab)
    // Not awaited on purpose: callers go on while the page loads. The catch also keeps a failed
    // load from becoming an unhandled rejection.
    tab.load(url).catch((error) => {
      if (!this.#isDestroyed) this.#options.log(`Tab ${id} failed to load ${url}: ${errorMessage(error)}`)
    })
    return tab
  }

  /** The last one stays, empty. Answers false for a tab that is not there. */
  async closeTab(tabId: string): Promise<boolean> {
    const tab = this.#tabs.get(tabId)
    if (!tab) return false
    if (this.#tabs.size === 1) {
      // The id stays the same here although the page goes, so what was known of its elements has
      // to be dropped by hand.
      this.#forgetTabs()
      await tab.load('about:blank').catch((error) => this.#options.log(`Tab ${tabId}: ${errorMessage(error)}`))
      await tab.refresh().catch(() => {}) // it is told with the next state
      return true
    }
    // Taken out of the map before it is closed, so that the closed event finds nothing left to do
    // for it.
    this.#tabs.delete(tabId)
    void tab.close()
    // The map held at least two tabs and has lost one, so there is a first entry to go to.
    if (tabId === this.#activeTabId) this.#activate([...this.#tabs.keys()][0]!)
    return true
  }

  /**
   * Switching to the tab that is already active still passes through #activate, so the agent's
   * element ids are forgotten then, too.
   */
  switchTab(tabId: string): boolean {
    if (!this.#tabs.has(tabId)) return false
    this.#activate(tabId)
    return true
  }

  /** Those that are not named keep their order behind the others. */
  reorderTabs(tabIds: string[]): void {
    // With the tabs a, b, c and the wish [c, x] the set is c, x, a, b. The unknown x is dropped
    // below, which leaves c, a, b. A tab that is named twice counts once, at its first place.
    const order = new Set([...tabIds, ...this.#tabs.keys()])
    this.#tabs = new Map([...order].flatMap((id) => (this.#tabs.has(id) ? [[id, this.#tabs.get(id)!]] : [])))
  }

  listTabs(): BrowserTabInfo[] {
    return [...this.#tabs.values()].map((tab) => tab.info)
  }

  get activeTabId(): string {
    return this.#activeTabId
  }

  /**
   * The id has to be in #tabs. It is set first, because #setFrameRates compares each tab with it
   * and the picture handler lets through only what comes from it.
   */
  #activate(tabId: string) {
    this.#activeTabId = tabId
    this.#forgetTabs()
    this.#setFrameRates()
    const tab = this.#tabs.get(tabId)!
    tab.bringToFront()
    const { latestFrame } = tab
    // A page that doesn't move may send no new picture for long, so the last one is shown at once.
    if (latestFrame) this.#options.onFrame(latestFrame)
  }

  #openTabForPopup(url: string) {
    // Nothing could be loaded from an empty or blank address, and a script address is meant for
    // the page that asks, not for a new tab.
    if (!url || /^(?:about:blank|javascript:)/.test(url)) return
    const now = Date.now()
    if (url === this.#lastPopup.url && now - this.#lastPopup.at < POPUP_REPEAT_MS) return
    // Where the tab can't be opened, that is logged here and `opened` still resolves, so
    // #actAndFollow can wait for it without handling that case.
    const opened = this.createTab(url).then(this.#options.onTabsChanged, (error) =>
      this.#options.log(`A tab that a page asked for was not opened: ${errorMessage(error)}`),
    )
    // Set without waiting for the tab, so that an action which ends meanwhile already sees that
    // one is on its way.
    this.#lastPopup = { url, at: now, opened }
  }

  /**
   * Stays connected with the page that has opened it, or no sign-in would ever get back there, nor what a form sends arrive here.
   * Once that page has been left, it comes to the front no more: what is just typed elsewhere would go to it.
   */
  #followWindow(page: AgentPage, opener: BrowserTab) {
    // Remembered now, since the window may get its address much later. A different documentId then
    // means that the page which opened it has been left.
    const { documentId } = opener
    // The callback uses `tab`, so it must not run before adopt has returned. Until it runs the
    // window is missing from #tabs, and so from every list.
    const tab = BrowserTab.adopt(`eb-tab-${++this.#lastTabNumber}`, page, opener, (url) => {
      this.#tabs.set(tab.id, tab)
      // The tab is listed all the same, but the agent or user stays where they are.
      if (this.activeTab !== opener || opener.documentId !== documentId) return this.#options.onTabsChanged()
      this.#activate(tab.id)
      // The tab is there already, so there is nothing to wait for. The entry lets #actAndFollow
      // tell the agent of it, and keeps a popup request for the same address from opening a second
      // tab.
      this.#lastPopup = { url, at: Date.now(), opened: Promise.resolve() }
      this.#options.onTabsChanged()
    })
    this.#logs.follow(tab)
    this.activeTab?.bringToFront() // many a window never gets an address, and the page behind it would stop painting
  }

  // ---- who watches and who drives

  get controlMode(): BrowserControlMode {
    return this.#controlMode
  }

  /**
   * Stops nothing by itself. An action that is under way learns of it when it next calls
   * expectControl, which reads the mode anew each time.
   */
  setControlMode(mode: BrowserControlMode): void {
    this.#controlMode = mode
    this.#options.log(`Control mode for agent "${this.agentName}" → ${mode}`)
  }

  describeTakeover(): string {
    return `User has taken control of the browser for agent "${this.agentId}". Wait for user to return control.`
  }

  /** Pictures are only taken while somebody watches, and only of the tab that is seen. */
  setWatched(isWatched: boolean): void {
    this.#isWatched = isWatched
    this.#setFrameRates()
  }

  #setFrameRates() {
    for (const tab of this.#tabs.values()) {
      // Goes over all tabs, not just the active one, so that the tab which was active before is
      // set back to 0.
      tab.setFrameRate(this.#isWatched && tab.id === this.#activeTabId ? WATCHED_FRAMES_PER_SECOND : 0)
    }
  }

  /** A JPEG of the active tab; null when it can't be had. */
  async capture(quality: number, width?: number): Promise<Buffer | null> {
    const tab = this.#tabs.get(this.#activeTabId)
    if (!tab || tab.isGone) return null
    // A page may go or fall silent while its picture is taken. The caller gets null then, as if
    // there were no tab.
    return tab.capture(quality, width).catch(() => null)
  }

  /** The picture that came after `time`, or a new one. */
  async captureSince(time: number, quality: number): Promise<Buffer | null> {
    const tab = this.#tabs.get(this.#activeTabId)
    // A picture that is recent enough is given as it came. `quality` counts only where a new one
    // has to be taken.
    return tab?.latestFrame && tab.latestFrameAt > time ? tab.latestFrame : this.capture(quality)
  }

  sendInputEvent(event: BrowserInputEvent): boolean {
    const tab = this.#tabs.get(this.#activeTabId)
    if (!tab || tab.isGone) return false
    // Pressing down is what counts as an act of the user. The mouseUp or char that follows belongs
    // to the same act.
    if (event.type === 'mouseDown' || event.type === 'keyDown') this.#notices.noteUserInput()
    this.#input.send(tab, event)
    return true
  }

  // ---- what it is like

  async getSessionState(): Promise<Omit<EmbeddedBrowserState, 'visible'>> {
    // Done before the others are refreshed, so that the state doesn't list tabs that have closed
    // themselves.
    this.#dropClosedTabs()
    // A page may have changed its title since.
    await Promise.all([...this.#tabs.values()].map((tab) => tab.refresh().catch(() => {})))
    const { agentId, agentName, activeTabId, controlMode } = this
    return { agentId, agentName, tabs: this.listTabs(), activeTabId, controlMode, notice: this.#notices.latest }
  }

  /**
   * Where the active tab is not in the list, as when there are no tabs at all, indexOf gives -1
   * and the index is saved as 0.
   */
  serialize(): SavedBrowser {
    const { agentId, agentName } = this
    return {
      agentId,
      agentName,
      tabs: [...this.#tabs.values()].map(({ url, title }) => ({ url, title })),
      activeTabIndex: Math.max(0, [...this.#tabs.keys()].indexOf(this.#activeTabId)),
      savedAt: Date.now(),
    }
  }

  async restore({ tabs, activeTabIndex }: Pick<SavedBrowser, 'tabs' | 'activeTabIndex'>): Promise<void> {
    // One after the other, because the order in which the tabs are added is their order in the
    // session. Each becomes active for a moment.
    for (const { url } of tabs) await this.createTab(url)
    // The position counts from the session's first tab, so it fits where the session had no tabs
    // before. If it is out of range, the tab opened last stays active.
    const active = this.listTabs()[activeTabIndex]
    if (active) this.#activate(active.id)
  }

  /** Its stored data stays. Waits for nothing, as at a quit. */
  destroy(): void {
    // Set before anything is closed, so that the closed handler and tabs that are still being
    // opened see it and leave the emptied map alone.
    this.#isDestroyed = true
    this.#tabs.clear()
    this.#activeTabId = ''
    this.#logs.clear()
    this.#forgetTabs()
    this.#browser.close()
    this.#options.log(`Session destroyed for agent "${this.agentName}"`)
  }

  // ---- navigation

  /** Says that the user opens the address here: any file may be shown then, but not what it leads to. */
  allowForUser(url: string): void {
    this.#filesOfUser.add(fileAddressOf(url))
  }

  navigate(url: string): Promise<BrowserToolResult> {
    return this.#act(async (work) => {
      this.#forgetPage()
      // The answer is thrown away on purpose: what was still untold belongs to the page that is
      // being left, and would otherwise be reported with the new one.
      this.#notices.takeUntold()
      const { wasReplaced } = await work.tab.load(url)
      return this.#arrive(work, ({ title, url: address }) => ({
        data: `Navigated${wasReplaced ? ' (redirected)' : ''} to: ${title} (${address})`,
      }))
    })
  }

  goBack(): Promise<BrowserToolResult> {
    return this.#step(-1, 'Cannot go back — no history', 'Went back to')
  }

  goForward(): Promise<BrowserToolResult> {
    return this.#step(1, 'Cannot go forward — no forward history', 'Went forward to')
  }

  /**
   * Shared by going back and forward; `step` is the distance in the tab's history. Without an
   * entry there nothing has moved, so the elements are forgotten only after the step was taken and
   * the agent's ids stay good on failure.
   */
  #step(step: -1 | 1, missing: string, done: string) {
    return this.#act(async (work) => {
      if (!(await work.tab.goTo(step))) return fail('invalid_input', { error: missing })
      this.#forgetPage()
      return this.#arrive(work, ({ title }) => ({ data: `${done}: ${title}` }))
    })
  }

  reload(): Promise<BrowserToolResult> {
    return this.#act(async (work) => {
      this.#forgetPage()
      await work.tab.reload()
      // The address is the same as before, so url_changed is false, while dom_epoch_changed is
      // still reported as true: the document is a new one.
      return this.#arrive(work, ({ title }) => ({ data: `Reloaded: ${title}` }), false)
    })
  }

  /**
   * The common end of navigate, goBack, goForward and reload. The order matters: title and address
   * are refreshed only after the page has loaded and settled, and `tell` runs after that, so that
   * its sentence names the page that really came.
   */
  async #arrive({ tab, epoch }: PageWork, tell: (tab: BrowserTab) => { data: string }, url_changed = true) {
    await tab.waitForLoad()
    const { duration_ms } = await waitForPageSettle(tab)
    await epoch.sample(tab)
    await tab.refresh()
    // A page can crash while it is waited for. Without this the agent would be told of a success
    // on a page that it can't use.
    if (!tab.isUsable) return fail('internal_error', { error: 'The page has crashed, or was closed meanwhile.' })
    return ok({
      ...tell(tab),
      ...this.#whereItIs(tab),
      observed_change: { url_changed, dom_epoch_changed: true, new_url: tab.url },
      debug: { settle_duration_ms: duration_ms },
    })
  }

  // ---- what the agent does in the page

  click(id: string, judgedIn?: string): Promise<BrowserToolResult> {
    return this.#actAndFollow((work) => click(work, id, judgedIn))
  }

  type(id: string, text: string, options?: Parameters<typeof type>[3]): Promise<BrowserToolResult> {
    return this.#actAndFollow((work) => type(work, id, text, options))
  }

  press(key: string, judgedIn?: string): Promise<BrowserToolResult> {
    return this.#actAndFollow((work) => press(work, key, judgedIn))
  }

  scroll(direction: string, amount?: number): Promise<BrowserToolResult> {
    // Goes through #act alone: tabs, questions and announcements that scrolling brings about are
    // not added to the answer.
    return this.#act((work) => scroll(work, direction, amount))
  }

  /** What the page has asked over the agent's last action, and was answered no. */
  get declinedQuestion(): string {
    return this.#notices.declinedQuestion
  }

  /** Questions of the page are answered with yes meanwhile: the user has allowed what is done. */
  async whileAllowed<Value>(work: () => Promise<Value>): Promise<Value> {
    // The tab is fixed at the start. If another becomes active while the work runs, its questions
    // are not answered with yes.
    this.#confirmingTabId = this.#activeTabId
    try {
      return await work()
    } finally {
      // Also when the work has failed, or the permission would outlast what the user allowed.
      this.#confirmingTabId = ''
    }
  }

  // ---- what the agent sees

  getState(includeScreenshot = false, numbering: Numbering = 'new'): Promise<BrowserToolResult> {
    return this.#act(async (work) => {
      const { tab } = work
      // Kept to tell below whether the failure belongs to the page that is still there.
      const { documentId } = tab
      // A function and not a picture, since both ways of reading take it after the page has been
      // read, and the second way may be tried after the first has failed.
      const showPage = async () => {
        if (!includeScreenshot) return undefined
        const picture = await captureTab(tab)
        if (picture.exceeded_budget) {
          this.#options.log(`get_state screenshot exceeds token budget at ladder floor ${describeOverrun(picture)}`)
        }
        return picture
      }
      if (!this.#readsWithoutTree) {
        try {
          return await this.#readState(work, numbering, showPage)
        } catch (error) {
          // Neither a silent page nor a closed tab says anything against the tree, so these errors
          // go on to #act and the other way of reading is not tried.
          if (error instanceof PageTimeoutError || tab.isGone) throw error
          this.#options.log(
            `getState AX path failed (${errorMessage(error)}); falling back to legacy extractor until the page is left`,
          )
          this.#readsWithoutTree = tab.documentId === documentId // another page may have come meanwhile
        }
      }
      const state = await readLegacyState(tab)
      const picture = await showPage()
      // JSON.stringify leaves out what is undefined, so without a picture the key is missing
      // altogether.
      const data = JSON.stringify({ ...state, screenshot: picture?.dataUrl })
      const result = ok({ data, pageTitle: tab.title, pageUrl: tab.url })
      return picture ? { ...result, compression_applied: picture.applied } : result
    })
  }

  /**
   * Reads the page through its accessibility tree. What it throws makes getState fall back on the
   * other extractor, except for a timeout or a closed tab. The moments taken between the steps
   * become the durations under debug.
   */
  async #readState(
    work: PageWork,
    numbering: Numbering,
    showPage: () => Promise<Awaited<ReturnType<typeof captureTab>> | undefined>,
  ): Promise<BrowserToolResult> {
    const { tab, targets, epoch } = work
    const start = performance.now()
    await epoch.sample(tab)
    const viewport = await tab.getViewport()
    const tree = await readPageTree(tab)
    const read = performance.now()
    // Fills `targets` as well, which is how ids and numbers in this list can be used by later
    // actions.
    const elements = await listElements(tab, tree, viewport, targets, numbering)
    const filtered = performance.now()
    // Before the state is put together, so that title and address are those of the page that was
    // just read.
    await tab.refresh()
    const picture = await showPage()
    const state: PageStateSnapshot = {
      url: tab.url,
      title: tab.title,
      viewport: { width: viewport.vw, height: viewport.vh },
      scroll: { x: viewport.sx, y: viewport.sy },
      elements,
      ...(elements.length === MAX_ELEMENTS && { note: MORE_ELEMENTS }),
      ...(picture && { screenshot: picture.dataUrl }),
    }
    // The hint is left out together with vision.
    const hint = isSwitchedOn('TARVIO_DISABLE_VISION') ? undefined : await detectEscalationHint(tab, elements.length)
    // Taken here so that the picture and the hint count only towards the total duration, not
    // towards serialization.
    const serializing = performance.now()
    const data = JSON.stringify(state)
    const end = performance.now()
    const result = ok({
      data,
      ...this.#whereItIs(tab),
      ...(!isSwitchedOn('TARVIO_DISABLE_TIMING') && {
        debug: {
          ax_snapshot_duration_ms: Math.round(read - start),
          ax_filter_duration_ms: Math.round(filtered - read),
          serialization_duration_ms: Math.round(end - serializing),
          total_duration_ms: Math.round(end - start),
        },
      }),
    })
    return {
      ...result,
      ...(hint && { escalation_hint: hint }),
      ...(picture && { compression_applied: picture.applied }),
    }
  }

  screenshot(): Promise<BrowserToolResult> {
    return this.#act(async ({ tab }) => {
      const picture = await captureTab(tab)
      if (picture.exceeded_budget) {
        this.#options.log(`screenshot exceeds token budget even at ladder floor ${describeOverrun(picture)}`)
      }
      const result = ok({ data: picture.dataUrl, ...this.#whereItIs(tab) })
      return { ...result, compression_applied: picture.applied }
    })
  }

  /** Draws numbers on the elements that fit the description best. The agent's own numbers stay as they are. */
  screenshotAndGround(description: string, limit?: number, numbering: Numbering = 'continue') {
    return this.#act(async ({ tab, targets }) => {
      if (isSwitchedOn('TARVIO_DISABLE_VISION')) {
        return fail('invalid_input', { error: 'eb_screenshot_and_ground disabled via TARVIO_DISABLE_VISION=1' })
      }
      const viewport = await tab.getViewport()
      // Elements that are numbered already are used again, so that a label in the picture means
      // the same as in the state the agent has seen.
      let entries = targets.listPlaces()
      // The page is read where nothing has been listed yet, or where the caller wants no
      // numbering.
      if (numbering === 'none' || entries.length === 0) {
        const elements = await listElements(tab, await readPageTree(tab), viewport, targets, numbering)
        entries = elements.flatMap(({ id, interactive_index }) => {
          const entry = targets.placeOf(id)
          // An element whose place is not known can't be drawn on, so it is left out, and isn't
          // counted in total_elements either.
          return entry ? [{ id, interactive_index, entry }] : []
        })
      }
      const query = description.trim()
      const { candidates, matched_by } = rankGroundingCandidates(entries, query, limit)
      try {
        if (candidates.length > 0) {
          const items = candidates.map(({ label_index, bbox }) => ({ label_index, bbox }))
          await tab.evaluate(`(${GROUNDING_OVERLAY_SCRIPT})(${JSON.stringify(items)})`)
          // The first callback runs before the numbers are painted, the second one a frame later.
          // Without this wait the picture could be taken too early to show them.
          await tab.evaluate('new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)))')
        }
        const picture = await captureTab(tab)
        if (picture.exceeded_budget) {
          this.#options.log(`screenshot_and_ground exceeds token budget at ladder floor ${describeOverrun(picture)}`)
        }
        const hint = await detectEscalationHint(tab, entries.length)
        const withHint = hint && { escalation_hint: hint }
        const result = ok({
          data: {
            screenshot: picture.dataUrl,
            candidates,
            viewport: { width: viewport.vw, height: viewport.vh },
            total_elements: entries.length,
            query,
            matched_by,
            ...(!isSwitchedOn('TARVIO_DISABLE_GROUNDING_CONFIDENCE') && {
              confidence: isGroundingAmbiguous(candidates),
            }),
            ...withHint,
          },
          ...this.#whereItIs(tab),
          ...(candidates[0] && { target_fingerprint: candidates[0].fingerprint }),
        })
        return { ...result, ...withHint, compression_applied: picture.applied }
      } finally {
        // In a finally, since the numbers would stay in the page for the user and for later
        // pictures if taking this one failed.
        if (candidates.length > 0) await tab.evaluate(GROUNDING_OVERLAY_CLEAR_SCRIPT).catch(() => {}) // the page has gone
      }
    })
  }

  /** In the active tab, unless another is named. */
  async evaluate(code: string, awaitPromise: boolean, tabId?: string): Promise<BrowserToolResult> {
    // Checked before #act, so a wrong id fails at once and doesn't lead to work in the active tab
    // instead.
    if (tabId && !this.#tabs.has(tabId)) return fail('internal_error', { error: `Tab ${tabId} not found.` })
    return this.#act(({ tab }) => evaluateCode(tabId ? this.#tabs.get(tabId)! : tab, code, awaitPromise))
  }

  /** The visible text of the active page, with that of its frames at the end. */
  async readText(): Promise<{ text: string; url: string; title: string }> {
    // Not wrapped in #act: what goes wrong here is thrown to the caller, not turned into a failed
    // result.
    const { tab } = await this.#startWork()
    const read = (document: number) => tab.callOn(document, 'function () { return this.body?.innerText ?? "" }')
    const [page, ...frames] = await tab.pageFrames.listDocuments()
    // The first document is the page itself, and its failure counts. A frame that can't be read
    // adds an empty text, which is filtered out below and leaves no gap.
    const texts = await Promise.all([read(page!), ...frames.map((frame) => read(frame).catch(() => ''))])
    await tab.refresh()
    return { text: texts.filter(Boolean).join('\n\n'), url: tab.url, title: tab.title }
  }

  /** Two of them tell whether the page has changed. */
  async measurePage(): Promise<{ url: string; bodyHashLen: number }> {
    const tab = this.activeTab
    if (!tab) return { url: '', bodyHashLen: 0 }
    // A count of characters, not a hash: "Read 1" turning into "Read 2" gives the same number. A
    // page without a body and one that doesn't answer both give 0.
    const length = await tab.evaluate('document.body ? document.body.innerHTML.length : 0').catch(() => 0)
    await tab.refresh().catch(() => {})
    return { url: tab.url, bodyHashLen: Number(length) || 0 }
  }

  readNetworkLog(filter: Record<string, unknown>): BrowserToolResult {
    return this.#logs.readNetworkLog(filter)
  }

  readConsoleLog(filter: Record<string, unknown>): BrowserToolResult {
    return this.#logs.readConsoleLog(filter)
  }

  // ---- elements that are named

  idOf(interactiveIndex: number): string | null {
    return this.#targets.idOf(interactiveIndex)
  }

  fingerprintOf(id: string): ElementFingerprint | null {
    return this.#targets.fingerprintOf(id)
  }

  async describeTarget(id: string): Promise<ConfirmationTarget | null> {
    const tab = this.activeTab
    // Gives null without asking the targets when there is no active tab or its page is gone.
    return tab && this.#targets.describe(tab, id)
  }

  async describeFocusedTarget(): Promise<ConfirmationTarget | null> {
    const tab = this.activeTab
    return tab && describeFocusedTarget(tab)
  }

  /** null while its page is gone. */
  get activeTab(): BrowserTab | null {
    const tab = this.#tabs.get(this.#activeTabId)
    return tab && !tab.isGone ? tab : null
  }

  // ---- shared by them

  async #act(run: (work: PageWork) => Promise<BrowserToolResult>): Promise<BrowserToolResult> {
    try {
      if (!this.#activeTabId) return fail('internal_error', { error: 'No active tab' })
      // The await is needed: without it a rejection would pass by the catch below and reach the
      // caller as an exception.
      return await run(await this.#startWork())
    } catch (error) {
      return fail(reasonOf(error), { error: errorMessage(error) })
    }
  }

  /**
   * What is done in a page may open another in a new tab, or have the page ask something. The agent is told, or it would think that
   * nothing has happened, or that all went well.
   */
  async #actAndFollow(run: (work: PageWork) => Promise<BrowserToolResult>): Promise<BrowserToolResult> {
    // Taken before the action, to be compared with the entry that stands there afterwards.
    const earlier = this.#lastPopup
    const { activeTab } = this
    // Has to come before the action, so that what the page asks during it is counted as belonging
    // to it.
    this.#notices.beginAction()
    const done = await this.#act(async (work) => {
      // What the page announced before the action is read first, as only the difference afterwards
      // is news. With "Open" before and "Sold out" after, the agent is told "Sold out".
      const known = await readAnnouncements(work.tab)
      const result = await run(work).catch(tellDoubt)
      // After a failure nothing further is read from the page, and the notices stay untold.
      if (!result.success) return result
      const focused = await findFocused(work.tab).catch(() => null) // another page has come meanwhile
      // Looks at the element that has the focus after the action. A text that comes back is passed
      // on as a notice, such as that the browser does not take what stands in a field.
      const refusal = focused && (await work.tab.callOn(focused, REFUSED_FIELD_SCRIPT).catch(() => ''))
      if (refusal) this.#notices.note(String(refusal))
      const said = (await readAnnouncements(work.tab))
        .filter((text) => !known.includes(text))
        .slice(0, MAX_ANNOUNCEMENTS)
      return {
        ...result,
        data: [result.data, ...said.map((text) => `The page says: ${JSON.stringify(text)}`)].join('\n'),
      }
    })
    // The notices are taken only with a success. They stand on lines of their own, after the
    // announcements of the page.
    const result = done.success ? { ...done, data: [done.data, ...this.#notices.takeUntold()].join('\n') } : done
    const { url, opened } = this.#lastPopup
    if (this.#lastPopup === earlier || !result.success) return result
    // The tab may still be opening. Title and active tab are right only after that.
    await opened
    if (this.activeTab === activeTab) return result // it has closed itself, as for a download
    const { observed_change: change } = result
    return {
      ...result,
      data: `${result.data} (opened ${url} in a new tab, which is now the active one)`,
      pageTitle: this.activeTab?.title ?? '',
      pageUrl: url,
      ...(change && { observed_change: { ...change, url_changed: true, new_url: url } }),
    }
  }

  /** Where no other tab is left, it stays as an empty one. */
  #dropClosedTabs() {
    // Tells apart tabs that closed themselves from tabs that are gone because the browser ended.
    // The first kind is removed, the second stays in the map for bringBack.
    const tabs = [...this.#tabs.values()]
    const closed = tabs.filter(({ hasClosedItself }) => hasClosedItself)
    const open = tabs.filter(({ isGone }) => !isGone)
    // A tab that closes itself, as after a sign-in, should lead back to the page that opened it.
    // Where that one is no longer open, the first open tab is taken.
    const other = open.find((tab) => tab === this.#tabs.get(this.#activeTabId)?.opener) ?? open[0]
    // The only tab has closed itself. Its address is forgotten, so #reopenTabs finds none and
    // opens about:blank in its place, not the page that would close itself again.
    if (!other && tabs.length === 1) closed[0]?.forgetAddress()
    if (!other) return // the browser itself has ended
    for (const { id } of closed) this.#tabs.delete(id)
    if (!this.#tabs.has(this.#activeTabId)) this.#activate(other.id)
  }

  /** Opens the tabs again where the browser itself has ended. */
  async bringBack(): Promise<void> {
    this.#dropClosedTabs()
    // Nothing is opened again as long as the active tab is alive, or where there is none.
    if (!this.#tabs.get(this.#activeTabId)?.isGone) return
    // Cleared when the work is done, also after a failure, so that the next call can try once
    // more.
    this.#reopening ??= this.#reopenTabs().finally(() => {
      this.#reopening = null
    })
    await this.#reopening
  }

  /**
   * The way into a page, for #act as for readText. The control mode is not checked here, so
   * reading stays possible while the user drives. Actions have to call expectControl themselves,
   * and can do so again after each wait.
   */
  async #startWork(): Promise<PageWork> {
    await this.bringBack()
    const tab = this.#tabs.get(this.#activeTabId)
    if (!tab) throw new Error('No active tab')
    const expectControl = () => {
      if (this.#controlMode === 'user') throw new Error(this.describeTakeover())
    }
    return { tab, targets: this.#targets, epoch: this.#epoch, log: this.#options.log, expectControl }
  }

  async #reopenTabs() {
    // Collected before the loop, which puts new tabs into the same map under the same ids.
    const gone = [...this.#tabs.values()].filter(({ isGone }) => isGone)
    this.#options.log(`Opening ${gone.length} tabs of agent "${this.agentName}" again`)
    this.#forgetTabs()
    for (const { id, url } of gone) {
      const tab = await this.#openTab(id, url || 'about:blank')
      // The caller is about to work in the active tab, so only that one is waited for. The others
      // go on loading.
      if (id === this.#activeTabId) await tab.waitForLoad()
    }
    // The tabs are new objects, so the rate that their predecessors had has to be set again.
    this.#setFrameRates()
  }

  #whereItIs({ title, url }: BrowserTab) {
    return { pageTitle: title, pageUrl: url, dom_epoch: this.#epoch.value }
  }

  /**
   * To be called whenever the active tab shows another page. It also lets the accessibility tree
   * be tried again, since its failure counted for the page before only.
   */
  #forgetPage() {
    this.#targets.forgetPage()
    this.#epoch.forgetPage()
    this.#readsWithoutTree = false
  }

  /**
   * For a change of tab, not just of page: here everything the targets know is dropped. After
   * #forgetPage alone, an id can still be matched with an element of the same form when the page
   * is loaded again.
   */
  #forgetTabs() {
    this.#forgetPage()
    this.#targets.forgetAll()
  }
}

/** Where what its pages store is kept. */
export function partitionOf(agentId: string, orgId: string | null): string {
  // For the agent "ada" without an organisation this gives "persist:org-default-org-agent-ada"; an
  // empty orgId counts as none. Stored logins hang on this exact form: after a change to it,
  // agents would start with an empty store.
  return `persist:org-${orgId || 'default-org'}-agent-${agentId}`
}

async function readAnnouncements(tab: BrowserTab): Promise<string[]> {
  const found = await tab.evaluate(ANNOUNCEMENTS_SCRIPT, {}, ANNOUNCEMENTS_TIMEOUT_MS).catch(() => []) // it is busy, or left
  // The answer comes out of the page, so its shape can't be relied on: what is no list counts as
  // empty, and what is no text is dropped.
  return Array.isArray(found) ? found.filter(isText) : []
}

/** The page has fallen silent over it, and may have sent an order before: to be told to try again would double that. */
function tellDoubt(error: unknown): BrowserToolResult {
  // Other errors go on to #act, which names their reason. Only silence leaves open whether the
  // action took place.
  if (!(error instanceof PageTimeoutError)) throw error
  return fail('timeout', {
    error: `${error.message}. ${MAY_BE_DONE}`,
    retryable: false,
    suggested_recovery: ['requery_state'],
  })
}

/**
 * Gives what #act has caught a reason that the agent can act on. Whatever is not known here counts
 * as an internal error.
 */
function reasonOf(error: unknown): FailureReason {
  if (error instanceof PageLeftError) return 'stale_target'
  if (error instanceof DownloadError) return 'unexpected_download'
  return error instanceof PageTimeoutError ? 'timeout' : 'internal_error'
}
