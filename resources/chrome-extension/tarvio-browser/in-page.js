/** What the extension does in a page. It is put there anew for each command, so its names must not outlive it. */
{
  // Parts a selector wherever it enters a component or a frame. selectorOf writes it and findAll
  // splits at it, so both must keep to the same text.
  const JOINT = ' >>> '
  // Counts characters where a finished selector is measured, and steps where selectorOf climbs.
  const MAX_SELECTOR = 1_000
  const CLICKABLE =
    'a,button,input[type=button],input[type=submit],input[type=image],input[type=checkbox],input[type=radio],label,' +
    'summary,[role=button],[role=link],[role=tab],[role=menuitem],[role=option],[onclick]'
  // What typeText looks for when no selector is given. Buttons, ticks and file inputs are left
  // out, since they hold no typed text.
  const FIELDS =
    'input:not([type=hidden],[type=button],[type=submit],[type=reset],[type=image],[type=checkbox],[type=radio],' +
    '[type=file]),textarea,[contenteditable=""],[contenteditable=true],[contenteditable=plaintext-only]'
  const INTERACTIVE =
    'a[href],button,input:not([type=hidden]),select,textarea,[contenteditable=""],[contenteditable=true],' +
    '[role=button],[role=link],[role=tab],[role=menuitem],[role=checkbox],[role=option],summary'
  /** Fields that take only whole values, and such a value. */
  const WHOLE_VALUES = {
    date: '2027-01-31',
    'datetime-local': '2027-01-31T13:30',
    month: '2027-01',
    week: '2027-W04',
    time: '13:30',
    number: '12.5',
    range: '50',
    color: '#1a2b3c',
  }

  // ---- finding

  /** Of a component or a frame of the same site. */
  const innerRoot = (element) => element.shadowRoot ?? (element.localName.endsWith('frame') && element.contentDocument)
  // Goes depth first, the given root ahead of those inside it. Closed components and frames of
  // other sites give null and drop out, so nothing in them is found.
  const rootsIn = (root) => [
    root,
    ...Array.from(root.querySelectorAll('*'), innerRoot).filter(Boolean).flatMap(rootsIn),
  ]
  // The selector is matched in each root by itself and cannot reach across a border. Results come
  // root by root, the page's own first, not in the order seen on the screen.
  const findEverywhere = (selector) => rootsIn(document).flatMap((root) => [...root.querySelectorAll(selector)])

  /** No buttons to the browser, such as the days of many calendars, but the pointer becomes a hand over them. */
  const findPressable = () => {
    // Computed styles are costly on big pages. After 200 ms the remaining elements are passed over
    // without a word, so the list may be incomplete.
    const giveUpAt = performance.now() + 200
    const hasWords = ({ childNodes }) => [...childNodes].some(({ nodeType, data }) => nodeType === 3 && data.trim())
    // closest() stops at the border of a component, so the search goes on from its host. Otherwise
    // the inside of a custom button would be listed beside the button.
    const isUsable = (element) =>
      element.closest(`${INTERACTIVE},${CLICKABLE}`) ??
      (element.getRootNode().host && isUsable(element.getRootNode().host))
    // The pointer is inherited by everything inside an element. Asking for a leaf, an icon in
    // front or words of its own keeps bare wrappers out. The style is read after the cheaper
    // tests.
    return findEverywhere(':not(html, head, head *, body, svg, svg *)').filter(
      (element) =>
        performance.now() < giveUpAt &&
        (element.childElementCount === 0 || element.firstElementChild.localName === 'svg' || hasWords(element)) &&
        getComputedStyle(element).cursor === 'pointer' &&
        !isUsable(element),
    )
  }

  // A plain selector is tried on the page first, and in components and frames only if the page has
  // no match. A joined one is followed strictly, part by part.
  const findAll = (selector) => {
    const [outer, ...inner] = selector.split(JOINT)
    if (inner.length === 0) {
      const found = [...document.querySelectorAll(outer)]
      return found.length > 0 ? found : findEverywhere(outer)
    }
    // Each part is searched inside what the part before it found: in the component or frame that
    // it holds, or else among its descendants. A part without a match leaves an empty list.
    const roots = inner.reduce(
      (holders, part) => holders.flatMap((holder) => [...(innerRoot(holder) || holder).querySelectorAll(part)]),
      [...document.querySelectorAll(outer)],
    )
    return roots
  }

  // Climbs from the element until an id is unique or the root is reached, then puts the selector
  // of the holder in front. The second item of a list with the id "menu" becomes "#menu >
  // li:nth-child(2)".
  const selectorOf = (element) => {
    const root = element.getRootNode()
    // The host of a component or the element of a frame; the top page has neither, which ends the
    // recursion.
    const holder = root.host ?? root.defaultView?.frameElement
    const steps = []
    for (let at = element; at && at !== root; at = at.parentNode) {
      const name = at.getAttribute('id') // a form's own properties may be fields of it
      const id = name && `#${CSS.escape(name)}`
      // An id that occurs twice would lead to the wrong element, so such an element is named by
      // its place instead.
      if (id && id.length < MAX_SELECTOR && root.querySelectorAll(id).length === 1) {
        steps.unshift(id)
        break
      }
      // A component can have several elements at its top, so the place is kept there and :host
      // ties the path to the top. A document has a single one, whose name is enough.
      const isTop = at.parentNode === root
      let place = 1
      for (let other = at.previousElementSibling; other; other = other.previousElementSibling) place++
      const step = `${CSS.escape(at.localName)}:nth-child(${place})`
      steps.unshift(isTop && root.host ? `:host > ${step}` : isTop ? at.localName : step)
      // The path is cut off here and no longer leads to the element, but with so many steps it is
      // also too long for describePage, which leaves it out.
      if (steps.length > MAX_SELECTOR) break
    }
    return (holder ? selectorOf(holder) + JOINT : '') + steps.join(' > ')
  }

  // Also false for visibility: hidden. Size does not count here, so an element without any extent
  // still passes; isShown asks for that as well.
  const isVisible = (element) => element.checkVisibility({ visibilityProperty: true })
  const isShown = (element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > 0 && height > 0 && isVisible(element)
  }
  const tidy = (text) => text.trim().replace(/\s+/g, ' ')

  const labelOf = (element) => {
    // What the user has typed stays in the page.
    const isButton = ['button', 'submit', 'reset'].includes(element.type)
    // The first that is a string with more than blanks wins. The type is checked there because
    // isButton may give false and a property may be missing.
    const words = [
      element.getAttribute('aria-label'),
      element.localName === 'select' ? element.selectedOptions[0]?.text : element.innerText,
      isButton && element.value,
      element.labels?.[0]?.innerText,
      element.placeholder,
      element.title,
      element.querySelector('img[alt]')?.alt,
      element.alt,
      element.name,
    ]
    return tidy(words.find((word) => typeof word === 'string' && word.trim()) ?? '').slice(0, 200)
  }

  /** The one that is meant by its words. Among several that read alike, nobody can tell. */
  const findByWords = (words) => {
    const wanted = tidy(words).toLowerCase()
    // Empty words would be contained in every label, so they find nothing and clickElement reports
    // it.
    const named = wanted ? [...findEverywhere(CLICKABLE), ...findPressable()].filter(isShown) : []
    // Labels are read once for each element, as innerText may make the browser lay out the page
    // again.
    const read = new Map(named.map((element) => [element, labelOf(element).toLowerCase()]))
    const partly = named.filter((element) => read.get(element).includes(wanted))
    // The shortest text that holds the words is nearest to what was meant.
    const nearest = partly.reduce(
      (text, element) => (read.get(element).length < text.length ? read.get(element) : text),
      {
        length: Number.POSITIVE_INFINITY,
      },
    )
    // With "save" wanted, "Save" is taken before "Save draft". If nothing matched, this list is
    // empty too.
    const alike = partly.filter((element) => read.get(element) === nearest)
    // Drops what would lead to the same click: an element around another one that reads the same,
    // a label whose control is in the list, and later links to the same address.
    const different = alike.filter(
      (element, at) =>
        !alike.some((other) => other !== element && (element.contains(other) || element.control === other)) &&
        !alike.slice(0, at).some((other) => element.href && other.href === element.href),
    )
    // One is the answer; none gives undefined, which the caller turns into an error.
    if (different.length < 2) return different[0]
    const choices = different.slice(0, 10).map((element) => {
      const around = tidy(element.parentElement?.innerText ?? '').slice(0, 80)
      return `${selectorOf(element)} in "${around}"`
    })
    throw new Error(`${different.length} elements read "${words}". Name one by its selector: ${choices.join('; ')}`)
  }

  const need = (selector) => {
    // A hidden element is returned if there is no visible one, so that the caller can say it is
    // hidden instead of not found.
    const found = findAll(selector)
    const element = found.find(isVisible) ?? found[0]
    if (!element) throw new Error(`Element not found: ${selector}`)
    return element
  }

  // ---- acting

  /** Once the answer has gone out: the page may show a dialog, which would hold it back. */
  const afterwards = (act) => {
    // Clears itself before it acts, so the action runs once at most, even if it throws.
    globalThis.goOnForTarvio = () => {
      globalThis.goOnForTarvio = undefined
      act()
    }
  }

  /** What would open a new tab stays in this one. */
  const stayInTab = (opener) => {
    // The opener's own target counts before that of the page's base element. Setting the attribute
    // on the opener overrides both.
    const target = opener?.getAttribute('target') || document.querySelector('base[target]')?.target
    const isFrame = target && document.querySelector(`iframe[name="${CSS.escape(target)}"]`)
    // Named frames keep their target, since the page expects its answer there. A link with
    // "_blank" becomes "_self".
    if (opener && target && !isFrame && !/^_(self|parent|top)$/i.test(target)) opener.setAttribute('target', '_self')
  }

  const press = (element) => {
    stayInTab(element.closest('a,area'))
    // A button that sends a form opens what the form's target says, not one of its own link.
    stayInTab(element.form)
    if (element.click) element.click()
    else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true })) // a drawing
  }

  const contentOf = (field) => field.value ?? field.innerText

  // With clear, all is selected and the next insertion replaces it; without, the caret goes to the
  // end and the text is added. Selection and commands belong to the field's own document, which
  // may be that of a frame.
  const putCaret = (field, clear) => {
    const page = field.ownerDocument
    field.focus()
    if (clear) page.execCommand('selectAll')
    else page.getSelection().modify('move', 'forward', 'documentboundary')
  }

  // Only number fields can be added to: "12" and then "5" gives "125". The others take the text as
  // their whole new value. A refused value leaves the field as it was.
  const setWholeValue = (field, text, clear) => {
    const before = field.value
    const wanted = clear || field.type !== 'number' ? text : before + text
    field.value = wanted
    // Sliders and colours fall back to a value of their own, the others to none.
    const isExact = field.type === 'range' || field.type === 'color'
    // A slider up to 100 turns "500" into "100", which differs and is refused. A date field turns
    // "31.1.2027" into nothing. Colours are compared in small letters because the browser stores
    // them so.
    if (isExact ? field.value !== wanted.toLowerCase() : wanted && !field.value) {
      field.value = before
      throw new Error(
        `A ${field.type} field does not take "${wanted}". It takes values such as ${WHOLE_VALUES[field.type]}`,
      )
    }
    // A value set by a script raises no event, so the page would not notice it. The change event
    // follows in typeText.
    field.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }))
  }

  const pressEnter = (field) => {
    const { form } = field
    const button = form && [...form.elements].find(({ type }) => type === 'submit')
    // Checked now and not in afterwards, where an error could no longer be answered.
    if (button?.matches(':disabled')) throw new Error('The form cannot be sent yet: its button is disabled')
    const key = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true }
    afterwards(() => {
      // dispatchEvent gives false if the page cancelled the key. Then the page handles Enter
      // itself, and sending the form too would do it twice.
      const isLeftToBrowser =
        field.dispatchEvent(new KeyboardEvent('keydown', key)) &&
        field.dispatchEvent(new KeyboardEvent('keypress', key))
      // Keys made by a script do not send a form, so it is done here. Pressing the button also
      // runs the page's own click handlers.
      if (isLeftToBrowser && button) press(button)
      else if (isLeftToBrowser) form?.requestSubmit()
      field.dispatchEvent(new KeyboardEvent('keyup', key))
    })
  }

  /** Of a page, a frame or a component. A page that has only begun has none. */
  const textOf = (root) =>
    root.host
      ? Array.from(root.children, (child) => (isVisible(child) ? child.innerText : '')).join('\n')
      : (root.body?.innerText ?? '')

  // Called by name with a list of arguments, so their order must match the lists in commands.js.
  // What is returned goes back as the answer.
  const ACTIONS = {
    describePage(maxText, maxElements, skip) {
      // With maxText 4000 and skip 4000, characters 4000 to 8000 are returned, and truncated tells
      // whether more follow.
      const end = (skip ?? 0) + maxText
      const roots = rootsIn(document)
      const text = roots.map(textOf).filter(Boolean).join('\n')
      const elements = []
      const describe = (candidates) => {
        for (const element of candidates) {
          if (elements.length === maxElements) return
          const selector = isVisible(element) ? selectorOf(element) : ''
          if (!selector || selector.length > MAX_SELECTOR) continue
          const role = (element.getAttribute('role') ?? '').slice(0, 40)
          const text = labelOf(element) || element.classList.value.slice(0, 80) // which often names the icon
          // Kept as a string, so that "false" is still listed; elements that cannot be ticked give
          // nothing and get no such entry.
          const tick = /^(?:checkbox|radio)$/.test(element.type) ? `${element.checked}` : element.ariaChecked
          elements.push({ tag: element.localName.slice(0, 40), role, text, selector, ...(tick && { checked: tick }) })
        }
      }
      if (maxElements) {
        // Pages may hold very many: only those that are listed are looked at closely.
        const [inView, elsewhere] = [[], []]
        for (const element of [...findEverywhere(INTERACTIVE), ...findPressable()]) {
          const { width, height, top, bottom } = element.getBoundingClientRect()
          if (width > 0 && height > 0) (bottom > 0 && top < innerHeight ? inView : elsewhere).push(element)
        }
        // Both calls fill the same list up to maxElements, so what is on the screen comes first
        // and the rest takes the places left.
        describe(inView)
        describe(elsewhere)
      }
      // Why a form was not sent, the browser tells its user beside the page.
      const field = document.activeElement
      const refusal = field?.matches(':user-invalid') && `"${labelOf(field)}" was refused: ${field.validationMessage}`
      return {
        ...{ text: text.slice(skip ?? 0, end), truncated: text.length > end, elements },
        ...(refusal && { refusal }),
      }
    },

    isElementThere(selector, text) {
      // A selector counts before the text. One that cannot be parsed throws, and wait_for then
      // stops at once instead of waiting for its deadline.
      if (selector) return { isThere: findAll(selector).some(isVisible) }
      const words = `${text ?? ''}`.toLowerCase()
      return { isThere: rootsIn(document).some((root) => textOf(root).toLowerCase().includes(words)) }
    },

    clickElement(selector, text) {
      const element = selector ? need(selector) : findByWords(text ?? '')
      if (!element) throw new Error(text ? `Element not found: ${text}` : 'Neither selector nor text was given')
      if (element.matches(':disabled,[aria-disabled=true]')) throw new Error('The element is disabled')
      if (!isVisible(element)) throw new Error('The element is hidden')
      // Scrolling must be instant: the position is measured right after it, and a smooth scroll
      // would still be moving.
      element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
      const { left, top, width, height } = element.getBoundingClientRect()
      const place = { clientX: left + width / 2, clientY: top + height / 2 }
      const at = { bubbles: true, cancelable: true, composed: true, ...place }
      // All checks are done by now, so their errors still reach the caller; the events wait until
      // the answer is out.
      afterwards(() => {
        // Many menus open before they are clicked.
        element.dispatchEvent(new PointerEvent('pointerover', at))
        element.dispatchEvent(new MouseEvent('mouseover', at))
        element.dispatchEvent(new MouseEvent('mouseenter', { ...at, bubbles: false }))
        element.dispatchEvent(new PointerEvent('pointerdown', at))
        element.dispatchEvent(new MouseEvent('mousedown', at))
        // A mousedown made by a script does not move the focus as a real one does.
        element.focus?.()
        element.dispatchEvent(new PointerEvent('pointerup', at))
        element.dispatchEvent(new MouseEvent('mouseup', at))
        press(element)
      })
    },

    typeText(selector, text, clear, submit) {
      const isUsable = (field) => isVisible(field) && !field.matches(':disabled') && !field.readOnly
      let focused = document.activeElement
      // For a focus inside a component or frame, the page names only the holder, so this goes down
      // to the field itself.
      while (focused && innerRoot(focused)) focused = innerRoot(focused).activeElement
      const field = selector
        ? need(selector)
        : focused?.matches(FIELDS)
          ? focused
          : findEverywhere(FIELDS).find(isUsable)
      if (!field) throw new Error('Field not found')
      if (!field.matches(FIELDS) && !field.isContentEditable) throw new Error('The element takes no text')
      if (!isUsable(field)) {
        throw new Error('The field takes no typed text. Click it: many such fields open a calendar or a list')
      }
      field.scrollIntoView({ block: 'center', behavior: 'instant' })
      // Read before anything is typed, to tell afterwards whether the text was added to an older
      // one.
      const before = contentOf(field).trim()
      if (Object.hasOwn(WHOLE_VALUES, field.type ?? '')) setWholeValue(field, text, clear)
      else {
        putCaret(field, clear)
        // Inserted as if typed, so the browser raises the input events that editors and forms
        // listen to.
        if (text) field.ownerDocument.execCommand('insertText', false, text)
        else if (clear) field.ownerDocument.execCommand('delete')
      }
      field.dispatchEvent(new Event('change', { bubbles: true }))
      // Whoever has typed does not see what else is there, and would search for "rosestulips".
      const isAdded = text && before && !clear && contentOf(field) !== text
      // Comes last, so that the page has already heard of the new text when Enter arrives.
      if (submit) pressEnter(field)
      return {
        isSecret: field.type === 'password' || /password/.test(field.autocomplete),
        ...(isAdded && { note: 'The field held text already, and yours stands behind it. To replace it, set clear.' }),
      }
    },

    selectOption(selector, text, value, optionText) {
      const has = (words, wanted) =>
        tidy(words ?? '')
          .toLowerCase()
          .includes(tidy(wanted).toLowerCase())
      // A list is also known by the words of its options, which helps where it has no label.
      const isMeant = (list) =>
        has(labelOf(list), text) ||
        [
          list.name,
          ...Array.from(list.labels, (label) => label.innerText),
          ...Array.from(list.options, (option) => option.text),
        ].some((words) => has(words, text))
      const lists = selector ? findAll(selector) : findEverywhere('select').filter((list) => !text || isMeant(list))
      const list = lists.find(isVisible) ?? lists[0]
      if (list?.localName !== 'select') throw new Error(`Select not found: ${selector ?? text ?? ''}`)
      // Disabled options, also those of a disabled group, can neither be chosen nor appear among
      // the names in the error.
      const options = [...list.options].filter((option) => !option.matches(':disabled'))
      // A value must match exactly. Otherwise the text decides, a full match before a partial one:
      // "Fish" is not taken for "Fish and chips" if both are there.
      const option =
        (value || !optionText) && value !== null
          ? options.find((candidate) => candidate.value === `${value}`)
          : (options.find((candidate) => candidate.text.trim() === optionText) ??
            options.find((candidate) => optionText && has(candidate.text, optionText)))
      if (list.matches(':disabled')) throw new Error('The element is disabled')
      if (!option) {
        const names = options.map((candidate) => candidate.text).join(', ')
        throw new Error(`Option not found. There are: ${names.slice(0, 500)}`)
      }
      option.selected = true
      // Selecting by script raises neither event, and the page would go on with the old choice.
      for (const name of ['input', 'change']) list.dispatchEvent(new Event(name, { bubbles: true }))
    },

    scrollPage(direction, amount, selector, text) {
      if (text) {
        const holds = (element) =>
          [...element.childNodes].some(
            (node) => node.nodeType === 3 && node.data.toLowerCase().includes(text.toLowerCase()),
          )
        // Looks at an element's own text, not that of its children, so it stops at the innermost
        // one. Words split over several elements are not found.
        const element = findEverywhere('body *').find((candidate) => holds(candidate) && isVisible(candidate))
        if (!element) throw new Error(`Text not found: ${text}`)
        return element.scrollIntoView({ block: 'center', behavior: 'instant' })
      }
      const page = document.scrollingElement
      // One pixel of difference may come from rounding and does not count as something to scroll.
      const isLonger = (element) => element.scrollHeight > element.clientHeight + 1
      const canScroll = (element) => isLonger(element) && /auto|scroll/.test(getComputedStyle(element).overflowY)
      const size = ({ clientWidth, clientHeight }) => clientWidth * clientHeight
      const findInner = () =>
        findEverywhere('*')
          .filter(canScroll)
          .sort((one, other) => size(other) - size(one))[0]
      // Many apps keep the page itself fixed and scroll a part of it; then the largest such part
      // is taken.
      const container = selector ? need(selector) : isLonger(page) ? page : (findInner() ?? page)
      container.scrollBy({ top: direction === 'up' ? -amount : amount, behavior: 'instant' })
    },
  }

  /** What goes wrong is answered: an error that is thrown here would be lost. */
  globalThis.actForTarvio = (name, args) => {
    try {
      // Actions without facts of their own answer an empty object, so the caller can always take
      // the reply apart.
      return ACTIONS[name](...args) ?? {}
    } catch (error) {
      // Catches what fails before the answer. The part kept by afterwards runs later and outside
      // of this.
      return { fault: error.message }
    }
  }
}
