/** Tells which actions send a form, and which of the requests behind one carried it. */
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import { pressesFocused } from './keys.ts'

const MAX_LABEL_LENGTH = 240
const MAX_PREVIEW_LENGTH = 200
const SENDING_WORDS = /\b(?:submit|save|send|book|purchase|confirm|continue)\b/i
/**
 * Unlike SENDING_WORDS this has no word borders, so it also matches inside a path such as
 * "/api/placeOrder".
 */
const SENDING_ADDRESS = /submit|save|send|book|booking|purchase|checkout|confirm|continue|order|reserve|payment|pay/i
/**
 * Scripts, images and stylesheets, as classifyResponseType names them, are left out, so
 * pickPrimaryRequest passes over them.
 */
const CARRYING_TYPES = ['fetch', 'xhr', 'document', 'other']
const ANALYTICS_HOSTS = [
  'google-analytics.com',
  'googletagmanager.com',
  'doubleclick.com',
  'segment.com',
  'amplitude.com',
  'mixpanel.com',
  'sentry.com',
  'datadoghq.com',
  'newrelic.com',
  'posthog.com',
  'hotjar.com',
  'fullstory.com',
  'intercom.com',
  'optimizely.com',
  'facebook.com',
  'clarity.com',
  'heap.com',
  'rudderstack.com',
]
const ANALYTICS_PATH = /\/(?:collect|beacon|analytics|telemetry|metrics|pixel|track|events?)\b/i

export type SubmitIntent = {
  kind: 'form_submit' | 'semantic_button' | 'enter_in_form'
  action: string
  label?: string
  page_url: string
  page_title: string
  signals: string[]
  form_action_url?: string
}
export type CapturedRequest = {
  request_id?: string
  url: string
  method: string
  status?: number
  type: string
  ts: number
  duration_ms?: number
  error?: string
  response_body_preview?: string
  response_body_size?: number
}
type SelectionReason = 'form_action' | 'semantic_keywords' | 'largest_response_body' | 'longest_duration'
export type PrimaryRequest = Omit<CapturedRequest, 'request_id'> & { selection_reason: SelectionReason }

/**
 * The checks run in order, and the first that holds names the kind. null means that the action is
 * not taken for a sending one.
 */
export function detectSubmitIntent(
  action: string,
  target: ConfirmationTarget | null,
  params: Record<string, unknown>,
  page: { page_url: string; page_title: string },
): SubmitIntent | null {
  if (!target) return null
  const { role, accessibleName, text, inputType, isSubmitControl, form } = target
  // What is typed joins the label, except in a password field, whose text must not end up in the
  // label.
  const typed = inputType !== 'password' && target.tagName && typeof params['text'] === 'string' ? params['text'] : ''
  const label = normalizeLabel([accessibleName, text, typed].join(' '))
  // Starts `signals` with one reason; mergeProbe adds to the same array later. An empty label is
  // left out altogether.
  const intent = (kind: SubmitIntent['kind'], signal: string): SubmitIntent => ({
    kind,
    action,
    ...(label && { label }),
    ...page,
    signals: [signal],
  })
  if (action === 'click' && isSubmitControl) return intent('form_submit', 'target is submit control')
  if (action === 'click' && role === 'button' && SENDING_WORDS.test(label)) {
    return intent('semantic_button', `button label matched "${label}"`)
  }
  if (action === 'type' && params['submit'] === true && form) {
    return intent('enter_in_form', 'type action requested submit=true inside form context')
  }
  const isEnter = pressesFocused(String(params['key'] ?? 'Enter')) === 'enter'
  return action === 'press' && isEnter && form
    ? intent('enter_in_form', 'Enter pressed while focused target is inside a form')
    : null
}

export function normalizeLabel(text: string): string {
  return text.replace(/\s+/g, ' ').trim().slice(0, MAX_LABEL_LENGTH)
}

/**
 * Tries its rules in turn: the form's endpoint, a telling address, then size or duration. A rule
 * without a match hands on to the next.
 */
export function pickPrimaryRequest(
  requests: CapturedRequest[],
  { form_action_url: formAction }: Pick<SubmitIntent, 'form_action_url'>,
): PrimaryRequest | undefined {
  const candidates = requests.filter(
    ({ url, type }) => url && !isAnalyticsRequest(url) && CARRYING_TYPES.includes(type),
  )
  // A reported size of 0 is kept, as ?? skips only a missing one; otherwise the length of the
  // preview stands in.
  const sizeOf = (request: CapturedRequest) => request.response_body_size ?? request.response_body_preview?.length ?? 0
  const timeOf = ({ duration_ms = 0 }: CapturedRequest) => duration_ms
  // Sorts a copy, as sort works in place. Equal sizes differ by 0, which lets the duration decide:
  // of two with 500 bytes, one of 300 ms beats one of 80 ms. An empty list gives undefined.
  const best = (list: CapturedRequest[]) => [...list].sort((a, b) => sizeOf(b) - sizeOf(a) || timeOf(b) - timeOf(a))[0]
  const pick = (request: CapturedRequest, selection_reason: SelectionReason): PrimaryRequest => {
    const { request_id: _, response_body_preview = '', ...fields } = request
    return { ...fields, response_body_preview: response_body_preview.slice(0, MAX_PREVIEW_LENGTH), selection_reason }
  }

  const toForm = formAction ? best(candidates.filter(({ url }) => isSameFormEndpoint(url, formAction))) : undefined
  if (toForm) return pick(toForm, 'form_action')
  const named = best(candidates.filter(({ url }) => SENDING_ADDRESS.test(url)))
  if (named) return pick(named, 'semantic_keywords')
  const largest = best(candidates)
  if (!largest) return undefined
  if (sizeOf(largest) > 0) return pick(largest, 'largest_response_body')
  // Reached when the largest has size 0, so only time is left to tell them apart. `largest`
  // exists, so the list is not empty.
  return pick([...candidates].sort((a, b) => timeOf(b) - timeOf(a))[0]!, 'longest_duration')
}

export function isAnalyticsRequest(address: string): boolean {
  const url = URL.parse(address)
  // An address without a scheme, such as "/collect?id=1", can't be parsed and is tested as it
  // stands.
  if (!url) return ANALYTICS_PATH.test(address)
  const host = url.hostname.toLowerCase()
  // The dot before the known name lets subdomains match, but not a longer name that merely ends in
  // the same letters.
  return (
    ANALYTICS_HOSTS.some((known) => host === known || host.endsWith(`.${known}`)) ||
    /(?:^|\.)(?:analytics|telemetry|stats)\.[^.]+$/.test(host) ||
    ANALYTICS_PATH.test(url.pathname)
  )
}

export function isSameFormEndpoint(address: string, formAction: string): boolean {
  const request = URL.parse(address)
  // A relative action such as "/order" is completed with the request's own origin, so from there
  // on only the paths can differ.
  const form = request && URL.parse(formAction, request.origin)
  if (!form) return address.includes(formAction)
  const [one, other] = [request, form].map(({ pathname }) => pathname.replace(/\/+$/, '') || '/') as [string, string]
  // A path also matches one below it, in either direction, but at whole segments: "/order" goes
  // with "/order/confirm", not with "/orders". For the root the prefix is "//", so "/" does not
  // take in "/order".
  return request.origin === form.origin && (one === other || one.startsWith(`${other}/`) || other.startsWith(`${one}/`))
}

export function classifyResponseType(url: string, mimeType: string): string {
  const type = mimeType.toLowerCase()
  if (type.includes('html')) return 'document'
  if (type.includes('javascript')) return 'script'
  if (type.startsWith('image/')) return 'image'
  if (type.includes('css')) return 'stylesheet'
  // The address counts where the MIME type says little: "text/plain" from "/api/items" becomes
  // 'fetch'. The earlier checks win, so HTML from the same address stays 'document'.
  return type.includes('json') || /\/api\/|graphql|json/i.test(url) ? 'fetch' : 'other'
}

// ---- what the page itself has seen

const PROBE = '__tarvioSilentFailureProbe'

/** Notes the last form that was sent. Of fields it keeps nothing that was typed. */
export const INSTALL_PROBE_SCRIPT = String.raw`(() => {
  const probe = { installedAt: Date.now(), last: null }
  const isNew = !window.${PROBE}
  window.${PROBE} = probe
  if (!isNew) return
  const labelOf = (element) => {
    const value = /^(?:submit|button|image|reset)$/.test(element.type ?? '') ? element.value : ''
    const text = [element.getAttribute?.('aria-label'), element.innerText, value, element.name, element.id].find(Boolean)
    return String(text ?? '').replace(/\s+/g, ' ').trim().slice(0, 240)
  }
  const note = (kind, element, form) => {
    const action = form && (form.getAttribute('action') ? new URL(form.getAttribute('action'), location.href).href : location.href)
    window.${PROBE}.last = { kind, ts: Date.now(), label: labelOf(element), ...(action && { form: { action } }) }
  }
  document.addEventListener('submit', ({ target }) => note('submit', target, target), true)
  document.addEventListener('click', ({ target }) => {
    const button = target.closest?.('button, input[type=submit], input[type=image], [role=button]')
    if (button) note('click', button, button.form ?? button.closest('form'))
  }, true)
  document.addEventListener('keydown', ({ key, target }) => {
    const form = key === 'Enter' && target.closest?.('form')
    if (form) note('enter', target, form)
  }, true)
})()`
export const READ_PROBE_SCRIPT = `window.${PROBE}?.last ?? null`

type Probe = { kind?: string; ts: number; label?: string; form?: { action?: string } }

/**
 * Changes `submission` in place. It must run before pickPrimaryRequest if the form's address is to
 * steer the choice there.
 */
export function mergeProbe(submission: SubmitIntent, probe: unknown, since: number): void {
  // A missing time turns into NaN, for which >= is false, so the note is refused like one older
  // than `since`.
  if (!isRecord(probe) || !(Number(probe['ts']) >= since)) return
  const { kind = 'submission', label = '', form } = probe as Probe
  // The page's label wins over the earlier one unless it is blank after tidying.
  submission.label = normalizeLabel(label) || submission.label || ''
  if (form?.action) submission.form_action_url = form.action
  submission.signals.push(`page probe observed ${kind}`)
}
