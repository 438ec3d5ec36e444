const withRole = (roles: string) => roles.replaceAll(/\w+/g, '[role=$&]').replaceAll(' ', ',')
const USABLE = `a[href]:not([role]), button:not([role]), input, select, textarea, label, summary,
  ${withRole('button link tab switch checkbox radio textbox searchbox combobox slider spinbutton')},
  ${withRole('menuitem menuitemradio menuitemcheckbox option treeitem')}`

/**
 * Runs on a document. Finds what can be pressed in the view without being a button or a link to the browser, such as the days of
 * many calendars and the rows of menus: there, the pointer becomes a hand.
 */
export const PRESSABLE_ELEMENTS_SCRIPT = `function () {
  const found = []
  const giveUpAt = performance.now() + 200
  const hasOwnText = ({ childNodes }) => [...childNodes].some(({ nodeType, data }) => nodeType === 3 && data.trim())
  const isInnermost = (element) =>
    element.childElementCount === 0 || element.firstElementChild.localName === 'svg' || hasOwnText(element)
  const inComponents = (root) => [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ? elementsIn(shadowRoot) : [])
  const elementsIn = (root) => [...root.querySelectorAll(':not(svg, svg *)'), ...inComponents(root)]
  const isUsable = (element) => {
    const { host } = element.getRootNode()
    return element.closest(${JSON.stringify(USABLE)}) !== null || (host !== undefined && isUsable(host))
  }
  for (const element of document.body ? elementsIn(document.body) : []) {
    if (found.length === 100 || performance.now() > giveUpAt) break
    if (!isInnermost(element)) continue
    const { top, left, bottom, right, width, height } = element.getBoundingClientRect()
    const isInView = width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth
    if (!isInView || getComputedStyle(element).cursor !== 'pointer') continue
    if (!isUsable(element)) found.push(element)
  }
  return found
}`

/** What a user would know an element by that has no name: its text, or else its kind, such as "button.icon-close". */
export const NAME_BY_LOOK_SCRIPT = `function () {
  const text = this.isContentEditable ? '' : (this.innerText ?? '').replace(/\\s+/g, ' ').trim()
  return text || [this.localName, ...this.classList].join('.') + (this.id && '#' + this.id)
}`
