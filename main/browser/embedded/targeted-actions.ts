/**
 * Clicks and typing that an agent aims at one element. What keeps failing is tried in other ways: with a fresh look at the page,
 * then by the element's name on a picture. After that the user is asked.
 */
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import { type BrowserToolResult, fail, hasSucceeded, madeProgress } from './action-result.ts'
import type { ConfirmationGate } from './confirmation-gate.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import { CAPS, type EscalationLedger, type Strategy, type StrategyAttempts } from './escalation-ledger.ts'
import { type ElementFingerprint, fingerprintKey, fingerprintLabel } from './fingerprint.ts'
import type { GroundingCandidate, GroundingConfidence } from './grounding.ts'
import type { SnapshotElement } from './page-snapshot.ts'
import { isSwitchedOn } from './switches.ts'

const MAX_CANDIDATES = 5
const MIN_CONFIDENCE = 0.5

export type Params = Record<string, unknown>
export type TargetedAction = {
  session: EmbeddedBrowserSession
  ledger: EscalationLedger
  action: 'click' | 'type'
  id: string
  params: Params
  /** Of the element `id`, where it is already known. */
  target: ConfirmationTarget | null
}
export type ActionOutcome = { result: BrowserToolResult; strategy?: Strategy; fingerprint?: ElementFingerprint }
type TargetId = { ok: true; id: string; legacy_warning?: string } | { ok: false; error: BrowserToolResult }
type Escalation = {
  fingerprint: ElementFingerprint
  attempts: StrategyAttempts
  tried: string[]
  reason: string
  lastFailure?: BrowserToolResult
}

/**
 * An id wins over interactive_index, and that over the old index. An id is taken as given, while
 * an interactive_index has to be found by the session, so without a session it fails as
 * stale_target.
 */
export function resolveTargetId(session: EmbeddedBrowserSession | null, params: Params): TargetId {
  const { id, interactive_index: index, index: legacyIndex } = params
  // Index 0 is a valid one, so a test for truthiness would lose the first element.
  const isGiven = (value: unknown) => value !== undefined && value !== null
  if (typeof id === 'string' && id) return { ok: true, id }
  if (isGiven(index)) {
    const found = session?.idOf(Number(index))
    if (found) return { ok: true, id: found }
    const error = `interactive_index ${index} not found in current snapshot. Call eb_get_state to refresh.`
    return { ok: false, error: fail('stale_target', { error }) }
  }
  if (isGiven(legacyIndex) && isSwitchedOn('TARVIO_ENABLE_LEGACY_INDEX')) {
    const number = Number(legacyIndex)
    const legacy_warning = `You used index=${number}. Use interactive_index=${number} instead.`
    return { ok: true, id: `legacy_${number}`, legacy_warning }
  }
  const legacy = isGiven(legacyIndex)
    ? ' The legacy "index" parameter was removed in sprint-4 phase-1. Use interactive_index (0-based, from eb_get_state) or id (axId, from the same snapshot).'
    : ''
  return { ok: false, error: fail('invalid_input', { error: `Missing id or interactive_index.${legacy}` }) }
}

export class TargetedActions {
  readonly #gate: ConfirmationGate

  constructor(gate: ConfirmationGate) {
    this.#gate = gate
  }

  /**
   * Picks the way to act by what the ledger says of this element's earlier failures. One call may
   * go through two ways, from the fresh look on to the picture, but it never returns to an earlier
   * one.
   */
  async dispatch(action: TargetedAction): Promise<ActionOutcome> {
    const { session, ledger, id } = action
    const fingerprint = session.fingerprintOf(id)
    // Without a fingerprint, failures can't be counted for the element, so the plain way is the
    // only one tried.
    if (!fingerprint) return { result: await this.#run(action), strategy: 'tier1_ax' }

    const attempts = ledger.attemptsOn(fingerprint)
    const tried = [
      `Tier 1 AX/id failures: ${attempts.tier1_ax}/${CAPS.tier1_ax}`,
      `Tier 1 Fresh failures: ${attempts.tier1_fresh_ax}/${CAPS.tier1_fresh_ax}`,
      `Tier 2 visual failures: ${attempts.tier2_visual_grounding}/${CAPS.tier2_visual_grounding}`,
      `Total failures: ${attempts.total}/${CAPS.total}`,
    ]
    const decision = ledger.nextEscalationTier(fingerprint)
    if (decision === 'tier1') return { result: await this.#run(action), strategy: 'tier1_ax', fingerprint }
    if (decision === 'tier1_fresh') return this.#tryWithFreshState(action, fingerprint, tried)
    if (decision === 'tier2') return this.#tryByPicture(action, fingerprint, attempts, tried)
    const reason =
      decision === 'tier3_forced'
        ? 'Total attempt cap reached before dispatch.'
        : 'All targeting strategies for this target have been exhausted.'
    const result = escalate(action, { fingerprint, attempts, tried, reason })
    // Nothing was tried here; the outcome just carries the name of the last way.
    return { result, strategy: 'tier2_visual_grounding', fingerprint }
  }

  /**
   * Every way that acts ends here, and clicks and submits meet the gate here, so a new way has to
   * come through it too.
   */
  async #run({ session, action, id, params, target }: TargetedAction): Promise<BrowserToolResult> {
    const submit = params['submit'] === true
    const text = typeof params['text'] === 'string' ? params['text'] : ''
    const clear = params['clear'] !== false
    if (action === 'type' && !submit) return session.type(id, text, { clear })
    const described = target ?? (await session.describeTarget(id))
    // What can't be judged, as its page is just being left, is not touched either.
    const judgedIn = described?.documentId ?? ''
    // Handed over as a function, so that the gate decides whether it runs. `judgedIn` names the
    // document that the description came from, which ties the act to that page.
    const act = () =>
      action === 'click' ? session.click(id, judgedIn) : session.type(id, text, { clear, submit, judgedIn })
    return this.#gate.guard(session, action === 'click' ? 'click' : 'type_with_submit', described, act)
  }

  /** The agent never sees this look at the page, so its own numbers stay. */
  async #tryWithFreshState(
    action: TargetedAction,
    fingerprint: ElementFingerprint,
    tried: string[],
  ): Promise<ActionOutcome> {
    const { session, ledger } = action
    const state = await session.getState(false, 'none')
    const key = fingerprintKey(fingerprint)
    // Ids may differ between snapshots, so the fingerprint's key is compared: an element that was
    // "12" and is now "57" is found by it. The first match counts; without one the old id is tried
    // again.
    const known = elementsOf(state).find(
      (element) => element.id && element.fingerprint && fingerprintKey(element.fingerprint) === key,
    )
    const id = known?.id ?? action.id
    // The known description belongs to the old id. With a new id it is dropped, so that #run
    // describes the element that will be touched and the gate judges that one.
    const result = await this.#run({ ...action, id, target: id === action.id ? action.target : null })
    const found = result.target_fingerprint ?? fingerprint
    const outcome: ActionOutcome = { result, strategy: 'tier1_fresh_ax', fingerprint: found }
    // Ends here if the retry worked, got somewhere, or may have had an effect unseen. Only the
    // remaining failures go on to the picture.
    if (hasSucceeded(result) || madeProgress(result) || !isUntouched(result)) return outcome

    // Has to come before attemptsOn below, or the caps could be checked without this failure. The
    // numbers in `tried` are still those from before it.
    ledger.recordActionOutcome({ tool: action.action, ...outcome })
    const line = 'Tier 1 Fresh: called eb_get_state(false), re-resolved the target, and retried once.'
    return this.#tryByPicture(action, fingerprint, ledger.attemptsOn(fingerprint), [...tried, line])
  }

  async #tryByPicture(
    action: TargetedAction,
    fingerprint: ElementFingerprint,
    earlier: StrategyAttempts,
    tried: string[],
  ): Promise<ActionOutcome> {
    // Counts this attempt ahead, in a copy; the ledger stays as it is. With two earlier failures
    // in all, `total` is 3 here.
    const attempts = {
      ...earlier,
      total: earlier.total + 1,
      tier2_visual_grounding: earlier.tier2_visual_grounding + 1,
    }
    // True if a failure now would reach either cap, so that the user is asked in this call and not
    // one later.
    const isLast = attempts.tier2_visual_grounding >= CAPS.tier2_visual_grounding || attempts.total >= CAPS.total
    const end = (result: BrowserToolResult): ActionOutcome => ({
      result,
      strategy: 'tier2_visual_grounding',
      fingerprint: result.target_fingerprint ?? fingerprint,
    })
    const giveUp = (reason: string, lastFailure?: BrowserToolResult) =>
      end(
        escalate(action, {
          fingerprint: lastFailure?.target_fingerprint ?? fingerprint,
          attempts,
          tried,
          reason,
          ...(lastFailure && { lastFailure }),
        }),
      )

    const { session } = action
    const grounding = await session.screenshotAndGround(fingerprintLabel(fingerprint), MAX_CANDIDATES, 'none')
    if (!hasSucceeded(grounding)) {
      const reason = 'Tier 2 visual grounding failed twice or reached the total attempt cap.'
      return isLast ? giveUp(reason, grounding) : end(grounding)
    }
    const { candidates, confidence } = grounding.data as {
      candidates: GroundingCandidate[]
      confidence?: GroundingConfidence
    }
    // Gives up even where attempts are left: a click on one of several likely places could hit the
    // wrong one.
    if (confidence?.ambiguous) return giveUp('Tier 2 visual grounding was ambiguous, so no click was attempted.')
    const [best] = candidates
    // Exactly 0.5 is not enough, and a missing confidence counts as 0.
    if (!best || (confidence?.top_candidate_confidence ?? 0) <= MIN_CONFIDENCE) {
      return giveUp('Tier 2 visual grounding did not produce a confident candidate.')
    }
    // This may be another element than the one described before, so it is described afresh and
    // passes the gate on its own.
    const result = await this.#run({ ...action, id: best.id, target: null })
    // Waiting for the user's consent is no failure, so it must not turn into an escalation on the
    // last attempt.
    const hasFailed = !hasSucceeded(result) && !madeProgress(result) && result.reason !== 'awaiting_confirmation'
    return hasFailed && isLast
      ? giveUp('Tier 2 visual grounding action failed twice or reached the total attempt cap.', result)
      : end(result)
  }
}

/** A click after which the page fell silent may have done its work: a second one would do it twice. */
function isUntouched({ reason = 'internal_error' }: BrowserToolResult): boolean {
  // A missing reason counts as internal_error and thus as perhaps touched, which stops the second
  // try.
  return !['awaiting_confirmation', 'timeout', 'internal_error'].includes(reason)
}

/**
 * Anything but JSON text with a list of elements gives an empty list, and #tryWithFreshState then
 * keeps the old id.
 */
function elementsOf({ data }: BrowserToolResult): SnapshotElement[] {
  const state = typeof data === 'string' ? parseJson(data) : null
  return isRecord(state) && Array.isArray(state['elements']) ? state['elements'] : []
}

/**
 * Only builds the answer that hands over to the user; it acts on nothing and records nothing. The
 * last failure is added only where one was passed.
 */
function escalate({ session, ledger }: TargetedAction, escalation: Escalation): BrowserToolResult {
  const { fingerprint, attempts, tried, reason, lastFailure } = escalation
  const label = fingerprintLabel(fingerprint)
  const tab = session.activeTab
  const recent = ledger.escalationSummary()
  return fail('strategy_escalation', {
    error: `Strategy escalation for ${label}: ${reason}`,
    target_fingerprint: fingerprint,
    ...(tab && { pageUrl: tab.url, pageTitle: tab.title }),
    recovery_hint: 'Tier 3 reached. Do not retry this target again until the user provides guidance.',
    data: {
      target_sought: label,
      tried,
      attempts: { ...attempts },
      last_known_page_state: { url: tab?.url, title: tab?.title, relevant_ax_region: label },
      ...(recent && { recent_actions: recent }),
      ...(lastFailure && { last_failure_reason: lastFailure.reason, last_failure_error: lastFailure.error }),
    },
  })
}
