/**
 * Every action of an agent in its browser passes through here: who may act now, what the user has to allow, and what is kept of
 * it.
 */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { cutText } from '../../cut-text.ts'
import type { OrganisationMemories } from '../../memory/index.ts'
import { parseJson } from '../../parse-json.ts'
import { type BrowserToolResult, fail, ok } from './action-result.ts'
import { pause, runBatch } from './browser-batch.ts'
import type { BrowserRecordings } from './browser-recordings.ts'
import type { ConfirmationGate } from './confirmation-gate.ts'
import { attachDomainMemory, learnDomainPatterns } from './domain-memory.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { BrowsingAgent } from './embedded-browser-manager.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import { EscalationLedger } from './escalation-ledger.ts'
import { pressesFocused } from './keys.ts'
import type { PageQuestions } from './page-questions.ts'
import { SilentFailures } from './silent-failures.ts'
import { isSwitchedOn } from './switches.ts'
import { type ActionOutcome, type Params, resolveTargetId, TargetedActions } from './targeted-actions.ts'

/** These only look; they are answered also while the user has control. */
const LOOKING = ['get_state', 'extract_text', 'session_info', 'screenshot', 'list_tabs', 'wait']
/**
 * These need no open browser: #openPage calls createBrowser first. They are also the actions after
 * which #tellOfDomain runs.
 */
const OPENING = ['open', 'navigate', 'new_tab']
/**
 * Stands in for an organisation id that is missing or empty, both when patterns are learned and
 * when they are looked up, so that the two meet under the same id.
 */
const DEFAULT_ORG_ID = 'default-org'
const MAX_TEXT_LENGTH = 10_240

/** The agents' browsers, as far as actions change them. */
export interface ActingBrowsers {
  getSession(agentId: string): EmbeddedBrowserSession | null
  createBrowser(agentId: string, agentName: string): Promise<EmbeddedBrowserSession>
  destroyBrowser(agentId: string): void
  /** After the agent has opened, closed or left a page. */
  keepState(agentId: string): void
}

type Dependencies = {
  browsers: ActingBrowsers
  gate: ConfirmationGate
  recordings: BrowserRecordings
  pageQuestions: PageQuestions
  organisationMemories: Pick<OrganisationMemories, 'memoryService'>
  locateAgentDir: (agentId: string) => string
  getAgentConfig: (agentId: string) => BrowsingAgent | undefined
  broadcastToWindows: PushToPages
}
type AgentAction = { agentId: string; agentName: string; action: string; params: Params }
/**
 * What #run hands to #execute. The target is needed for the recording, and the warning is moved
 * onto the result there.
 */
type DoneAction = ActionOutcome & { target?: ConfirmationTarget | null; legacy_warning?: string }
/** Needs a browser that is open. */
type Handler = (session: EmbeddedBrowserSession, params: Params) => Promise<BrowserToolResult> | BrowserToolResult

/**
 * A call waits in its agent's queue, then #execute checks who has control, lets #run find the
 * right method, and afterwards records the outcome. Queue, ledger and last domain are kept per
 * agent id, so agents don't hold each other up.
 */
export class BrowserActions {
  readonly #dependencies: Dependencies
  readonly #targeted: TargetedActions
  readonly #silentFailures: SilentFailures
  readonly #ledgers = new Map<string, EscalationLedger>()
  /**
   * What attachDomainMemory returned for the last page opened in this run; it is handed back to it
   * at the next opening.
   */
  readonly #lastDomains = new Map<string, string | undefined>()
  /**
   * The object matters as well as the promise in it: a waiting action runs only while its own
   * queue object is still the one in the map.
   */
  readonly #queues = new Map<string, { last: Promise<unknown> }>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#targeted = new TargetedActions(dependencies.gate)
    this.#silentFailures = new SilentFailures(dependencies)
  }

  // ---- runs

  beginRun(agentId: string): void {
    // The ledger itself outlives the run; it is only told that a new one begins, and entriesOfRun
    // is read from it at the end.
    this.#ledgerOf(agentId).beginRun()
    this.#lastDomains.delete(agentId)
  }

  /**
   * The stated success is noted in any case. Learning from it also needs the switch and a ledger.
   */
  recordSuccessfulTaskCompletion(agentId: string, orgId: string, taskId: string, task: string): void {
    this.#silentFailures.noteSuccessfulOutcome({
      agentId,
      taskId,
      statedOutcome: `Agent reported successful completion for task: ${task}`,
    })
    // Read from the map and not through #ledgerOf, which would make an empty ledger for an agent
    // that has none.
    const ledger = this.#ledgers.get(agentId)
    if (!ledger || !isSwitchedOn('TARVIO_ENABLE_DOMAIN_MEMORY')) return
    const { memoryService } = this.#dependencies.organisationMemories
    learnDomainPatterns(memoryService, { orgId: orgId || DEFAULT_ORG_ID, task, taskId, entries: ledger.entriesOfRun })
  }

  /** What it still waits for is refused: the agent may be deleted, or its account be left. */
  forgetAgent(agentId: string): void {
    // This is what refuses the waiting actions: they no longer find their queue in the map. An
    // action already under way isn't stopped by it.
    this.#queues.delete(agentId)
    this.#ledgers.delete(agentId)
    this.#lastDomains.delete(agentId)
  }

  // ---- one action

  /** One after the other: models ask for several at once, and what is typed would end up in each other's fields. */
  executeToolAction(agentId: string, agentName: string, action: string, params: Params): Promise<BrowserToolResult> {
    // With click, extract and scroll asked for at once, extract starts after click, and so does
    // scroll: extract doesn't become the last of the queue, so nothing waits for its answer.
    const queue = this.#queues.get(agentId) ?? { last: Promise.resolve() }
    this.#queues.set(agentId, queue)
    // The promise waited for has its failure caught before it is stored, so one action that throws
    // doesn't keep the next from running. The check is made when the turn comes, not when the
    // action is asked for.
    const result = queue.last.then(() =>
      this.#queues.get(agentId) === queue
        ? this.#execute({ agentId, agentName, action, params })
        : fail('internal_error', { error: 'The browser was closed meanwhile.' }),
    )
    // A model may take minutes to answer a question; it has read the page by then.
    if (action !== 'extract') queue.last = result.catch(() => {}) // whoever asked for it is told
    // The uncaught promise, so that the caller still learns of a failure.
    return result
  }

  /**
   * Also called for each step of a batch, so steps are checked, recorded and entered in the ledger
   * like single actions; the batch itself gets a ledger entry too.
   */
  async #execute(agentAction: AgentAction): Promise<BrowserToolResult> {
    const { agentId, action, params } = agentAction
    const { browsers, recordings } = this.#dependencies
    // A function, because control can change while the action runs; it is asked before and after.
    // Without a session nobody has taken over, so opening a page isn't refused.
    const isTakenOver = () => browsers.getSession(agentId)?.controlMode === 'user' && !LOOKING.includes(action)
    if (isTakenOver()) return fail('internal_error', { error: browsers.getSession(agentId)!.describeTakeover() })
    const start = performance.now()
    const done = await this.#run(agentAction)
    const { result, legacy_warning, target = null } = done
    // The user may have taken over halfway. A failure then goes back without being entered in the
    // ledger, while a success is still recorded and counted.
    if (isTakenOver() && !result.success) return result // no failure of the element
    if (!isSwitchedOn('TARVIO_DISABLE_TIMING')) {
      // Includes the time spent waiting for a confirmation; for a batch, the time of all its
      // steps.
      result.debug = { ...result.debug, dispatch_duration_ms: Math.round(performance.now() - start) }
    }
    if (legacy_warning) result.legacy_warning = legacy_warning

    // Fetched only now: an opening action may just have created the session, and after close there
    // is none, so close isn't recorded.
    const session = browsers.getSession(agentId)
    // Not awaited, so the agent's answer doesn't wait for the picture and the disk. Which actions
    // are worth keeping is decided there.
    if (session) void recordings.appendRecordingEntry({ session, action, params, result, target })
    if (OPENING.includes(action)) this.#tellOfDomain(agentId, result, params)
    const ledger = this.#ledgerOf(agentId)
    // What the targeted action reports comes first; the fingerprint on the result is used only
    // where that is undefined.
    const { fingerprint = result.target_fingerprint, strategy } = done
    ledger.recordActionOutcome({
      tool: action,
      result,
      ...(fingerprint && { fingerprint }),
      ...(strategy && { strategy }),
    })
    // Asked for after this outcome has been entered, so that the summary can take it into account.
    result.recent_actions_summary = ledger.escalationSummary()
    return result
  }

  /**
   * Closing and opening come first because they work without a session. The others get a session
   * that may be null and answer for that themselves.
   */
  async #run(agentAction: AgentAction): Promise<DoneAction> {
    const { agentId, action, params } = agentAction
    const { browsers } = this.#dependencies
    if (action === 'close') {
      browsers.destroyBrowser(agentId)
      return { result: { success: true, data: 'Browser closed.' } }
    }
    if (OPENING.includes(action)) return { result: await this.#openPage(agentAction) }
    const session = browsers.getSession(agentId)
    if (action === 'click' || action === 'type') return this.#actOnElement(agentAction, action, session)
    if (action === 'batch') return { result: await this.#runBatch(agentAction, session) }
    if (action === 'press') return this.#press(agentAction, session)
    // The name comes from the model. Without hasOwn, a name like "toString" would find a function
    // inherited from Object.prototype and call it.
    const handler = Object.hasOwn(this.#handlers, action) ? this.#handlers[action] : undefined
    if (!handler) return { result: { success: false, error: `Unknown action: ${action}` } }
    // An unknown action has been answered by now, even without a browser; only known ones are told
    // that the browser is missing.
    return { result: session ? await handler(session, params) : noBrowser(agentId) }
  }

  /**
   * Called only with an open session. The params are unchecked, so each handler turns wrong types
   * into a default, or into undefined for the session to deal with.
   */
  readonly #handlers: Record<string, Handler> = {
    back: (session) => session.goBack(),
    forward: (session) => session.goForward(),
    scroll: (session, { direction, amount }) => session.scroll(textOr(direction, 'down'), numberOf(amount)),
    screenshot: (session) => session.screenshot(),
    screenshot_and_ground(session, { description, max_candidates }) {
      const query = textOr(description, '').trim()
      return query
        ? session.screenshotAndGround(query, numberOf(max_candidates))
        : fail('invalid_input', { error: 'eb_screenshot_and_ground requires a non-empty description.' })
    },
    eval: (session, { code, await_promise, tab_id }) =>
      session.evaluate(textOr(code, ''), await_promise === true, textOr(tab_id, '') || undefined),
    network_log: (session, params) => session.readNetworkLog(params),
    console_log: (session, params) => session.readConsoleLog(params),
    get_state: (session, { include_screenshot }) => session.getState(include_screenshot === true),
    async extract_text(session, { include_screenshot, skip }) {
      // Missing or unreadable values become 0. A negative number also leads to the first reading
      // below, with the page's state.
      const from = Number(skip) || 0
      // Reading on gives the text alone, without state or screenshot. The page is read anew each
      // time.
      if (from > 0) return ok({ data: showPart((await session.readText()).text, from) })
      const result = await session.getState(include_screenshot === true)
      if (!result.success) return result
      const { text } = await session.readText()
      // getState gives its data as JSON text, so it is parsed, given the text as one more field,
      // and written as JSON again.
      const state = parseJson(String(result.data)) as object
      return { ...result, data: JSON.stringify({ ...state, text: showPart(text) }) }
    },
    session_info: (session, { include_screenshot }) => session.getState(include_screenshot === true),
    extract: (session, { question }) => this.#dependencies.pageQuestions.ask(session, textOr(question, '')),
    wait: (_session, { ms }) => pause(ms),
    async list_tabs(session) {
      const { tabs, activeTabId } = await session.getSessionState()
      // Numbers start at 1, as tabIndex does in focus_tab and close_tab. An active second tab
      // gives a line beginning with "* [2]".
      const lines = tabs.map(({ id, title, url }, place) => {
        const mark = id === activeTabId ? '*' : '-'
        return `${mark} [${place + 1}] ${id}: ${title} — ${url}`
      })
      return ok({ data: lines.join('\n') || 'No tabs open.' })
    },
    focus_tab: (session, { tabIndex }) => {
      // Without an index the first tab is meant. 0, a fraction or something unreadable finds no
      // tab in the list and is refused.
      const number = Number(tabIndex ?? 1)
      const tabs = session.listTabs()
      const tab = tabs[number - 1]
      if (!tab) return fail('invalid_input', { error: `Tab index ${number} out of range (1-${tabs.length}).` })
      session.switchTab(tab.id)
      this.#dependencies.browsers.keepState(session.agentId)
      return ok({ data: `Switched to tab ${number}: ${tab.title}`, pageTitle: tab.title, pageUrl: tab.url })
    },
    close_tab: async (session, { tabIndex }) => {
      const tabs = session.listTabs()
      const active = tabs.findIndex(({ id }) => id === session.activeTabId)
      // Unlike focus_tab, a missing index means the active tab. If no tab is active, findIndex
      // gives -1, no tab is found, and the answer is a failure.
      const place = tabIndex === undefined || tabIndex === null ? active : Number(tabIndex) - 1
      const tab = tabs[place]
      if (!tab) return { success: false, error: `Tab index ${place + 1} not found` }
      // Awaited, so that the state is kept after the tab has gone.
      await session.closeTab(tab.id)
      this.#dependencies.browsers.keepState(session.agentId)
      return { success: true, data: `Closed tab ${place + 1}` }
    },
  }

  async #openPage({ agentId, agentName, action, params }: AgentAction): Promise<BrowserToolResult> {
    const { browsers } = this.#dependencies
    // Outside the try: if no browser comes about, there is no state to keep.
    const session = await browsers.createBrowser(agentId, agentName)
    try {
      // The await is needed inside the try: without it, finally would keep the state while the
      // page is still loading.
      if (action !== 'new_tab') return await session.navigate(textOr(params['url'], '') || 'about:blank')
      const url = textOr(params['url'], '')
      const tab = await session.createTab(url)
      const place = `${url && ` at ${url}`}${params['background'] === true ? ' (background)' : ''}`
      return ok({ data: `Opened new tab${place} (${tab.id})`, pageTitle: tab.title, pageUrl: tab.url })
    } finally {
      // Also after a navigation that failed or threw, since the browser exists by then.
      browsers.keepState(agentId)
    }
  }

  async #actOnElement(
    { agentId, params }: AgentAction,
    action: 'click' | 'type',
    session: EmbeddedBrowserSession | null,
  ): Promise<DoneAction> {
    // Comes before the check for a session, so a call without a usable target is told of that
    // first.
    const named = resolveTargetId(session, params)
    if (!named.ok) return { result: named.error }
    if (!session) return { result: noBrowser(agentId) }
    const { id, legacy_warning } = named
    // Before anything is typed: afterwards the field may be gone.
    const target = await session.describeTarget(id)
    const ledger = this.#ledgerOf(agentId)
    // The one description of the target serves the watch, the dispatch and, by way of the returned
    // outcome, the masking of passwords in the recording.
    const outcome = await this.#silentFailures.watch({ session, action, params, target }, () =>
      this.#targeted.dispatch({ session, ledger, action, id, params, target }),
    )
    return { ...outcome, target, ...(legacy_warning && { legacy_warning }) }
  }

  async #press({ agentId, params }: AgentAction, session: EmbeddedBrowserSession | null): Promise<DoneAction> {
    if (!session) return { result: noBrowser(agentId) }
    const key = textOr(params['key'], 'Enter')
    // Falsy for keys that don't set off the focused element; those are pressed without a question.
    const pressed = pressesFocused(key)
    if (!pressed) return { result: await session.press(key) }
    // Read before the element is described and the user is asked, as both take time; press passes
    // it on to name the document that was judged.
    const judgedIn = session.activeTab?.documentId ?? ''
    const press = () => session.press(key, judgedIn)
    const target = await session.describeFocusedTarget()
    // In a text field, a space is only a space.
    const isButton = target?.role === 'button' || target?.tagName === 'button' || target?.isSubmitControl === true
    // A space in a textarea is pressed at once; on a button it goes through the gate, as Enter
    // does on whatever is focused.
    if (pressed === 'space' && !isButton) return { result: await press() }
    const action = { session, action: 'press', params, target }
    const { gate } = this.#dependencies
    return this.#silentFailures.watch(action, async () => ({
      result: await gate.guard(session, 'press_enter', target, press),
    }))
  }

  async #runBatch({ agentId, agentName, params }: AgentAction, session: EmbeddedBrowserSession | null) {
    // Straight to #execute: the batch holds the agent's queue, so a step sent through
    // executeToolAction would wait for the batch, and the batch for the step, for ever.
    const act = (action: string, step: Params) => this.#execute({ agentId, agentName, action, params: step })
    return runBatch(params['actions'], session, noBrowser(agentId), act)
  }

  #tellOfDomain(agentId: string, result: BrowserToolResult, params: Params) {
    if (!isSwitchedOn('TARVIO_ENABLE_DOMAIN_MEMORY')) return
    const { organisationMemories, getAgentConfig } = this.#dependencies
    const lastDomain = this.#lastDomains.get(agentId)
    const domain = attachDomainMemory(result, {
      memories: organisationMemories.memoryService,
      orgId: getAgentConfig(agentId)?.orgId || DEFAULT_ORG_ID,
      url: params['url'],
      ...(lastDomain && { lastDomain }),
    })
    // Kept for the next opening; beginRun forgets it, so a new run starts without a last domain.
    this.#lastDomains.set(agentId, domain)
  }

  /**
   * Makes the ledger at first use and returns the same one until forgetAgent.
   */
  #ledgerOf(agentId: string): EscalationLedger {
    const ledger = this.#ledgers.get(agentId) ?? new EscalationLedger()
    this.#ledgers.set(agentId, ledger)
    return ledger
  }
}

/** An agent would take the beginning of an article, or of a list, for all of it. */
function showPart(text: string, from = 0): string {
  // Also the skip for the next part. A text of 25,000 characters is read with skip 0, 10240 and
  // 20480; the last part fits and carries no note.
  const end = from + MAX_TEXT_LENGTH
  if (text.length <= end) return text.slice(from)
  return `${cutText(text.slice(from), MAX_TEXT_LENGTH)}\n[truncated, ${text.length} characters in all. Read on with skip ${end}]`
}

function noBrowser(agentId: string): BrowserToolResult {
  const error = `No browser session for agent "${agentId}". Call browser_navigate first to create one.`
  return fail('internal_error', { error })
}

/**
 * An empty string is a string and stays; callers that want a default for it too add their own ||.
 */
function textOr(value: unknown, otherwise: string): string {
  return typeof value === 'string' ? value : otherwise
}

/**
 * Doesn't convert: "300" gives undefined, unlike tabIndex and skip, which go through Number().
 */
function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}
