/** The requests that an agent's pages sent, and what they wrote to their consoles. Only the latest are kept. */
import { runInNewContext } from 'node:vm'
import { errorMessage } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import { type BrowserToolResult, fail, ok } from './action-result.ts'
import type { BrowserTab } from './browser-tab.ts'

/**
 * Requests and console messages each have this many places, shared by all tabs, so a busy tab
 * pushes out entries of the others. It also caps the limit a reader may ask for.
 */
const MAX_ENTRIES = 200
const USUAL_LIMIT = 50
const MAX_STORED_LENGTH = 10_000
const PATTERN_TIMEOUT_MS = 300
const TYPES = ['xhr', 'fetch', 'document', 'script', 'image', 'stylesheet', 'websocket']

export type NetworkLogEntry = {
  url: string
  method: string
  status?: number
  type: string
  duration_ms?: number
  ts: number
  error?: string
  tab_id: string
}
type ConsoleLevel = 'log' | 'info' | 'warning' | 'error' | 'debug'
type ConsoleLogEntry = {
  level: ConsoleLevel
  text: string
  source_url?: string
  line_number?: number
  ts: number
  tab_id: string
}
type Filter = Record<string, unknown>

/**
 * Holds entries oldest first: new ones go to the end and the oldest leaves from the front, which
 * is why readers take the latest with a negative slice.
 */
class LatestEntries<Entry extends { ts: number; tab_id: string }> {
  entries: Entry[] = []
  isFull = false

  /**
   * Returns the entry that was pushed out, so that the caller can drop its own references to it.
   * The 200th entry still fits and leaves `isFull` false; the 201st pushes out the first and sets
   * it.
   */
  add(entry: Entry): Entry | undefined {
    this.entries.push(entry)
    if (this.entries.length <= MAX_ENTRIES) return undefined
    this.isFull = true
    return this.entries.shift()
  }

  /**
   * `since_ms` is a span back from now, not a point in time: 5000 keeps the last five seconds.
   * Missing, zero or negative, it keeps every age, and an empty `tab_id` keeps every tab. The
   * array is new, but the entries in it are the stored ones.
   */
  find({ since_ms: sinceMs, tab_id: tabId }: Filter): Entry[] {
    const since = typeof sinceMs === 'number' && sinceMs > 0 ? Date.now() - sinceMs : 0
    return this.entries.filter(({ ts, tab_id }) => ts >= since && (!tabId || tab_id === tabId))
  }

  clear() {
    this.entries = []
    this.isFull = false
  }
}

/**
 * Listeners that `follow` sets on a tab write into two buffers, and the read methods filter them.
 * A request's entry is one object in both the list and the map: events find it by its key and
 * change it in place, and readers see that through the list.
 */
export class PageLogs {
  readonly #requests = new LatestEntries<NetworkLogEntry>()
  readonly #console = new LatestEntries<ConsoleLogEntry>()
  /** By tab and request. */
  readonly #requestsById = new Map<string, NetworkLogEntry>()

  // ---- listening

  follow(tab: BrowserTab): void {
    this.#followRequests(tab)
    this.#followConsole(tab)
  }

  #followRequests(tab: BrowserTab) {
    type Started = {
      requestId: string
      request: { url: string; method?: string }
      type?: string
      redirectResponse?: { status: number }
    }
    const start = (requestId: string, url: string, method = 'GET', type = '') => {
      const key = `${tab.id}:${requestId}`
      const entry: NetworkLogEntry = {
        url: cutText(url, MAX_STORED_LENGTH),
        method,
        type: TYPES.includes(type.toLowerCase()) ? type.toLowerCase() : 'other',
        ts: Date.now(),
        tab_id: tab.id,
      }
      // After a redirect the same id comes again. The newer entry then takes over the key, while
      // the older one stays in the list and gets no more updates.
      this.#requestsById.set(key, entry)
      const dropped = this.#requests.add(entry)
      // Searches by the entry, not by its key: the key of a redirected request may belong to a
      // later entry by now, which must stay.
      if (dropped) for (const [id, known] of this.#requestsById) if (known === dropped) this.#requestsById.delete(id)
    }
    // Unknown ids are ignored. Each update measures the duration anew from the start, so the last
    // event decides it; it stays at 0 if the clock was set back.
    const update = (requestId: string, change: Partial<NetworkLogEntry>) => {
      const entry = this.#requestsById.get(`${tab.id}:${requestId}`)
      if (entry) Object.assign(entry, change, { duration_ms: Math.max(0, Date.now() - entry.ts) })
    }
    /** How one ended is told also where its beginning was dropped or cleared. */
    const end = (requestId: string, change: Partial<NetworkLogEntry>, url = '', type = '') => {
      // An entry made here begins at its end, so its duration is close to 0 and its method is the
      // default GET.
      if (!this.#requestsById.has(`${tab.id}:${requestId}`)) start(requestId, url, 'GET', type)
      update(requestId, change)
    }
    tab.on('Network.requestWillBeSent', ({ requestId, request, type, redirectResponse }: Started) => {
      // Must come before `start`, which puts the next entry under the same key. A 302 followed by
      // a 200 thus leaves two entries, each with its own status.
      if (redirectResponse) update(requestId, { status: redirectResponse.status })
      start(requestId, request.url, request.method, type)
    })
    tab.on('Network.responseReceived', ({ requestId, response: { status, url }, type }) =>
      end(requestId, { status }, url, type),
    )
    // Changes nothing but the duration, which now covers the body too and not just the wait for
    // the response.
    tab.on('Network.loadingFinished', ({ requestId }) => update(requestId, {}))
    tab.on('Network.loadingFailed', ({ requestId, errorText, type }) =>
      end(requestId, { error: errorText || 'network error' }, '', type),
    )
    tab.on('Network.webSocketCreated', ({ requestId, url }) => start(requestId, url, 'GET', 'websocket'))
    tab.on('Network.webSocketHandshakeResponseReceived', ({ requestId, response }) =>
      update(requestId, { status: response.status }),
    )
    tab.on('Network.webSocketFrameError', ({ requestId, errorMessage: error }) => update(requestId, { error }))
  }

  #followConsole(tab: BrowserTab) {
    type Value = { value?: unknown; unserializableValue?: string; description?: string }
    type Place = { url?: string; lineNumber?: number }
    const add = (level: string, text: string, { url, lineNumber }: Place = {}) =>
      this.addMessage(tab, level, text, { source_url: url, line_number: lineNumber })
    tab.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      // Values that JSON can't carry, such as NaN, come as `unserializableValue`, and objects
      // mostly by their description. What is left is a plain value: null passes through JSON,
      // undefined through `String`. So "a", NaN and null become "a NaN null".
      const words = (args as Value[]).map(
        ({ value, unserializableValue, description }) =>
          unserializableValue ?? description ?? (typeof value === 'object' ? JSON.stringify(value) : String(value)),
      )
      add(type, words.join(' '), stackTrace?.callFrames[0])
    })
    tab.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url, lineNumber } }) =>
      add('error', exception?.description ? `Uncaught ${exception.description}` : text, { url, lineNumber }),
    )
    tab.on('Page.downloadWillBegin', ({ url }) => add('warning', `Refused to download ${url}`))
    tab.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => add(level, text, { url, lineNumber }))
  }

  addMessage(
    tab: BrowserTab,
    level: string,
    text: string,
    place: Pick<ConsoleLogEntry, 'source_url' | 'line_number'> = {},
  ): void {
    const { source_url, line_number } = place
    this.#console.add({
      level: levelOf(level),
      text: cutText(text, MAX_STORED_LENGTH),
      ...(source_url && { source_url: cutText(source_url, MAX_STORED_LENGTH) }),
      ...(Number.isFinite(line_number) && { line_number }),
      ts: Date.now(),
      tab_id: tab.id,
    })
  }

  // ---- reading

  readNetworkLog(filter: Filter): BrowserToolResult {
    const { url_pattern: part, only_failed: onlyFailed, limit, clear } = filter
    const matching = this.#requests.find(filter).filter(({ url, status, error }) => {
      // A request without a status counts as failed here, so `only_failed` also lists those still
      // waiting for an answer.
      const hasFailed = Boolean(error) || status === undefined || status >= 400
      return (typeof part !== 'string' || url.includes(part)) && (onlyFailed !== true || hasFailed)
    })
    const pending = matching.filter(({ status, error }) => status === undefined && !error)
    // The entries are copied because later events go on changing the stored ones. `pending_count`
    // covers all matches, also those that the limit cuts off.
    const data = {
      requests: matching.slice(-limitOf(limit)).map((entry) => ({ ...entry })),
      pending_count: pending.length,
      buffer_full: this.#requests.isFull,
    }
    // Comes after `data` is built, as it resets `isFull`. It drops everything, not only what
    // matched the filter.
    if (clear === true) this.#clearRequests()
    return ok({ data })
  }

  readConsoleLog(filter: Filter): BrowserToolResult {
    const { pattern, only_errors: onlyErrors, limit, clear } = filter
    let matching = this.#console.find(filter).filter(({ level }) => onlyErrors !== true || level === 'error')
    if (typeof pattern === 'string' && pattern) {
      try {
        matching = filterByPattern(pattern, matching)
      } catch (error) {
        // A pattern that runs out of time ends up here as well as one that can't be parsed. It
        // returns before the clearing, so the messages are kept.
        return fail('invalid_input', { error: `Invalid console log pattern: ${errorMessage(error)}` })
      }
    }
    const data = { messages: matching.slice(-limitOf(limit)), buffer_full: this.#console.isFull }
    if (clear === true) this.#console.clear()
    return ok({ data })
  }

  clear(): void {
    this.#clearRequests()
    this.#console.clear()
  }

  #clearRequests() {
    // Both go together: with the map left, a late response would update an entry that no reader
    // can find. Without it, `end` starts a new one.
    this.#requests.clear()
    this.#requestsById.clear()
  }
}

/** Some patterns would take hours for a text of a page: they are given up in time. */
function filterByPattern(pattern: string, entries: ConsoleLogEntry[]): ConsoleLogEntry[] {
  new RegExp(pattern) // tells what is wrong with it
  // Texts go in and results come out as JSON strings, one boolean for each text in the same order.
  // The time limit holds for all texts together, and running over it throws.
  const texts = JSON.stringify(entries.map(({ text }) => text))
  const script = 'const test = new RegExp(pattern); JSON.stringify(JSON.parse(texts).map((text) => test.test(text)))'
  const matches: boolean[] = JSON.parse(runInNewContext(script, { pattern, texts }, { timeout: PATTERN_TIMEOUT_MS }))
  return entries.filter((_, place) => matches[place])
}

/**
 * Never gives 0, since a slice from -0 would return everything: 0.5 becomes 1, 1000 becomes 200,
 * and 0, negative numbers or other types give 50.
 */
function limitOf(limit: unknown): number {
  return typeof limit === 'number' && limit > 0 ? Math.min(MAX_ENTRIES, Math.max(1, Math.trunc(limit))) : USUAL_LIMIT
}

/**
 * Takes the names of console calls and of the browser's log alike; those not listed, such as
 * "table", become "log".
 */
function levelOf(level: string): ConsoleLevel {
  const known: Record<string, ConsoleLevel> = {
    warning: 'warning',
    warn: 'warning',
    error: 'error',
    exception: 'error',
    info: 'info',
    debug: 'debug',
    verbose: 'debug',
  }
  return known[level.toLowerCase()] ?? 'log'
}
