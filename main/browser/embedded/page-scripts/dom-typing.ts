/**
 * Makes sure that typed text has arrived: some editors ignore the keys of the DevTools protocol. With `probe`, before anything
 * is typed, it only tells what the field holds.
 */
export type DomTypeOutcome = {
  /**
   * True when the field holds the wanted text, but also when its text merely became another one: a
   * field that turns "1234" into "1,234" has still taken it. It is true as well where nothing had
   * to be written.
   */
  ok: boolean
  /**
   * Compares the text before and after with runs of white space made one, so a difference in
   * spaces alone is no change. The answers given before anything is written have false here.
   */
  changed: boolean
  /**
   * `already_satisfied` has three causes: a candidate holds the text, the page took it out of the
   * field after an `input` event, or, when appending, the field no longer holds what it held
   * before the typing. `no_number` comes from a number field, which turns a value such as "abc"
   * into an empty one. `dom_inserted` only says that writing was tried; `ok` tells whether it
   * worked. The script itself never answers `no_room` or `resolve_failed`.
   */
  reason:
    | 'no_editable_candidate'
    | 'already_satisfied'
    | 'dom_inserted'
    | 'no_number'
    | 'no_room'
    | 'exception'
    | 'resolve_failed'
  /**
   * Put together from tag, id, classes, role and label, such as `input#q.search[label="Search"]`.
   * It names the field that was chosen, which may lie inside the given element or be the focused
   * one; with `no_editable_candidate` it names the given element.
   */
  target?: string
  /**
   * Set by the script only together with `exception`. A probe that fails answers null instead.
   */
  error?: string
}
/**
 * A probe answers `{ text }` or null, not a `DomTypeOutcome`, and starts listening for the first
 * `input` event, so it has to run before the keys are sent. Its text is meant to come back as
 * `before`, which counts only when `clear` is false: if "ab" has become "ab c", the text has
 * arrived and isn't added again. With null, this comparison is left out.
 */
export type DomTypePayload = { text: string; clear: boolean; before?: string | null } | { probe: true }

/**
 * Candidates are sorted: the target, then what lies in it, then the focused element. Each keeps
 * the source under which it was first found, so the target must be collected first. A focused
 * container around the target is not searched, or a neighbouring field could be filled. Native
 * fields are written through the setter of the prototype, because frameworks such as React put
 * their own `value` on the element and would miss the change. Other editors get `insertText`, and
 * plain `textContent` only if that fails. The events follow the writing, so that listeners read
 * the new text. `String.raw` keeps the backslashes of the patterns.
 */
export const DOM_TYPE_FALLBACK_SCRIPT = String.raw`(target, { text = '', clear = true, before = null, probe = false }) => {
  const tidy = (value) => String(value ?? '').replace(/\s+/g, ' ').trim()
  const editorAttributes = ['true', '', 'plaintext-only']
  const textTypes = ['text', 'search', 'email', 'url', 'tel', 'password', 'number', 'date', 'datetime-local', 'month', 'week',
    'time', 'color']
  const selector = 'input:not([type=hidden]), textarea, [contenteditable=true], [contenteditable=""], ' +
    '[contenteditable=plaintext-only], [role=textbox], .ProseMirror, [data-lexical-editor]'

  const describe = (element) => {
    if (element?.nodeType !== 1) return 'unknown'
    const classes = [...element.classList].join('.').slice(0, 80)
    const role = element.getAttribute('role')
    const label = ['aria-label', 'placeholder', 'name'].map((name) => element.getAttribute(name)).find(Boolean)
    return element.tagName.toLowerCase() + (element.id && '#' + element.id) + (classes && '.' + classes) +
      (role ? '[role=' + role + ']' : '') + (label ? '[label="' + label.slice(0, 80) + '"]' : '')
  }
  const isVisible = (element) => {
    if (element.getAttribute('type') === 'hidden') return false
    const box = element.getBoundingClientRect()
    if (box.width === 0 && box.height === 0) return false
    const style = getComputedStyle(element)
    return !style || (style.display !== 'none' && style.visibility !== 'hidden' && style.pointerEvents !== 'none')
  }
  const isDisabled = (element) => element.disabled === true || element.readOnly === true ||
    element.getAttribute('aria-disabled') === 'true' || Boolean(element.getAttribute('disabled'))
  const isNative = (element) => element.tagName === 'TEXTAREA' ||
    (element.tagName === 'INPUT' && textTypes.includes((element.getAttribute('type') || 'text').toLowerCase()))
  const isEditable = (element) => !isDisabled(element) && (isNative(element) || element.isContentEditable ||
    editorAttributes.includes(element.getAttribute('contenteditable')) ||
    (element.getAttribute('role') ?? '').toLowerCase() === 'textbox' ||
    element.classList.contains('ProseMirror') || element.hasAttribute('data-lexical-editor'))
  const textOf = (element) => (isNative(element) ? element.value : element.innerText || element.textContent || '')
  const isSatisfied = (element) => {
    const [current, wanted] = [tidy(textOf(element)), tidy(text)]
    if (!wanted) return clear ? current === '' : true
    return clear ? current === wanted : current.includes(wanted)
  }

  try {
    const candidates = []
    const visited = new Set()
    const offer = (element, source) => {
      if (candidates.some((candidate) => candidate.element === element)) return
      if (isEditable(element) && isVisible(element)) candidates.push({ element, source })
    }
    const collect = (container, source) => {
      if (!container || visited.has(container)) return
      visited.add(container)
      if (container.nodeType === 1) offer(container, source)
      if (container !== target && container.contains(target)) return // its other fields were not meant
      collect(container.shadowRoot, source + ':shadow')
      for (const element of container.querySelectorAll(selector)) offer(element, source + ':descendant')
      for (const element of container.querySelectorAll('*')) collect(element.shadowRoot, source + ':shadow')
    }
    let deepActive = document.activeElement
    for (let level = 0; level < 8 && deepActive?.shadowRoot?.activeElement; level++) {
      deepActive = deepActive.shadowRoot.activeElement
    }
    collect(target, 'target')
    collect(deepActive, 'deep-active')
    collect(document.activeElement, 'active')
    const priorityOf = ({ source }) => source === 'target' ? 0 : source.startsWith('target') ? 1 :
      source === 'deep-active' ? 2 : source === 'active' ? 3 : source.startsWith('active') ? 4 : 8
    candidates.sort((one, other) => priorityOf(one) - priorityOf(other))

    const first = candidates[0]?.element
    const arrival = Symbol.for('tarvio text arrived')
    if (probe) {
      window[arrival] = false
      addEventListener('input', () => { window[arrival] = true }, { once: true, capture: true })
      return first ? { text: textOf(first) } : null
    }
    if (!first) return { ok: false, changed: false, reason: 'no_editable_candidate', target: describe(target) }
    const satisfied = candidates.find(({ element }) => isSatisfied(element))
    if (satisfied) {
      return { ok: true, changed: false, reason: 'already_satisfied', target: describe(satisfied.element) }
    }
    const earlier = textOf(first)
    // A page may take the text out of the field at once, as with the recipients of a mail: it would have them twice.
    const isTaken = window[arrival] && !tidy(earlier)
    // A field may write the text in its own way: what has arrived must not be typed again behind it.
    if (isTaken || (!clear && before !== null && earlier !== before)) {
      return { ok: true, changed: false, reason: 'already_satisfied', target: describe(first) }
    }

    try { first.focus({ preventScroll: true }) } catch { first.focus() }
    const tellPage = () => {
      const event = { data: text, inputType: 'insertText', bubbles: true, composed: true }
      try { first.dispatchEvent(new InputEvent('beforeinput', { ...event, cancelable: true })) } catch {}
      first.dispatchEvent(typeof InputEvent === 'function' ? new InputEvent('input', event)
        : new Event('input', { bubbles: true, composed: true }))
      first.dispatchEvent(new Event('change', { bubbles: true, composed: true }))
    }
    if (isNative(first)) {
      const value = clear ? text : earlier + text
      const prototype = first.tagName === 'TEXTAREA' ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype
      const setter = Object.getOwnPropertyDescriptor(prototype, 'value')?.set
      if (setter) setter.call(first, value)
      else first.value = value
      if (first.type === 'number' && tidy(text) && !first.value) {
        return { ok: false, changed: false, reason: 'no_number', target: describe(first) }
      }
    } else {
      if (clear) getSelection().selectAllChildren(first)
      const isInserted = document.execCommand('insertText', false, text)
      if (!isInserted || !isSatisfied(first)) first.textContent = clear ? text : earlier + text
    }
    tellPage()
    const changed = tidy(textOf(first)) !== tidy(earlier)
    return { ok: isSatisfied(first) || changed, changed, reason: 'dom_inserted', target: describe(first) }
  } catch (error) {
    return probe ? null : { ok: false, changed: false, reason: 'exception', error: String(error?.message ?? error) }
  }
}`
