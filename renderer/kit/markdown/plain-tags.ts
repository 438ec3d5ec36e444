import type { ElementContent } from 'hast'

/** Markdown has no marks for these, so models write them as HTML: most often a new line in a table's cell. */
const TAG = /^<(?<end>\/?)(?<name>br|sub|sup|kbd|u|b|i)\s*\/?>$/i

/** Draws the few tags above, without attributes. All other HTML stays a text. */
export function drawPlainTags(children: readonly ElementContent[]): ElementContent[] {
  const drawn: ElementContent[] = []
  const open: { tagName: string; at: number }[] = []
  for (const child of children) {
    const { end, name } = (child.type === 'raw' && TAG.exec(child.value.trim())?.groups) || {}
    const tagName = name?.toLowerCase()
    if (!tagName) drawn.push(child)
    else if (tagName === 'br') drawn.push(element(tagName, []))
    else if (!end) {
      open.push({ tagName, at: drawn.length })
      drawn.push(child)
    } else if (open.at(-1)?.tagName === tagName) {
      const [, ...content] = drawn.splice(open.pop()!.at)
      drawn.push(element(tagName, content))
    } else drawn.push(child)
  }
  return drawn
}

const element = (tagName: string, children: ElementContent[]): ElementContent => {
  return { type: 'element', tagName, properties: {}, children }
}
