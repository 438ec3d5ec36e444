/**
 * What every operation of an agent's browser answers. The agent reads from it what happened and what to do next; a failure
 * has a reason from a fixed set.
 */
import type { ElementFingerprint } from './fingerprint.ts'
import { isSwitchedOn } from './switches.ts'

/**
 * Proposals for the agent's next move; nothing here carries them out.
 */
export type RecoveryStep =
  | 'requery_state'
  | 'scroll_into_view'
  | 'dismiss_overlay'
  | 'dismiss_cookie_banner'
  | 'wait_and_retry'
  | 'wait_for_confirmation'
  | 'request_screenshot'
  | 'ask_user_takeover'
  | 'report_partial_result'

/**
 * The keys of this table are also the set of failure reasons, so a new reason begins with an entry
 * here. `satisfies` checks the steps and still keeps the exact keys; a type annotation of Record
 * would widen FailureReason to any string. An empty list means that there is no step to propose.
 */
const RECOVERY = {
  element_not_found: ['requery_state'],
  stale_target: ['requery_state'],
  element_not_unique: ['requery_state'],
  element_not_visible: ['scroll_into_view', 'requery_state'],
  element_offscreen: ['scroll_into_view', 'requery_state'],
  element_obscured: ['scroll_into_view', 'dismiss_overlay', 'requery_state'],
  element_not_editable: ['requery_state'],
  element_disabled: ['wait_and_retry', 'requery_state'],
  page_loading: ['wait_and_retry'],
  navigation_in_progress: ['wait_and_retry'],
  page_changed: ['requery_state'],
  timeout: ['wait_and_retry', 'requery_state'],
  rate_limited: ['wait_and_retry'],
  login_required: ['ask_user_takeover'],
  captcha_required: ['ask_user_takeover'],
  permission_prompt: ['ask_user_takeover'],
  modal_blocking: ['dismiss_overlay'],
  cookie_banner_blocking: ['dismiss_cookie_banner'],
  unexpected_download: ['report_partial_result'],
  invalid_input: [],
  internal_error: ['requery_state'],
  awaiting_confirmation: ['wait_for_confirmation'],
  same_target_exhausted: ['requery_state', 'request_screenshot', 'ask_user_takeover'],
  fingerprint_unresolvable: ['requery_state', 'request_screenshot'],
  strategy_escalation: ['ask_user_takeover', 'report_partial_result'],
} satisfies Record<string, RecoveryStep[]>

export type FailureReason = keyof typeof RECOVERY

/**
 * Exactly the reasons whose entry in RECOVERY starts with wait_and_retry. Nothing ties the two
 * lists together, so a change to one calls for a look at the other.
 */
const RETRYABLE: FailureReason[] = [
  'timeout',
  'page_loading',
  'navigation_in_progress',
  'rate_limited',
  'element_disabled',
]

export type ActionabilityReason =
  | 'not_attached'
  | 'not_visible'
  | 'not_stable'
  | 'not_receiving_pointer'
  | 'not_enabled'
  | 'not_editable'
  | 'timeout'
  | 'resolve_failed'

/**
 * The type demands an entry for each reason. Several may share a failure: an element that is
 * detached and one that cannot be resolved are both a stale target. One that is not stable counts
 * as a loading page and thereby as retryable.
 */
const ACTIONABILITY_FAILURES: Record<ActionabilityReason, FailureReason> = {
  not_attached: 'stale_target',
  not_visible: 'element_not_visible',
  not_stable: 'page_loading',
  not_receiving_pointer: 'element_obscured',
  not_enabled: 'element_disabled',
  not_editable: 'element_not_editable',
  timeout: 'timeout',
  resolve_failed: 'stale_target',
}

/** What an action visibly did to the page. */
export type ObservedChange = {
  url_changed: boolean
  dom_epoch_changed: boolean
  focus_changed: boolean
  value_changed: boolean
  new_url?: string
}
/** Times in milliseconds, and how typing went. */
export type DebugRecord = Record<string, number | string | boolean | undefined>

/** A sign that elements of this page are not found by their names. */
export type EscalationHint = 'fingerprint_unresolvable' | 'empty_ax' | 'heavy_canvas'

export type CompressionApplied = {
  original_width: number
  original_height: number
  final_width: number
  final_height: number
  jpeg_quality: number
  estimated_tokens: number
  budget_tokens: number
  compression_steps: number
}

/**
 * Passed on whether or not results are typed, unlike TypedFields, which are dropped when typed
 * results are switched off.
 */
type SharedFields = {
  data?: string | object
  pageTitle?: string
  pageUrl?: string
  target_fingerprint?: ElementFingerprint
  /** Counts up when the page has changed a lot. */
  dom_epoch?: number
}
type TypedFields = { observed_change?: Partial<ObservedChange> | null; debug?: DebugRecord | null }
type FailureFields = SharedFields &
  TypedFields & {
    error?: string
    confirmation_required?: object
    recovery_hint?: string
    retryable?: boolean
    suggested_recovery?: RecoveryStep[]
  }

/**
 * `success` is set by both ok and fail. `ok`, `reason`, `retryable`, `suggested_recovery`,
 * `observed_change` and `debug` are missing when results are not typed, so readers must cope
 * without them.
 */
export type BrowserToolResult = SharedFields & {
  success: boolean
  error?: string
  confirmation_required?: object
  recovery_hint?: string
  ok?: boolean
  reason?: FailureReason
  retryable?: boolean
  suggested_recovery?: RecoveryStep[]
  observed_change?: ObservedChange
  debug?: DebugRecord
  // Added on the way to the agent:
  escalation_hint?: EscalationHint
  compression_applied?: CompressionApplied
  legacy_warning?: string
  recent_actions_summary?: string
  domain_memory_summary?: string
  domain_memory?: object
}

/**
 * Spreading `false` adds nothing, which is how the typed part disappears when it is switched off.
 * ok({ data: 'x' }) gives success, data and ok: true.
 */
export function ok(fields: SharedFields & TypedFields = {}): BrowserToolResult {
  return present({ success: true, ...sharedFields(fields), ...(isTyped() && { ok: true, ...typedFields(fields) }) })
}

/**
 * Without further fields, fail('timeout') has the error "timeout", is retryable and suggests
 * wait_and_retry, then requery_state. What the caller passes wins, also `false` for retryable or
 * an empty list of steps.
 */
export function fail(reason: FailureReason, fields: FailureFields = {}): BrowserToolResult {
  const { error = reason, confirmation_required, recovery_hint } = fields
  return present({
    success: false,
    error,
    ...sharedFields(fields),
    confirmation_required,
    recovery_hint,
    ...(isTyped() && {
      ok: false,
      reason,
      retryable: fields.retryable ?? isRetryableReason(reason),
      suggested_recovery: fields.suggested_recovery ?? suggestedRecoveryFor(reason),
      ...typedFields(fields),
    }),
  })
}

export function actionabilityReasonToFailure(reason: ActionabilityReason): FailureReason {
  return ACTIONABILITY_FAILURES[reason]
}

/**
 * Answers a copy, so a caller that changes its list does not change the table for later failures.
 * A reason that is no key of its own, such as "toString" from untyped code, gives undefined
 * instead of something inherited.
 */
export function suggestedRecoveryFor(reason: FailureReason): RecoveryStep[] | undefined {
  return Object.hasOwn(RECOVERY, reason) ? [...RECOVERY[reason]] : undefined
}

export function isRetryableReason(reason: FailureReason): boolean {
  return RETRYABLE.includes(reason)
}

/**
 * All four flags are present afterwards, false where nothing was said, while new_url appears only
 * if it was given.
 */
export function normalizeObservedChange(change: Partial<ObservedChange>): ObservedChange {
  const { url_changed = false, dom_epoch_changed = false, focus_changed = false, value_changed = false } = change
  return present({ url_changed, dom_epoch_changed, focus_changed, value_changed, new_url: change.new_url })
}

/** Whether an action did what it was to do, also where results are not typed. */
export function hasSucceeded({ ok, success }: BrowserToolResult): boolean {
  // Where results are not typed `ok` is missing, and `success` decides.
  return ok ?? success
}

/**
 * A moved focus or a changed value alone is no progress. Without typed results there is no
 * observed change, so the answer is then false even if the page did change.
 */
export function madeProgress({ observed_change: change }: BrowserToolResult): boolean {
  return change?.url_changed === true || change?.dom_epoch_changed === true
}

function isTyped() {
  return !isSwitchedOn('TARVIO_DISABLE_TYPED_RESULTS')
}

/**
 * Picks the fields by name, because callers hand in whole objects: spreading those would let
 * `debug` or `observed_change` through when results are not typed.
 */
function sharedFields({ data, pageTitle, pageUrl, target_fingerprint, dom_epoch }: SharedFields): SharedFields {
  return { data, pageTitle, pageUrl, target_fingerprint, dom_epoch }
}

/**
 * Null and a missing value both become undefined here, which `present` then removes from the
 * result.
 */
function typedFields({ observed_change, debug }: TypedFields) {
  return {
    observed_change: observed_change ? normalizeObservedChange(observed_change) : undefined,
    debug: debug ? present(debug) : undefined,
  }
}

/** What has no value is left out, as JSON would do. */
function present<Fields extends object>(fields: Fields): Fields {
  // Drops undefined alone; null, false, 0 and an empty string stay. Nested objects are not
  // searched, which is why `debug` goes through here by itself.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields
}
