import type { ElementNode } from '../desktop/elements.ts'

/** Without a name they only arrange others. */
const PLAIN_ROLES = new Set([
  'AXCell',
  'AXGroup',
  'AXHeading',
  'AXImage',
  'AXLayoutArea',
  'AXLayoutItem',
  'AXList',
  'AXMenu',
  'AXScrollArea',
  'AXSplitGroup',
  'AXSplitter',
  'AXStaticText',
  'AXToolbar',
  'AXUnknown',
])

/** Leaves out what says nothing: half of most windows. What lies in it moves up, and keeps its id. */
export function tidyTree(nodes: ElementNode[], parentName?: string): ElementNode[] {
  return nodes.flatMap(({ children = [], ...node }) => {
    const { role, name, value } = node
    const below = tidyTree(children, name ?? parentName)
    const isPlain = PLAIN_ROLES.has(role) && value === undefined
    const isEmptyWindow = role === 'AXWindow' && !name && !below.length
    if (isEmptyWindow || (isPlain && (!name || (role === 'AXStaticText' && name === parentName)))) return below
    return [below.length ? { ...node, children: below } : node]
  })
}
