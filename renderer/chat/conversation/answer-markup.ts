/** Marks mentions and citations in the tree of an answer's elements: as `mark` and as `cite` with the source's place. */
import type { Element, ElementContent, Root } from 'hast'
import { splitMentions } from './mentions.ts'

const WITH_MENTIONS = new Set(['p', 'li', 'strong', 'em', 'blockquote', 'h1', 'h2', 'h3', 'h4', 'th', 'td'])
const WITH_CITATIONS = new Set(['p', 'li'])
const CODE = new Set(['code', 'pre'])

export function markAnswer(tree: Root, sourceCount: number): void {
  for (const child of tree.children) if (child.type === 'element') markElement(child, sourceCount, false)
}

/**
 * Changes the tree in place. `isCiting` is handed down: an `em` inside a `p` may hold citations,
 * while one inside an `h2` may not. Code ends the descent, so nothing below it is marked.
 */
function markElement(element: Element, sourceCount: number, isCiting: boolean) {
  if (CODE.has(element.tagName)) return
  const mayCite = isCiting || WITH_CITATIONS.has(element.tagName)
  element.children = element.children.flatMap((child): ElementContent[] => {
    if (child.type === 'element') markElement(child, sourceCount, mayCite)
    if (child.type !== 'text') return [child]
    const parts = WITH_MENTIONS.has(element.tagName) ? withMentions(child.value) : [child]
    // Mentions are split off first, and the remaining text is then searched for citations. Without
    // sources that second pass is left out.
    return mayCite && sourceCount ? parts.flatMap((part) => withCitations(part, sourceCount)) : parts
  })
}

function withMentions(value: string): ElementContent[] {
  return splitMentions(value).map(({ text, isMention }) =>
    isMention ? element('mark', { type: 'text', value: text }) : { type: 'text', value: text },
  )
}

/** "[1]" is the first source; a number that has none stays as it is. */
function withCitations(part: ElementContent, sourceCount: number): ElementContent[] {
  if (part.type !== 'text') return [part]
  // The group in the pattern keeps the numbers among the pieces: "see [2] and" becomes "see ",
  // "[2]" and " and". The lookbehind leaves "item[1]" in one piece, which the test for a whole
  // "[n]" then turns down.
  return part.value.split(/(?<![A-Za-z_])(\[\d+\])/).map((value) => {
    const number = /^\[(\d+)\]$/.exec(value)?.[1]
    const isSource = number !== undefined && Number(number) >= 1 && Number(number) <= sourceCount
    const text = { type: 'text' as const, value }
    return isSource ? element('cite', text) : text
  })
}

function element(tagName: string, ...children: ElementContent[]): Element {
  return { type: 'element', tagName, properties: {}, children }
}
