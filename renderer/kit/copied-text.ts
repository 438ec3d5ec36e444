/** Each is drawn twice, for the eye and for those who listen. */
const FORMULA = '.kit-formula[data-source]'
const LEFT_OUT = 'button, iframe, audio, video, .kit-code > figcaption, annotation, .site-icon'
/** Its title has the words for which it stands. */
const ICON_OF_LINK = 'button[data-address]'
const OF_THE_PAGE = /^(?:class|style|title|role|tabindex|(?:aria|data)-.*)$/

/**
 * Other programs get what the user copies out of a text as it was written: each formula once, links that lead somewhere, and
 * neither buttons nor the colours of the theme.
 */
export function copyAsWritten(): () => void {
  const copy = (event: ClipboardEvent) => {
    const selection = getSelection()
    const isOfField = (event.target as Element).closest?.('input, textarea')
    if (event.defaultPrevented || isOfField || !selection || selection.isCollapsed) return
    const { text, html } = readRange(selection.getRangeAt(0))
    event.clipboardData!.setData('text/plain', text)
    event.clipboardData!.setData('text/html', html)
    event.preventDefault()
  }
  addEventListener('copy', copy)
  return () => removeEventListener('copy', copy)
}

function readRange(range: Range): { text: string; html: string } {
  const { commonAncestorContainer: common } = range
  const within = common instanceof Element ? common : common.parentElement!
  const formula = within.closest(FORMULA)
  if (formula) range.selectNode(formula)
  const around = formula?.parentElement ?? (within.matches('tr, tbody, thead') ? within.closest('table')! : within)
  const copied = around.cloneNode() as HTMLElement
  copied.append(range.cloneContents())
  for (const icon of copied.querySelectorAll<HTMLElement>(ICON_OF_LINK)) {
    icon.replaceWith(linkTo(icon.dataset.address!, [icon.title]))
  }
  for (const card of copied.querySelectorAll('.kit-image-card')) card.replaceWith(...card.querySelectorAll('img'))
  for (const element of copied.querySelectorAll(LEFT_OUT)) element.remove()
  around.after(copied) // only there does it have its line breaks
  try {
    return readCopy(copied)
  } finally {
    copied.remove()
  }
}

function readCopy(copied: HTMLElement) {
  removeUnselectable(copied)
  const formulas = Array.from(copied.querySelectorAll<HTMLElement>(FORMULA), (formula) => {
    const equation = formula.querySelector('math')
    formula.textContent = formula.dataset.source!
    return { formula, equation }
  })
  // biome-ignore lint/performance/useDomNodeTextContent: without the layout, a table would be one word.
  const text = copied.innerText
  for (const { formula, equation } of formulas) if (equation) formula.replaceChildren(equation)

  const elements = [copied, ...copied.querySelectorAll<HTMLElement>('*')]
  const withBlanks = elements.filter((element) => getComputedStyle(element).whiteSpace.startsWith('pre'))
  const isPartOfBlock = !isInline(copied) && !copied.matches('pre') && [...copied.children].every(isInline)
  for (const element of elements) {
    const address = element.matches('.kit-link') && element.title
    for (const { name } of [...element.attributes]) if (OF_THE_PAGE.test(name)) element.removeAttribute(name)
    if (address) element.replaceWith(linkTo(address, [...element.childNodes]))
  }
  for (const element of withBlanks) element.style.whiteSpace = 'pre-wrap'
  return { text, html: isPartOfBlock ? asWords(copied).outerHTML : copied.outerHTML }
}

const isInline = (element: Element) => getComputedStyle(element).display.startsWith('inline')

/** In the middle of another text, a word in its paragraph would become a paragraph there. */
function asWords({ childNodes, style }: HTMLElement): HTMLElement {
  const words = document.createElement('span')
  words.style.whiteSpace = style.whiteSpace
  words.append(...childNodes)
  return words
}

/** What the browser would leave out by itself, such as the numbers of lines. Within it, there may be a text again. */
function removeUnselectable(copied: HTMLElement) {
  const elements = [...copied.querySelectorAll('*')].filter(
    (element) => getComputedStyle(element).userSelect === 'none',
  )
  for (const element of elements) {
    for (const node of [...element.childNodes]) if (node instanceof Text) node.remove()
    if (!element.hasChildNodes()) element.remove()
  }
}

function linkTo(address: string, words: (Node | string)[]): Element {
  const link = document.createElement('a')
  link.href = address
  link.append(...words)
  return link
}
