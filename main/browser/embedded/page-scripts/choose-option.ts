/** Typing into a list of options chooses the one that is called so, as it does under the fingers of a user. */
export type ChosenOption = { changed: boolean; error?: string }

const LIST_NAMES = `(options) => options.map(({ label }) => '"' + label.trim() + '"').join(', ').slice(0, 1000)`

/** Runs on an element; empty for anything but a list of options. The browser shows them outside of the page. */
export const LIST_OPTIONS_SCRIPT = `function () {
  return this instanceof HTMLSelectElement ? (${LIST_NAMES})([...this.options]) : ''
}`

/** Runs on an element; null for anything but a list of options. */
export const CHOOSE_OPTION_SCRIPT = String.raw`function (text) {
  if (!(this instanceof HTMLSelectElement)) return null
  const tidy = (value) => String(value ?? '').replace(/\s+/g, ' ').trim().toLowerCase()
  const wanted = tidy(text)
  const options = [...this.options].filter(({ disabled }) => !disabled)
  const chosen =
    options.find((option) => tidy(option.label) === wanted || tidy(option.value) === wanted) ??
    options.find((option) => wanted && tidy(option.label).startsWith(wanted))
  if (!chosen) {
    return { changed: false, error: 'It has no such option, only ' + (${LIST_NAMES})(options) }
  }
  this.focus({ preventScroll: true })
  const changed = !chosen.selected
  chosen.selected = true
  if (changed) for (const name of ['input', 'change']) this.dispatchEvent(new Event(name, { bubbles: true, composed: true }))
  return { changed }
}`
