import type { ElementNode } from '../desktop/elements.ts'

/** One line for each element, indented by its level: `[0.2.1] AXButton "Save" (enabled, 60x30 @10,4)`. */
export function describeTree(tree: ElementNode[]): string {
  const lines: string[] = []
  const waiting = tree.map((node) => ({ node, level: 0 })).reverse() // a stack, since a tree may be deep
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, level } = next
    lines.push(`${'  '.repeat(level)}${describeElement(node)}`)
    for (const child of node.children?.toReversed() ?? []) waiting.push({ node: child, level: level + 1 })
  }
  return lines.join('\n')
}

/** In a text that a mail or a page shows, the next line could pass for another element, such as a harmless button. */
const LINE_BREAK = /\r\n?|[\n\u2028\u2029]/g

function describeElement({ id, role, name, states = [], value, isSecure, bbox }: ElementNode): string {
  const box = bbox && `${bbox[2]}x${bbox[3]} @${bbox[0]},${bbox[1]}`
  const shownValue = value !== undefined && `val="${value.replace(LINE_BREAK, '\\n')}"`
  const told = [...states, isSecure && 'secure', shownValue, box].filter(Boolean)
  return `[${id}] ${role}${name ? ` "${name.replace(LINE_BREAK, ' ')}"` : ''}${told.length ? ` (${told.join(', ')})` : ''}`
}
