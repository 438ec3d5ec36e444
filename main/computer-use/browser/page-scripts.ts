/** What runs in the page of the driven browser. */

/** Clicks what is there to be clicked around a text; answers whether the page has the text. */
export const clickTextScript = (text: string) => `((text) => {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  const isShown = (node) => node.parentElement.getClientRects().length > 0 // scripts have texts, too
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (!node.data.includes(text) || !isShown(node)) continue
    const isClickable = (element) =>
      /^(?:BUTTON|A|INPUT|SELECT)$/.test(element.tagName) || element.hasAttribute('onclick') ||
      element.getAttribute('role') === 'button' || element.getAttribute('tabindex') === '0'
    let element = node.parentElement
    while (!isClickable(element) && element.parentElement && element.parentElement !== document.body) {
      element = element.parentElement
    }
    const target = isClickable(element) ? element : node.parentElement // from there, its click reaches all around it
    target.click()
    return true
  }
  return false
})(${JSON.stringify(text)})`

/** A selector that fits several elements would click the first of them, so it gets the way to the one that is meant. */
export const listClickablesScript = (max: number) => `(() => {
  const isAlone = (selector) => document.querySelectorAll(selector).length === 1
  const pathOf = (element) => {
    const steps = []
    for (let at = element; at; at = at.parentElement) {
      const id = at.getAttribute('id')
      if (id && isAlone('#' + CSS.escape(id))) return ['#' + CSS.escape(id), ...steps].join(' > ')
      const place = [...(at.parentElement?.children ?? [at])].indexOf(at) + 1
      steps.unshift(CSS.escape(at.localName) + (at.parentElement ? ':nth-child(' + place + ')' : ''))
    }
    return steps.join(' > ')
  }
  const selectorOf = (element) => {
    const id = element.getAttribute('id')
    const tag = CSS.escape(element.localName)
    const [className] = element.classList
    const short = id ? '#' + CSS.escape(id) : className ? tag + '.' + CSS.escape(className) : tag
    return isAlone(short) ? short : pathOf(element)
  }
  const found = []
  const selector = 'a, button, input, select, textarea, [role="button"], [onclick], [tabindex]'
  for (const element of document.querySelectorAll(selector)) {
    if (found.length >= ${Number(max)}) break
    if (element.getClientRects().length === 0) continue
    const labels = ['placeholder', 'aria-label', 'title'].map((name) => element.getAttribute(name))
    const text = ((element.innerText ?? '').trim() || labels.find(Boolean) || '').slice(0, 60)
    if (!text && element.tagName !== 'INPUT') continue
    found.push({ index: found.length, tag: element.tagName.toLowerCase(), text, selector: selectorOf(element) })
  }
  return found
})()`

export const readTextScript = (max: number) => `(document.body?.innerText ?? '').slice(0, ${Number(max)})`

/** Of what has the keyboard, also within a frame of the same site or a component. */
export const IS_PASSWORD_FOCUSED = `(() => {
  let element = document.activeElement
  for (;;) {
    const inner = element?.shadowRoot ?? element?.contentDocument
    if (!inner?.activeElement) return element?.type === 'password'
    element = inner.activeElement
  }
})()`
