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
  'AXRow',
  'AXScrollArea',
  'AXScrollBar',
  'AXSplitGroup',
  'AXSplitter',
  'AXStaticText',
  'AXToolbar',
  'AXUnknown',
])

/** Programs keep some of them ready, with nothing in them. */
const AROUND_OTHERS = new Set(['AXMenuBar', 'AXTabGroup', 'AXWebArea', 'AXWindow'])

/** Leaves out what says nothing: half of most windows. What lies in it moves up, and keeps its id. */
export function tidyTree(nodes: ElementNode[], parentName?: string): ElementNode[] {
  return nodes.flatMap(({ children = [], ...node }) => {
    const { role, name, value, states = [] } = node
    const tellsMore = value !== undefined || states.some((state) => !/abled$/.test(state))
    const below = tidyTree(children, name ?? parentName)
    const isPlain = PLAIN_ROLES.has(role) && !tellsMore
    const isEmpty = AROUND_OTHERS.has(role) && !name && !below.length
    if (isEmpty || (isPlain && (!name || (role === 'AXStaticText' && name === parentName)))) return below
    return [below.length ? { ...node, children: below } : node]
  })
}
