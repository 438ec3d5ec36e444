/** Reads all that a program shows, as a tree of elements. */
import { setTimeout as wait } from 'node:timers/promises'
import type { ElementBox, ElementNode } from '../desktop/elements.ts'
import type { AccessibilityBus, ElementAddress, ElementState } from './accessibility-bus.ts'
import { findAxRole, readElementName, toOneLine } from './element-names.ts'
import { listShownCells } from './shown-cells.ts'
import { type Corner, enterElement, findWindowCorner, placeOnScreen, SCREEN_CORNER } from './window-corner.ts'
import type { X11Connection } from './x11-connection.ts'

const MAX_ELEMENTS = 5_000
/** An element may even lie in itself. */
const MAX_DEPTH = 200
const MAX_OPTIONS = 50
const READING_TIMEOUT_MS = 2_000
/** A program answers one question after the other, and should not be left with thousands when the time is over. */
const READ_AT_ONCE = 50
export const PAGE = 'document web'
/** Where an element lies that isn't shown. */
const NOWHERE = -(2 ** 31)
const HAVE_VALUES = new Set([
  'AXTextArea',
  'AXTextField',
  'AXSearchField',
  'AXComboBox',
  'AXSlider',
  'AXLevelIndicator',
  'AXProgressIndicator',
])
/** Nobody expects to use them, so only the others are told to be enabled. */
const QUIET_ROLES = new Set([
  'AXDialog',
  'AXGroup',
  'AXHeading',
  'AXImage',
  'AXList',
  'AXMenu',
  'AXMenuBar',
  'AXScrollArea',
  'AXSplitGroup',
  'AXSplitter',
  'AXStaticText',
  'AXTabGroup',
  'AXToolbar',
  'AXWebArea',
  'AXWindow',
])
const TOLD_STATES: ElementState[] = ['active', 'focused', 'checked', 'selected', 'expanded']

export type ElementTree = {
  tree: ElementNode[]
  /** By the ids of the nodes. */
  addresses: Map<string, ElementAddress>
  /** There was more than can be read. */
  isCut: boolean
}
type Branch = {
  element: ElementAddress
  id: string
  depth: number
  parentRole: string
  corner?: Corner
  node?: ElementNode
  children: Branch[]
}

/** Level by level, so that of a tree that is too large the upper part is told. Without `x11` some boxes count from their window. */
export async function readElementTree(
  bus: AccessibilityBus,
  program: ElementAddress,
  x11?: X11Connection,
): Promise<ElementTree> {
  const over = new AbortController()
  const isOver = wait(READING_TIMEOUT_MS, true, { signal: over.signal })
  isOver.catch(() => {})
  const addresses = new Map<string, ElementAddress>()
  const top: Branch = { element: program, id: '', depth: 0, parentRole: '', children: [] }
  const waiting = [top]
  let isLate = false
  while (waiting.length && addresses.size < MAX_ELEMENTS && !isLate) {
    const some = waiting.splice(0, Math.min(READ_AT_ONCE, MAX_ELEMENTS - addresses.size))
    for (const { id, element } of some) addresses.set(id, element)
    const reading = Promise.all(some.map((branch) => readBranch(bus, branch, x11).catch(() => {}))) // it may be gone by now
    isLate = (await Promise.race([reading, isOver])) === true
    for (const { children } of some) waiting.push(...children)
  }
  over.abort()
  return { tree: top.children.flatMap(toNodes), addresses, isCut: isLate || waiting.length > 0 }
}

/** In the order in which they are told. */
export function listNodes(tree: ElementNode[]): ElementNode[] {
  return tree.flatMap((node) => [node, ...listNodes(node.children ?? [])])
}

async function readBranch(bus: AccessibilityBus, branch: Branch, x11?: X11Connection): Promise<void> {
  const { element, id, depth, parentRole } = branch
  if (depth === 1) await bus.wake(element).catch(() => {})
  const corner = depth === 1 && x11 ? await findWindowCorner(bus, x11, element) : branch.corner
  const read = id ? await readElement(bus, element, id, parentRole, corner) : undefined
  if (read === null) return
  branch.node = read?.node
  if (depth === MAX_DEPTH) return
  const cells = read?.makesChildren && read.node.bbox ? await findCells(bus, element, read.box) : null
  const children = cells ?? (await bus.listChildren(element)).map((child, at) => ({ element: child, at }))
  branch.children = children.map(({ element: child, at }) => ({
    element: child,
    id: id ? `${id}.${at}` : `${at}`,
    depth: depth + 1,
    parentRole: read?.role ?? '',
    corner: read?.corner,
    children: [],
  }))
}

/** null when it isn't a table. */
function findCells(bus: AccessibilityBus, table: ElementAddress, box: ElementBox) {
  return listShownCells(bus, table, box).catch(() => null)
}

async function readShownValue(
  bus: AccessibilityBus,
  element: ElementAddress,
  axRole: string,
  states: Set<ElementState>,
): Promise<string> {
  if (axRole === 'AXPopUpButton') return (await readChoice(bus, element).catch(() => undefined)) ?? ''
  const hasValue = HAVE_VALUES.has(axRole) || (axRole === 'AXCell' && states.has('editable'))
  return hasValue ? bus.readValue(element) : ''
}

/** What is chosen in a closed list, of which only the button is shown. */
async function readChoice(bus: AccessibilityBus, button: ElementAddress): Promise<string | undefined> {
  const [menu] = await bus.listChildren(button)
  const options = menu ? (await bus.listChildren(menu)).slice(0, MAX_OPTIONS) : []
  const states = await Promise.all(options.map((option) => bus.readStates(option)))
  const chosen = options[states.findIndex((state) => state.has('selected'))]
  return chosen && toOneLine(await bus.readLabel(chosen))
}

/** null when it isn't shown. `role` is the name that Linux has for it. */
export async function readElement(
  bus: AccessibilityBus,
  element: ElementAddress,
  id: string,
  parentRole: string,
  outerCorner = SCREEN_CORNER,
) {
  const states = await bus.readStates(element)
  if (!states.has('showing')) return null
  const role = await bus.readRole(element)
  const axRole = findAxRole(role, states, parentRole)
  const isSecure = role === 'password text'
  const [name, identifier, box, value] = await Promise.all([
    readElementName(bus, element, role),
    bus.readIdentifier(element),
    bus.readBox(element).catch((): ElementBox => [0, 0, 0, 0]),
    isSecure ? bus.readHiddenValue(element).catch(() => '') : readShownValue(bus, element, axRole, states),
  ])
  // Such as on a page that nobody has turned to: it counts as shown there.
  if (parentRole && !(box[2] > 0 && box[3] > 0) && (await bus.isOfGtk4(element.program))) return null
  const corner = enterElement(outerCorner, box, role === PAGE)
  const [x, , width, height] = box
  const told = TOLD_STATES.filter((state) => states.has(state))
  const node: ElementNode = {
    id,
    role: axRole,
    ...(name && { name }),
    ...(identifier && { identifier }),
    states: [...(!states.has('enabled') ? ['disabled'] : QUIET_ROLES.has(axRole) ? [] : ['enabled']), ...told],
    ...(value && value !== name && { value }),
    ...(isSecure && { isSecure }),
    ...(width > 0 && height > 0 && x > NOWHERE && { bbox: placeOnScreen(corner, box) }),
  }
  // Of a text, an office program makes only the paragraphs that are shown.
  const makesChildren = states.has('manages-descendants') && role !== 'document text'
  return { node, role, box, makesChildren, corner }
}

function toNodes({ node, children }: Branch): ElementNode[] {
  if (!node) return []
  const below = children.flatMap(toNodes)
  return [below.length ? { ...node, children: below } : node]
}
