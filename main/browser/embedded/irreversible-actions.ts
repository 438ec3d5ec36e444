/** Judges by its words whether an action buys, pays, books, deletes or signs something, so that the user has to allow it. */
import type { BrowserConfirmationRequest, ConfirmationActionType } from '../../../window-bridge/browser.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import { CONTROL_ROLES } from './page-snapshot.ts'
import { isSwitchedOn } from './switches.ts'

type Verdict =
  | { irreversible: true; reason: string; confidence: 'high' | 'medium'; signals: string[] }
  | { irreversible: false; confidence: 'low'; signals: string[] }
type JudgedTarget = Pick<
  ConfirmationTarget,
  'accessibleName' | 'text' | 'tagName' | 'role' | 'isSubmitControl' | 'address' | 'form'
>

/** Of shops in other languages, which agents use as well. "Zahlen und Fakten" are figures, and on most German companies' sites. */
const BUYING_ELSEWHERE = [
  '(?:立即|确认|去)?(?:购买|支付|付款)|提交订单|立即購買|結帳',
  'comprar|pagar|(?:finalizar|realizar|confirmar) (?:la |el |a |o )?(?:compra|pedido|pago|pagamento)',
  'شراء|ادفع|اشتر|تأكيد الطلب',
  'acheter|payer|commander|(?:passer|valider|confirmer) (?:la |ma )?commande',
  'купить|оплатить|заказать|оформить заказ',
  '(?:jetzt |kostenpflichtig |zahlungspflichtig )?(?:kaufen|bestellen|zahlen(?!,? (?:(?:und|&) )?(?:daten|fakten))|bezahlen)|bestellung (?:abschließen|abschicken|aufgeben)',
  '(?:今すぐ)?(?:購入|買う)(?:する)?|注文を確定(?:する)?|(?:바로 ?)?구매(?:하기)?|결제하기|주문하기',
  'acquista|compra|paga|ordina ora|satın al|ödeme yap|siparişi tamamla|kup teraz|kupuję|zapłać|zamawiam|(?:nu )?kopen|betalen|köp|betala',
]
/**
 * VERBS allows no further letter behind these words, so the short "sil" doesn't fit "Silver".
 */
const DELETING_ELSEWHERE =
  '删除|刪除|eliminar|borrar|excluir|حذف|supprimer|удалить|löschen|削除(?:する)?|삭제(?:하기)?|elimina|sil|usuń|verwijderen|ta bort'

/** The English ones without a word boundary behind them: "Payment" begins with "pay". */
const VERBS: [verb: string, pattern: RegExp][] = [
  [
    'purchase/payment',
    /^(?:buy|purchase|pay|place order|complete order|confirm purchase|confirm payment|submit payment)/i,
  ],
  ['booking', /^(?:book now|book flight|reserve now)/i],
  ['destructive', /^(?:delete|remove|destroy|wipe|cancel subscription|close account|deactivate)/i],
  ['purchase/payment', new RegExp(`^(?:${BUYING_ELSEWHERE.join('|')})(?!\\p{L})`, 'iu')],
  ['destructive', new RegExp(`^(?:${DELETING_ELSEWHERE})(?!\\p{L})`, 'iu')],
]
/**
 * Not anchored, so it fits anywhere in a path, as in "/shop/checkout/2".
 */
const PAYMENT_PATH = /checkout|payment|billing|purchase|order\/confirm|subscribe/i
/**
 * Has to be the whole name: "Save" fits, "Save draft" doesn't.
 */
const GENERIC = /^(?:submit|save)$/i

/**
 * confirmationCategory searches this sentence and the next one too, so their wording matters:
 * "password" leads to submit_authenticated_form. An added "order" or "book" would change the
 * category.
 */
const SENT_WITH_ENTER = 'Enter/submit would submit a form with password, credit-card, or payment-related fields'
const SENT_WITH_BUTTON = 'submit-like target in a form with email, password, credit-card, or payment-related fields'

/** The first that fits decides. */
const CATEGORIES: [category: string, searched: 'all' | 'name' | 'place', pattern: RegExp][] = [
  ['booking', 'all', /book|reserve/i],
  ['destructive_action', 'all', /destructive|delete|remove|destroy|wipe|cancel subscription|close account|deactivate/i],
  ['purchase', 'name', /^(?:buy|purchase|place order|complete order|confirm purchase)/i],
  ['payment', 'place', /payment|pay|charge|billing|checkout|card/i],
  ['purchase', 'all', /purchase|order/i],
  ['submit_authenticated_form', 'all', /password|email|publish|post|submit/i],
  ['account_modification', 'all', /account|subscribe/i],
]

/**
 * Gathers hard signals, each of which is enough for high confidence, and soft ones, which give
 * medium when they stand alone. With neither the action is harmless.
 */
export function classifyIrreversibleAction(
  target: JudgedTarget,
  actionType: ConfirmationActionType,
  page: Pick<BrowserConfirmationRequest, 'pageUrl'>,
): Verdict {
  const harmless = (signals: string[] = []): Verdict => ({ irreversible: false, confidence: 'low', signals })
  if (isSwitchedOn('TARVIO_DISABLE_CONFIRMATION_GATE')) return harmless()

  const { accessibleName, text, tagName, role, isSubmitControl, address, form } = target
  const fullText = tidy(`${accessibleName} ${text}`)
  // The verbs are only looked for at the beginning of this name; the visible text stands in when
  // there is no accessible name.
  const name = tidy(accessibleName || text)
  // Takes the page and the target's own address, in this order. What can't be parsed as a URL is
  // searched as it stands.
  const paths = [page.pageUrl, address].map((url) => URL.parse(url)?.pathname ?? url)
  const path = paths.find((each) => PAYMENT_PATH.test(each)) ?? paths[0]! // a shop may take the money in a frame
  const isSensitive = Boolean(form && (form.hasPassword || form.hasCreditCardLike || form.hasPaymentLike))
  // An email field alone doesn't make a form sensitive. It only counts below, for names such as
  // "Submit" or "Send".
  const isAuthenticated = isSensitive || Boolean(form?.hasEmail)

  // On a button or a link, Enter does what a click does.
  const isClicked = ['button', 'link', 'menuitem'].includes(role) || ['button', 'a'].includes(tagName)
  // Enter in a plain search field ends here, before any word is judged. A submit control, a
  // sensitive form, or a focused button or link goes on to the checks.
  if (actionType === 'press_enter' && !isSubmitControl && !isSensitive && !isClicked) {
    const note =
      'Enter on generic submit/save context ignored because focused target is not submit-like or payment/auth form-bound'
    return harmless(GENERIC.test(name) ? [note] : [])
  }

  // The signal names the kind of verb in English, which is what lets confirmationCategory sort
  // foreign names: "Kaufen" is found as a purchase by the "purchase/payment" in this text.
  const hard = VERBS.filter(([, pattern]) => pattern.test(name)).map(
    ([verb]) => `accessible name starts with ${verb} verb: "${accessibleName || text}"`,
  )
  // Looks at the name and text as a whole, so "Continue and pay €20" is caught although it doesn't
  // begin with a verb.
  if (/[$£€¥]/.test(fullText) && /pay|charge|purchase|buy|order/i.test(fullText)) {
    hard.push('target text combines a payment verb with a currency amount')
  }
  // What only looks like a button may be the one that pays.
  const isButtonByLook = actionType === 'click' && !CONTROL_ROLES.includes(role)
  // The path alone is not enough. On "/checkout" a click on an element whose role is not in
  // CONTROL_ROLES counts, while Enter needs a submit control.
  if (PAYMENT_PATH.test(path) && (isSubmitControl || isButtonByLook))
    hard.push(`payment-like URL path "${path}" plus submit-like target`)

  const soft: string[] = []
  // A click inside such a form is no signal by itself, otherwise every click into one of its
  // fields would ask the user.
  if (isSensitive && actionType !== 'click') soft.push(SENT_WITH_ENTER)
  if (/^(?:submit|send|publish|post)/i.test(name) && isAuthenticated) soft.push(SENT_WITH_BUTTON)
  if (/transfer|withdraw|wire|send money/i.test(fullText)) soft.push('target text references money movement')

  // Notes only explain the verdict; they are not among the reasons and so can't make an action
  // irreversible.
  const notes =
    GENERIC.test(name) && !isAuthenticated
      ? ['generic submit/save target on a form without authentication or payment signals']
      : []
  // With a hard signal the soft ones are still reported, but they no longer take part in choosing
  // the category.
  const [reasons, confidence] = hard.length > 0 ? ([hard, 'high'] as const) : ([soft, 'medium'] as const)
  if (reasons.length === 0) return harmless(notes)
  const signals = hard.length > 0 ? [...hard, ...soft, ...notes] : [...soft, ...notes]
  return { irreversible: true, reason: confirmationCategory(name, path, reasons), confidence, signals }
}

/**
 * The order of CATEGORIES settles overlaps: "Delete order" is a destructive_action, because that
 * pattern is tried before the one with "order". If nothing fits, it is a purchase.
 */
export function confirmationCategory(name: string, path: string, signals: string[]): string {
  // Payment is searched in name and path only, since the signals themselves speak of
  // "payment-related fields" and would turn every password form into a payment.
  const texts = { all: [name, path, ...signals].join(' '), name, place: `${name} ${path}` }
  return CATEGORIES.find(([, place, pattern]) => pattern.test(texts[place]))?.[0] ?? 'purchase'
}

/**
 * Line breaks and double spaces in a label would otherwise keep "Place\n order" from fitting
 * "place order", and a leading space would defeat the patterns anchored at the start.
 */
function tidy(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
