/** Tells of an element, and of the form around it, what the confirmation of a purchase or a deletion depends on. */
export type FormSignals = {
  /**
   * Judged by tag, type and six naming attributes together, so a text field called "old_password"
   * counts as well.
   */
  hasPassword: boolean
  /**
   * Here the word has to stand alone between spaces: "email" or "E-mail" counts, "user_email"
   * doesn't.
   */
  hasEmail: boolean
  hasCreditCardLike: boolean
  hasPaymentLike: boolean
  /**
   * The same findings in words, each once, in the order in which the fields brought them up.
   */
  fieldSignals: string[]
}

export type TargetDescriptor = {
  tagName: string
  inputType: string
  /**
   * A `button` without a type reads "submit", as the browser treats it; for other elements this
   * equals `inputType`.
   */
  buttonType: string
  /**
   * Empty for a password field, so that its value stays in the page.
   */
  text: string
  /**
   * The first that isn't empty of `aria-label`, `aria-labelledby`, title, text, placeholder, name
   * and id.
   */
  accessibleName: string
  role: string
  isSubmitControl: boolean
  /** Whether no other button or link of the page reads like it. */
  isOnly: boolean
  /** Of the page or the frame that it stands in; of a frame, its own. */
  address: string
  /**
   * Left out when no form surrounds the element in the top window. In a frame, the whole document
   * then stands in for the form, as a payment frame often has none.
   */
  form?: FormSignals
}

/**
 * Source text of a pattern, to be pasted into page scripts. It is bound only to the start of a
 * name: "Pay now" and "Payment" match, "Add to cart" doesn't.
 */
export const SUBMITTING_NAMES =
  '/^(?:submit|send|publish|post|buy|purchase|pay|place order|complete order|book|reserve|delete|remove)/i'

/**
 * Answers null for anything but an element. For `isOnly`, the element is among those it is
 * compared with, so exactly one match means that it is alone; two links "Delete" give two. An
 * element with no words, in a shadow root or in a frame is never called the only one, because its
 * twins may lie where this search doesn't reach.
 */
export const TARGET_DESCRIPTOR_SCRIPT = String.raw`(element) => {
  if (element?.nodeType !== 1) return null
  const tidy = (text) => String(text ?? '').replace(/\s+/g, ' ').trim().slice(0, 240)
  const textOf = (node) => (node.type === 'password' ? '' : tidy(node.innerText || node.textContent || node.value))
  const attribute = (name) => element.getAttribute(name) ?? ''

  const tagName = element.tagName.toLowerCase()
  const inputType = String(attribute('type') || (element.type ?? '')).toLowerCase()
  const buttonType = tagName === 'button' ? String(element.type || 'submit').toLowerCase() : inputType
  const text = textOf(element)
  const labelledBy = attribute('aria-labelledby')
    .split(/\s+/)
    .map((id) => id && element.getRootNode().getElementById?.(id))
    .flatMap((label) => (label ? [textOf(label)] : []))
    .filter(Boolean)
    .join(' ')
  const accessibleName = tidy(
    tidy(attribute('aria-label')) || labelledBy || tidy(attribute('title')) || text ||
      tidy(attribute('placeholder')) || tidy(attribute('name')) || tidy(attribute('id')),
  )
  const role = attribute('role')
  const isSubmitControl =
    (tagName === 'button' && buttonType === 'submit') ||
    (tagName === 'input' && ['submit', 'image'].includes(inputType)) ||
    (role === 'button' && ${SUBMITTING_NAMES}.test(accessibleName || text))

  const describeForm = (form) => {
    const found = new Set()
    // Many payment services keep each field of a card in a frame of its own.
    for (const field of form.querySelectorAll('input, textarea, select, iframe')) {
      const names = ['name', 'id', 'autocomplete', 'placeholder', 'aria-label', 'title'].map((name) => field.getAttribute(name) ?? '')
      const token = [field.tagName, field.getAttribute('type') ?? field.type ?? '', ...names].join(' ')
      if (/password/i.test(token)) found.add('password field')
      if (/(?:^|\s)e-?mail(?=\s|$)/i.test(token)) found.add('email field')
      if (/credit|card|cc-|cc_|cvc|cvv|expiry|expir|security code/i.test(token)) found.add('credit-card-like field')
      if (/payment|billing|checkout|purchase|order|amount|bank|routing|iban|account|transfer|withdraw|wire|money/i.test(token)) {
        found.add('payment-related field')
      }
    }
    return {
      hasPassword: found.has('password field'),
      hasEmail: found.has('email field'),
      hasCreditCardLike: found.has('credit-card-like field'),
      hasPaymentLike: found.has('payment-related field'),
      fieldSignals: [...found],
    }
  }
  const isInFrame = window !== top
  const wordsOf = (node) => tidy(node.textContent || node.value)
  const isOnly = ['button', 'a', 'input'].includes(tagName) && wordsOf(element) !== '' &&
    // Each card of a shop may be a component, or a frame, with a "Buy now" of its own.
    element.getRootNode() === document && !isInFrame &&
    [...document.querySelectorAll('button, a, input')].filter((other) => wordsOf(other) === wordsOf(element)).length === 1
  const form = element.closest('form') ?? (isInFrame ? document.documentElement : null)
  const address = tagName === 'iframe' ? element.src : element.ownerDocument.URL
  return {
    tagName, inputType, buttonType, text, accessibleName, role, isSubmitControl, isOnly, address,
    ...(form && { form: describeForm(form) }),
  }
}`
