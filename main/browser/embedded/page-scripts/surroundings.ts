/**
 * Runs on an element. Answers what tells it from others that read alike, such as the words of the row that a "Delete" stands in;
 * empty where no other does.
 */
export const SURROUNDINGS_SCRIPT = `function () {
  const tidy = (text) => String(text ?? '').replace(/\\s+/g, ' ').trim()
  const root = this.getRootNode()
  const field = root.host?.localName === 'input' && root.host // this is the month, or so, of a date
  if (field) return tidy(field.labels[0]?.innerText || field.ariaLabel || field.name)
  const isButton = ({ type }) => ['button', 'submit', 'reset'].includes(type)
  const wordsOf = (element) =>
    tidy(element.ariaLabel || element.textContent || (isButton(element) && element.value) || element.type)
  const words = wordsOf(this)
  const isOther = (element) => element !== this && wordsOf(element) === words
  const holdsOther = (part) => [].some.call(part.querySelectorAll(CSS.escape(this.localName)), isOther)
  // What holds more text is no row, and on a long page it would take seconds to look around each part.
  for (let row = this; row.parentNode && row.textContent.length < 5_000; row = row.parentNode) {
    if (holdsOther(row.parentNode)) return row === this ? '' : tidy(row.innerText).slice(0, 80)
  }
  return ''
}`
