/** Finds elements in the tree that the model saw: depth first, in the order of the lists. */
import type { ElementBox, ElementNode } from '../desktop/elements.ts'

export type Point = { x: number; y: number }

/** A press on them does nothing. */
export const CONTAINER_ROLES: ReadonlySet<string> = new Set([
  'AXWindow',
  'AXDialog',
  'AXGroup',
  'AXSplitGroup',
  'AXScrollArea',
  'AXToolbar',
  'AXSplitter',
  'AXLayoutArea',
  'AXLayoutItem',
])
const WINDOW_ROLES: ReadonlySet<string> = new Set(['AXWindow', 'AXDialog'])
export const TYPEABLE_ROLES: ReadonlySet<string> = new Set([
  'AXTextArea',
  'AXTextField',
  'AXComboBox',
  'AXSearchField',
  'AXTextView',
])

export function findElementById(tree: ElementNode[], id: string): ElementNode | undefined {
  return walk(tree).find((node) => node.id === id)
}

export function findElementBBox(tree: ElementNode[], id: string): ElementBox | undefined {
  return walk(tree).find((node) => node.id === id && node.bbox)?.bbox
}

/** A text area comes first: beside the document there is often a small field to search in it. */
export function findTypeableElement(nodes: ElementNode[]): ElementNode | undefined {
  return (
    walk(nodes).find(({ role }) => role === 'AXTextArea') ?? walk(nodes).find(({ role }) => TYPEABLE_ROLES.has(role))
  )
}

/** The only one that can be meant, where nothing tells which. */
export function findOnlyTypeableElement(tree: ElementNode[]): ElementNode | undefined {
  const first = findTypeableElement(tree)
  const isRival = ({ id, role }: ElementNode) =>
    id !== first?.id && (first?.role === 'AXTextArea' ? role === first.role : TYPEABLE_ROLES.has(role))
  return walk(tree).some(isRival) ? undefined : first
}

export function hasPasswordField(tree: ElementNode[]): boolean {
  return walk(tree).some(({ isSecure }) => isSecure)
}

/** The window or dialog that the element belongs to: its id begins with theirs. */
export function findWindowOf(tree: ElementNode[], id: string): ElementNode | undefined {
  return walk(tree).find((node) => WINDOW_ROLES.has(node.role) && (id === node.id || id.startsWith(`${node.id}.`)))
}

export function bboxCenter([x, y, width, height]: ElementBox): Point {
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) }
}

function* walk(nodes: ElementNode[]): Generator<ElementNode, undefined> {
  for (const node of nodes) {
    yield node
    if (node.children) yield* walk(node.children)
  }
}
