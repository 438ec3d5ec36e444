/**
 * Remembers what an agent did lately in its browser, and how often it has failed on an element: after some failures the next try
 * takes another way, and in the end the user is asked.
 */
import { type BrowserToolResult, type FailureReason, hasSucceeded, madeProgress } from './action-result.ts'
import { type ElementFingerprint, fingerprintKey, fingerprintLabel } from './fingerprint.ts'
import { isSwitchedOn } from './switches.ts'

/**
 * The ledger drops older entries beyond this number, but the failure counts sit in maps of their
 * own, so an element keeps its count after its entries are gone.
 */
const MAX_ENTRIES = 20
const SUMMARY_LINES = 5
/**
 * Only the summary line shows this number and nextEscalationTier decides nothing by it, so a line
 * may well read "4/3".
 */
const SHOWN_RETRY_CAP = 3
/**
 * The three ways add up to the total, 2 + 1 + 2 = 5. Whoever changes one of them has to look at
 * the total as well.
 */
export const CAPS = { tier1_ax: 2, tier1_fresh_ax: 1, tier2_visual_grounding: 2, total: 5 }

export type Strategy = 'tier1_ax' | 'tier1_fresh_ax' | 'tier2_visual_grounding'
/** How often each way has failed. */
export type StrategyAttempts = Record<Strategy | 'total', number>

export type ActionHistoryEntry = {
  turn: number
  tool: string
  page_url?: string
  actionability_duration_ms?: number
  fingerprintLabel?: string
  ok: boolean
  reason?: FailureReason
  url_changed: boolean
  dom_epoch_changed: boolean
  attempts_on_fingerprint: number
  /**
   * The counts as they stood right after this action, in an object of their own, so later failures
   * don't change what the history says.
   */
  attempts_by_strategy?: StrategyAttempts
}
export type EscalationDecision = 'tier1' | 'tier1_fresh' | 'tier2' | 'tier3' | 'tier3_forced'
/**
 * Without a fingerprint a failure is counted for no element. Without a strategy it counts as a
 * failure of the element, but uses up none of its tries.
 */
export type Outcome = {
  tool: string
  result: BrowserToolResult
  fingerprint?: ElementFingerprint
  strategy?: Strategy
}

export class EscalationLedger {
  #entries: ActionHistoryEntry[] = []
  readonly #failures = new Map<string, number>()
  readonly #attempts = new Map<string, StrategyAttempts>()
  /**
   * Goes up by one with each recorded action and is not set back by a new run, so turn numbers
   * stay unique in the history.
   */
  #turn = 0
  #runStart = 0

  /** Elements get all their tries back; what was done before can still be read. */
  beginRun(): void {
    this.#forgetFailures()
    // Marks the border between runs without deleting entries: if seven actions were recorded, the
    // new run begins with turn 8.
    this.#runStart = this.#turn
  }

  get entriesOfRun(): ActionHistoryEntry[] {
    return this.#entries.filter(({ turn }) => turn > this.#runStart)
  }

  attemptsOn(fingerprint: ElementFingerprint | undefined): StrategyAttempts {
    const known = fingerprint && this.#attempts.get(fingerprintKey(fingerprint))
    // Builds a new object on each call, so callers can keep it. An unknown or absent element
    // spreads nothing over the zeros.
    return { total: 0, tier1_ax: 0, tier1_fresh_ax: 0, tier2_visual_grounding: 0, ...known }
  }

  /**
   * Reads the counts and changes none; only recorded outcomes move an element on. Two failures of
   * tier1_ax lead to tier1_fresh, one failure of that to tier2, and two more there make five in
   * total, which gives tier3_forced.
   */
  nextEscalationTier(fingerprint: ElementFingerprint): EscalationDecision {
    const attempts = this.attemptsOn(fingerprint)
    if (isSwitchedOn('TARVIO_DISABLE_RETRY_CAP')) return 'tier1'
    // Stands before the checks of the single ways, since the total also fills up when one way was
    // tried over and over: five failures of tier1_ax alone end here.
    if (attempts.total >= CAPS.total) return 'tier3_forced'
    if (attempts.tier1_ax < CAPS.tier1_ax) return 'tier1'
    if (attempts.tier1_fresh_ax < CAPS.tier1_fresh_ax) return 'tier1_fresh'
    return attempts.tier2_visual_grounding < CAPS.tier2_visual_grounding ? 'tier2' : 'tier3'
  }

  recordActionOutcome({ tool, result, fingerprint, strategy }: Outcome): void {
    const key = fingerprint && fingerprintKey(fingerprint)
    // Has to come before the entry is built, because the entry reports the counts with this action
    // included.
    this.#countFailures(key, result, strategy)
    const { observed_change: change, debug, reason } = result
    const actionability = debug?.['actionability_duration_ms']
    this.#entries.push({
      turn: ++this.#turn,
      tool,
      page_url: result.pageUrl ?? change?.new_url,
      ...(typeof actionability === 'number' && { actionability_duration_ms: actionability }),
      ...(fingerprint && { fingerprintLabel: fingerprintLabel(fingerprint) }),
      ok: hasSucceeded(result),
      reason,
      url_changed: change?.url_changed === true,
      dom_epoch_changed: change?.dom_epoch_changed === true,
      attempts_on_fingerprint: (key && this.#failures.get(key)) || 0,
      ...(fingerprint && { attempts_by_strategy: this.attemptsOn(fingerprint) }),
    })
    this.#entries = this.#entries.slice(-MAX_ENTRIES)
  }

  /**
   * Progress wipes the counts, a real failure raises them, and what is neither leaves them as they
   * are.
   */
  #countFailures(key: string | undefined, result: BrowserToolResult, strategy: Strategy | undefined) {
    if (madeProgress(result)) {
      // Progress that belongs to no element gives all elements their tries back; with a key only
      // that one element is forgotten.
      if (!key) return this.#forgetFailures()
      this.#failures.delete(key)
      this.#attempts.delete(key)
      return
    }
    // A success without progress neither raises nor clears the count, and waiting for the user's
    // confirmation is no failure of the element.
    if (!key || hasSucceeded(result) || result.reason === 'awaiting_confirmation') return
    this.#failures.set(key, (this.#failures.get(key) ?? 0) + 1)
    if (!strategy) return
    const attempts = this.#attempts.get(key) ?? { total: 0, tier1_ax: 0, tier1_fresh_ax: 0, tier2_visual_grounding: 0 }
    attempts.total++
    // Raised in place on the stored object, which is why attemptsOn hands out copies.
    attempts[strategy]++
    this.#attempts.set(key, attempts)
  }

  #forgetFailures() {
    this.#failures.clear()
    this.#attempts.clear()
  }

  /** One line for each of the last actions; empty when there are none. */
  escalationSummary(): string {
    return this.#entries.slice(-SUMMARY_LINES).map(describeEntry).join('\n')
  }
}

/**
 * The second failure of tier1_ax on a button, without a reason given, reads `T7 eb_click ax_7
 * button "Save" → fail error 2/3 tier1 2/2 total 2/5`. Ways that have not failed yet are left out,
 * except for tier1.
 */
function describeEntry(entry: ActionHistoryEntry): string {
  const { turn, tool, fingerprintLabel: label = '-', ok, reason = 'error', attempts_by_strategy: attempts } = entry
  const flags = [
    entry.url_changed && 'url+',
    entry.dom_epoch_changed && 'dom+',
    entry.attempts_on_fingerprint > 0 && `${entry.attempts_on_fingerprint}/${SHOWN_RETRY_CAP}`,
    ...(attempts && attempts.total > 0
      ? [
          `tier1 ${attempts.tier1_ax}/${CAPS.tier1_ax}`,
          attempts.tier1_fresh_ax > 0 && `fresh ${attempts.tier1_fresh_ax}/${CAPS.tier1_fresh_ax}`,
          attempts.tier2_visual_grounding > 0 &&
            `visual ${attempts.tier2_visual_grounding}/${CAPS.tier2_visual_grounding}`,
          `total ${attempts.total}/${CAPS.total}`,
        ]
      : []),
  ].filter(Boolean)
  return [`T${turn} ${tool} ${label} → ${ok ? 'ok' : `fail ${reason}`}`, ...flags].join(' ')
}
