/**
 * These run in the pages. The browser carries over each function alone, so none may use anything that stands outside it. What
 * goes wrong is answered as `fault`: an error that is thrown there would be lost.
 */

export function describePage(maxText, maxElements) {
  const INTERACTIVE =
    'a[href],button,input:not([type=hidden]),select,textarea,[contenteditable=""],[contenteditable=true],' +
    '[role=button],[role=link],[role=tab],[role=menuitem],[role=checkbox],[role=option],summary'
  const isShown = (element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > 0 && height > 0 && element.checkVisibility({ visibilityProperty: true })
  }
  const labelOf = (element) => {
    // What the user has typed stays in the page.
    const isButton = ['button', 'submit', 'reset'].includes(element.type)
    const words = [
      element.getAttribute('aria-label'),
      element.tagName === 'SELECT' ? element.selectedOptions[0]?.text : element.innerText,
      isButton && element.value,
      element.labels?.[0]?.innerText,
      element.placeholder,
      element.title,
      element.querySelector('img[alt]')?.alt,
      element.name,
    ]
    return (words.find((word) => typeof word === 'string' && word.trim()) ?? '')
      .trim()
      .replace(/\s+/g, ' ')
      .slice(0, 200)
  }
  const selectorOf = (element) => {
    const id = element.id && `#${CSS.escape(element.id)}`
    if (id && document.querySelectorAll(id).length === 1) return id
    const parent = element.parentElement
    const tag = CSS.escape(element.localName)
    if (!parent) return tag
    return `${selectorOf(parent)} > ${tag}:nth-child(${[...parent.children].indexOf(element) + 1})`
  }
  const isInView = (element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  }
  const text = document.body?.innerText ?? ''
  const shown = maxElements ? [...document.querySelectorAll(INTERACTIVE)].filter(isShown) : []
  const nearFirst = [...shown.filter(isInView), ...shown.filter((element) => !isInView(element))]
  return {
    url: location.href,
    title: document.title,
    text: text.slice(0, maxText),
    truncated: text.length > maxText,
    elements: nearFirst.slice(0, maxElements).map((element) => ({
      tag: element.localName,
      role: element.getAttribute('role') ?? '',
      text: labelOf(element),
      selector: selectorOf(element),
    })),
  }
}

export function isElementThere(selector, text) {
  const isShown = (element) => element.checkVisibility({ visibilityProperty: true })
  if (selector) return [...document.querySelectorAll(selector)].some(isShown)
  return (document.body?.innerText ?? '').toLowerCase().includes(`${text ?? ''}`.toLowerCase())
}

export function clickElement(selector, text) {
  const isShown = (element) => element.checkVisibility({ visibilityProperty: true })
  const wanted = `${text ?? ''}`.trim().toLowerCase()
  const find = () => {
    if (selector) return document.querySelector(selector)
    const CLICKABLE =
      'a,button,input[type=button],input[type=submit],input[type=checkbox],input[type=radio],label,summary,' +
      '[role=button],[role=link],[role=tab],[role=menuitem],[role=option],[onclick]'
    const label = (element) =>
      (element.getAttribute('aria-label') || element.innerText || element.value || element.title || '')
        .trim()
        .toLowerCase()
    const shown = wanted ? [...document.querySelectorAll(CLICKABLE)].filter(isShown) : []
    const partly = shown.filter((element) => label(element).includes(wanted))
    // The shortest text that holds the words is nearest to what was meant.
    return (
      shown.find((element) => label(element) === wanted) ??
      partly.sort((one, other) => label(one).length - label(other).length)[0]
    )
  }
  try {
    const element = find()
    if (!element) return { fault: `Element not found: ${selector ?? text ?? 'neither selector nor text was given'}` }
    if (element.disabled) return { fault: 'The element is disabled' }
    element.scrollIntoView({ block: 'center', inline: 'center' })
    const { left, top, width, height } = element.getBoundingClientRect()
    const at = { bubbles: true, cancelable: true, composed: true, clientX: left + width / 2, clientY: top + height / 2 }
    element.dispatchEvent(new PointerEvent('pointerdown', at))
    element.dispatchEvent(new MouseEvent('mousedown', at))
    element.focus?.()
    element.dispatchEvent(new PointerEvent('pointerup', at))
    element.dispatchEvent(new MouseEvent('mouseup', at))
    const link = element.closest('a[target]')
    link?.removeAttribute('target') // a new tab would open outside the workspace, or not at all
    element.click()
    return {}
  } catch (error) {
    return { fault: error.message }
  }
}

export function typeText(selector, text, clear, submit) {
  const FIELDS =
    'input:not([type=hidden],[type=button],[type=submit],[type=checkbox],[type=radio],[type=file]),textarea,' +
    '[contenteditable=""],[contenteditable=true]'
  const isUsable = (element) =>
    element.checkVisibility({ visibilityProperty: true }) && !element.disabled && !element.readOnly
  try {
    const focused = document.activeElement?.matches(FIELDS) ? document.activeElement : null
    const field = selector
      ? document.querySelector(selector)
      : (focused ?? [...document.querySelectorAll(FIELDS)].find(isUsable))
    if (!field) return { fault: `Field not found${selector ? `: ${selector}` : ''}` }
    const isInput = 'value' in field
    if (!isInput && !field.isContentEditable) return { fault: 'The element takes no text' }
    if (!isUsable(field)) return { fault: 'The field cannot be changed' }
    field.scrollIntoView({ block: 'center' })
    field.focus()
    const read = () => (isInput ? field.value : field.innerText)
    if (isInput && clear) field.select()
    else if (!isInput) {
      const range = document.createRange()
      range.selectNodeContents(field)
      if (!clear) range.collapse(false)
      getSelection().removeAllRanges()
      getSelection().addRange(range)
    }
    const before = read()
    if (text) document.execCommand('insertText', false, text)
    else if (clear) document.execCommand('delete')
    if (isInput && read() === before && (text || clear)) {
      // Dates and the like take only whole values.
      const prototype = field.localName === 'textarea' ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype
      Object.getOwnPropertyDescriptor(prototype, 'value').set.call(field, clear ? text : before + text)
      field.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }))
    }
    field.dispatchEvent(new Event('change', { bubbles: true }))
    if (!submit) return {}
    const key = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true }
    const isLeftToBrowser = field.dispatchEvent(new KeyboardEvent('keydown', key))
    field.dispatchEvent(new KeyboardEvent('keyup', key))
    if (isLeftToBrowser) field.form?.requestSubmit(field.form.querySelector('button:not([type]),[type=submit]'))
    return {}
  } catch (error) {
    return { fault: error.message }
  }
}

export function selectOption(selector, text, value, optionText) {
  const has = (words, wanted) => `${words ?? ''}`.toLowerCase().includes(`${wanted}`.toLowerCase())
  try {
    const lists = [...document.querySelectorAll('select')]
    const isMeant = (list) =>
      [list.getAttribute('aria-label'), list.name, ...[...(list.labels ?? [])].map((label) => label.innerText)].some(
        (words) => has(words, text),
      ) || [...list.options].some((option) => has(option.text, text))
    const list = selector ? document.querySelector(selector) : text ? lists.find(isMeant) : lists[0]
    if (list?.localName !== 'select') return { fault: `Select not found: ${selector ?? text ?? ''}` }
    const options = [...list.options]
    const option =
      value !== null && value !== undefined
        ? options.find((candidate) => candidate.value === `${value}`)
        : (options.find((candidate) => candidate.text.trim() === optionText) ??
          options.find((candidate) => optionText && has(candidate.text, optionText)))
    if (!option)
      return {
        fault: `Option not found. There are: ${options
          .map((candidate) => candidate.text)
          .join(', ')
          .slice(0, 500)}`,
      }
    list.value = option.value
    for (const name of ['input', 'change']) list.dispatchEvent(new Event(name, { bubbles: true }))
    return {}
  } catch (error) {
    return { fault: error.message }
  }
}

export function scrollPage(direction, amount, selector, text) {
  try {
    if (text) {
      const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
      while (walker.nextNode()) {
        const element = walker.currentNode.parentElement
        if (!walker.currentNode.data.toLowerCase().includes(text.toLowerCase()) || !element.checkVisibility()) continue
        element.scrollIntoView({ block: 'center' })
        return {}
      }
      return { fault: `Text not found: ${text}` }
    }
    const page = document.scrollingElement
    const canScroll = (element) =>
      element.scrollHeight > element.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(element).overflowY)
    const size = ({ clientWidth, clientHeight }) => clientWidth * clientHeight
    const inner = () =>
      [...document.querySelectorAll('*')].filter(canScroll).sort((one, other) => size(other) - size(one))[0]
    const container = selector
      ? document.querySelector(selector)
      : page.scrollHeight > page.clientHeight + 1
        ? page
        : (inner() ?? page)
    if (!container) return { fault: `Element not found: ${selector}` }
    container.scrollBy({ top: direction === 'up' ? -amount : amount, behavior: 'instant' })
    return {}
  } catch (error) {
    return { fault: error.message }
  }
}
