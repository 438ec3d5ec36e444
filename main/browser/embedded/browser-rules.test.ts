/*
 * Checks the rules that decide what a browser agent may do alone and what it is told afterwards,
 * from judging a click to putting its result into words. The rules are fed plain objects, so
 * neither a browser nor a page is needed. Those that keep state, such as permissions, failures and
 * dialogs, get a new instance in their test and are led through a sequence in which the order of
 * calls matters. Where time counts, the test moves the clock itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fail, ok } from './action-result.ts'
import { Confirmations } from './confirmations.ts'
import { classifyBrowserTask } from './domain-memory.ts'
import { EscalationLedger, type Strategy } from './escalation-ledger.ts'
import { isGroundingAmbiguous, nameMatchScore } from './grounding.ts'
import { classifyIrreversibleAction } from './irreversible-actions.ts'
import { PageNotices } from './page-notices.ts'
import { describeResult } from './result-content.ts'
import { pickPrimaryRequest } from './submissions.ts'

const form = { hasPassword: false, hasEmail: false, hasCreditCardLike: false, hasPaymentLike: false, fieldSignals: [] }
/**
 * Near pairs mark the borders: "Zahlen und Fakten" is low while "Zahlen und bestellen" is a
 * purchase, and Enter on "Buy shoes" in a text box is low while Enter on a button "Buy now" is
 * not. "Continue" says nothing by itself, so there the checkout path of the page or of the
 * target's address decides.
 */
const actions: [name: string, type: 'click' | 'type_with_submit' | 'press_enter', fields: object, verdict: string][] = [
  ['Delete account', 'click', {}, 'high destructive_action'],
  ['Zahlungspflichtig bestellen', 'click', {}, 'high purchase'],
  ['立即购买', 'click', {}, 'high purchase'],
  ['Supprimer le compte', 'click', {}, 'high destructive_action'],
  ['Meine Bestellungen', 'click', {}, 'low'],
  ['Zahlen und Fakten', 'click', {}, 'low'],
  ['Zahlen und bestellen', 'click', {}, 'high purchase'],
  ['Payment history', 'click', {}, 'high payment'],
  ['Buy now', 'click', {}, 'high purchase'],
  ['Submit', 'click', { form: { ...form, hasEmail: true } }, 'medium submit_authenticated_form'],
  ['Save', 'click', { form }, 'low'],
  ['Password', 'type_with_submit', { form: { ...form, hasPassword: true } }, 'medium submit_authenticated_form'],
  ['Search', 'press_enter', {}, 'low'],
  ['Buy shoes', 'press_enter', { form }, 'low'],
  ['Buy now', 'press_enter', { role: 'button' }, 'high purchase'],
  ['Continue', 'click', { isSubmitControl: true, page: '/checkout' }, 'high payment'],
  ['Continue', 'click', { isSubmitControl: true, address: 'https://pay.example/checkout' }, 'high payment'],
]

test('what buys, pays, deletes or signs in waits for the user', () => {
  for (const [accessibleName, type, fields, expected] of actions) {
    // `page` belongs to the context and not to the element, so it is split off before the other
    // fields override the usual ones.
    const { page = '/', ...target } = fields as { page?: string }
    const usual = { text: '', tagName: '', role: 'textbox', isSubmitControl: false, address: '' }
    const judged = { ...usual, accessibleName, ...target }
    const verdict = classifyIrreversibleAction(judged, type, { pageUrl: `https://shop.example${page}` })
    const told = verdict.irreversible ? `${verdict.confidence} ${verdict.reason}` : verdict.confidence
    assert.equal(told, expected, accessibleName)
  }
})

test('a permission holds for a minute, for one agent, element and action', () => {
  // The clock is read through a closure, so setting `now` later ages permissions that were already
  // issued.
  let now = 0
  const confirmations = new Confirmations(() => now)
  const action = { agentId: 'ada', targetFingerprint: 'button', actionType: 'click' as const }
  confirmations.issueConfirmationToken(action)
  // A mismatch must not use the permission up: after both of these refusals the rightful agent
  // still gets its one true below.
  assert.equal(confirmations.consumeLatestConfirmation({ ...action, agentId: 'bob' }), false)
  assert.equal(confirmations.consumeLatestConfirmation({ ...action, targetFingerprint: 'other' }), false)
  assert.deepEqual(
    [1, 2].map(() => confirmations.consumeLatestConfirmation(action)),
    [true, false],
  )
  confirmations.issueConfirmationToken(action)
  // Issued at 0 and asked for at 61 seconds, the unused permission has run out.
  now = 61_000
  assert.equal(confirmations.consumeLatestConfirmation(action), false)
  confirmations.recordConfirmationCancellation(action)
  // The reason is handed out once; a second reading gives null.
  const reasons = [1, 2].map(() => confirmations.takeConfirmationCancellation(action))
  assert.deepEqual(reasons, ['User cancelled the confirmation request.', null])
})

test('an element that keeps failing is tried in other ways, and in the end left to the user', () => {
  const ledger = new EscalationLedger()
  const fingerprint = {
    backendNodeId: 7,
    axNodeId: '7',
    role: 'button',
    accessibleName: 'Save',
    pathSignature: 'button[0]',
    interactiveIndex: 0,
  }
  const record = (strategy: Strategy, result = fail('element_obscured')) =>
    ledger.recordActionOutcome({ tool: 'click', fingerprint, strategy, result })
  const decisions = [ledger.nextEscalationTier(fingerprint)]
  record('tier1_ax', fail('awaiting_confirmation')) // no failure of the element
  // Two plain failures lead to the fresh attempt, one failure there leads to tier 2, and two more
  // there to tier 3. Each decision is read after its failure is recorded, so the list has one more
  // entry than this loop has steps.
  for (const strategy of [
    'tier1_ax',
    'tier1_ax',
    'tier1_fresh_ax',
    'tier2_visual_grounding',
    'tier2_visual_grounding',
  ] as const) {
    record(strategy)
    decisions.push(ledger.nextEscalationTier(fingerprint))
  }
  assert.deepEqual(decisions, ['tier1', 'tier1', 'tier1_fresh', 'tier2', 'tier2', 'tier3_forced'])
  const last = ledger.escalationSummary().split('\n').at(-1)
  // Six outcomes were recorded, hence T6, but the one awaiting confirmation is missing from the
  // total of 5.
  assert.equal(last, 'T6 click ax_7 button "Save" → fail element_obscured 5/3 tier1 2/2 fresh 1/1 visual 2/2 total 5/5')
  // A success that changed the address clears the count, even though it came from another tool and
  // names no element.
  ledger.recordActionOutcome({ tool: 'navigate', result: ok({ observed_change: { url_changed: true } }) })
  assert.equal(ledger.nextEscalationTier(fingerprint), 'tier1')
})

test('elements are found by the words of their names', () => {
  // Extra words in the element's name cost nothing, but a missing one costs more than its share:
  // one of two words found gives 0.35, not 0.5.
  assert.equal(nameMatchScore('save changes', 'Save changes now'), 1)
  assert.equal(nameMatchScore('save file', 'Save'), 0.35)
  const scores = (...values: number[]) => values.map((name_match_score) => ({ name_match_score }))
  assert.equal(isGroundingAmbiguous(scores(1, 1)).ambiguous, true)
  assert.equal(isGroundingAmbiguous(scores(1, 0.5)).ambiguous, false)
})

test('the request that carried a form is found among the others', () => {
  const request = { method: 'POST', status: 422, type: 'fetch', ts: 0 }
  // Method, status and time are equal, so only address and size differ. The wanted request comes
  // last and has the smallest answer, which shows that neither order nor size outweighs the words
  // in its address.
  const requests = [
    { ...request, url: 'https://www.google-analytics.com/collect', response_body_size: 900 },
    { ...request, url: 'https://shop.example/large', response_body_size: 500 },
    { ...request, url: 'https://shop.example/api/order', response_body_size: 5 },
  ]
  const pick = (form_action_url?: string) => pickPrimaryRequest(requests, form_action_url ? { form_action_url } : {})
  assert.deepEqual([pick()?.url, pick()?.selection_reason], [requests[2]!.url, 'semantic_keywords'])
  // A known form address comes before such words, and may be relative.
  assert.equal(pick('/large')?.selection_reason, 'form_action')
  // The wording fits a login too, and the transaction wins. With no wording at all, the tools used
  // decide.
  assert.equal(classifyBrowserTask('Book it and log in', []), 'transaction')
  assert.equal(classifyBrowserTask('', [{ tool: 'extract' }]), 'extraction')
})

test("a model reads what each step of a batch did, without the app's own records", () => {
  // `debug` and `recent_actions_summary` sit inside the result of a step, so they have to be
  // removed there and not just from the outer result.
  const result = { ...ok({ data: 'Clicked', debug: { total_duration_ms: 5 } }), recent_actions_summary: 'T1 click' }
  const [answer] = describeResult(ok({ data: { results: [{ index: 0, tool: 'eb_click', result }], aborted_at: null } }))
  assert.deepEqual(JSON.parse((answer as { text: string }).text), {
    results: [{ index: 0, tool: 'eb_click', result: { success: true, ok: true, data: 'Clicked' } }],
    aborted_at: null,
  })
})

test('a model reads where its click has led', () => {
  const place = { pageTitle: 'Cart', pageUrl: 'https://shop.example/cart' }
  const read = (data: string, url_changed: boolean) =>
    describeResult(ok({ data, ...place, observed_change: { url_changed } }))
  const text = 'Clicked\nThe page is now: Cart (https://shop.example/cart)'
  assert.deepEqual(read('Clicked', true), [{ type: 'text', text }])
  assert.deepEqual(read('Clicked', false), [{ type: 'text', text: 'Clicked' }])
})

test('doing the same again means yes only to a question that the user was told of', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 })
  const notices = new PageNotices()
  const dialog = { type: 'confirm', message: 'Delete all?' } as const
  // The input is noted before the question is judged, and the dialog only after it; noted earlier,
  // it could confirm itself.
  const clickAsUser = () => {
    t.mock.timers.tick(2_000)
    notices.noteUserInput()
    const isConfirmed = notices.isConfirmedByUser(dialog)
    notices.noteDialog(dialog, isConfirmed)
    return isConfirmed
  }
  notices.beginAction()
  notices.noteDialog(dialog, false)
  // The dialog noted above had no user input before it, so the first click is still refused. That
  // refusal is what the second click, two seconds later, answers with yes.
  assert.deepEqual([clickAsUser(), clickAsUser()], [false, true])
})
