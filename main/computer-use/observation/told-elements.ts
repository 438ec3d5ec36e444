/** A large page has thousands of elements. Whole, two looks at it would fill most models, which then refuse to go on. */
const MAX_TREE_LENGTH = 80_000
const MAX_LIST_LENGTH = 40_000

export function shortenTree(text: string): string {
  return shortenLines(text, MAX_TREE_LENGTH)
}

export function shortenElementList(text: string): string {
  return shortenLines(text, MAX_LIST_LENGTH)
}

function shortenLines(text: string, length: number): string {
  if (text.length <= length) return text
  return `${text.slice(0, text.lastIndexOf('\n', length))}\n[There are more elements, which are not shown.]`
}
