/**
 * Runs on an element. Answers what tells it from others that read alike, such as the words of the row that a "Delete" stands in;
 * empty where no other does.
 */
export const SURROUNDINGS_SCRIPT = `function () {
  const tidy = (text) => (text ?? '').replace(/\\s+/g, ' ').trim()
  const root = this.getRootNode()
  const field = root.host?.localName === 'input' && root.host // this is the month, or so, of a date
  if (field) return tidy(field.labels[0]?.innerText || field.ariaLabel || field.name)
  const isButton = ({ type }) => ['button', 'submit', 'reset'].includes(type)
  const wordsOf = (element) =>
    tidy(element.ariaLabel || element.textContent || (isButton(element) && element.value) || element.type)
  const words = wordsOf(this)
  const isOther = (element) => element !== this && wordsOf(element) === words
  const holdsOther = (part) => [].some.call(part.querySelectorAll(this.localName), isOther)
  let row = this
  while (row.parentNode && !holdsOther(row.parentNode)) row = row.parentNode
  return row === this || row === root ? '' : tidy(row.innerText).slice(0, 80)
}`
