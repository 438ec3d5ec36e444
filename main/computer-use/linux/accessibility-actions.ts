/** Presses, fills and reads elements of other programs. Each line of input is an `ActionRequest`, each answer an `AxBridgeReply`. */
import { setTimeout as wait } from 'node:timers/promises'
import type { AxBridgeReply, ElementNode, ElementQuery, SeenElement } from '../desktop/elements.ts'
import type { ActionRequest } from '../elements/accessibility-bridge.ts'
import { AccessibilityBus, type ElementAddress } from './accessibility-bus.ts'
import { answerRequests } from './answer-requests.ts'
import { isField } from './element-names.ts'
import { listNodes, PAGE, readElement, readElementTree } from './element-tree.ts'
import { type Corner, enterElement, findWindowCorner, SCREEN_CORNER } from './window-corner.ts'
import { connectToX11 } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

/**
 * What programs call a click, the best one first. On a row `activate` would be a double click and in a field the Return key, and
 * `select` takes back a choice that was made already.
 */
const PRESSES = [
  'click',
  'press',
  'toggle',
  'check',
  'uncheck',
  'open',
  'jump',
  'showmenu',
  'dodefault',
  'clickancestor',
]
/** A map or drawing would take a press for a click in its corner. */
const PRESSED_ANYWHERE = new Set([
  'AXButton',
  'AXCheckBox',
  'AXLink',
  'AXMenuBarItem',
  'AXMenuButton',
  'AXPopUpButton',
  'AXRadioButton',
  'AXSwitch',
  'AXTab',
])
/**
 * A focused element of these roles is accepted as the answer even when the tree was cut short.
 */
const FIELDS = new Set(['AXComboBox', 'AXSearchField', 'AXTextArea', 'AXTextField'])
const PRESS_TIMEOUT_MS = 1_000
/**
 * Bounds both the way down to the innermost element and the way up through its parents, so a
 * program that reports a cycle can't keep either loop running.
 */
const MAX_DEPTH = 200

type ElementRequest = Exclude<ActionRequest, { action: 'getFocusedState' }>
/**
 * `node.role` is the name with the AX prefix, while `role` is the one the bus reports. Fields are
 * recognised by the latter, so the two must not be swapped.
 */
type Found = { element: ElementAddress; node: ElementNode; role: string }

const bus = new AccessibilityBus()
/**
 * Started once and kept as a promise, so that each request that needs the windows awaits the same
 * connection.
 */
const connecting = connectToX11()
// The second handler keeps a failed connection from ending the process as an unhandled rejection.
// Requests that await `connecting` still fail, and the others can go on without it.
connecting.then(
  (x11) => x11.onEnd(() => process.exit(1)),
  () => {}, // each answer tells it
)
await answerRequests(async (request) => {
  await bus.open()
  return carryOut(request as ActionRequest)
})
// Reached once the requests are over. Open connections would otherwise keep the process alive.
process.exit()

async function carryOut(request: ActionRequest): Promise<AxBridgeReply> {
  const program = await bus.findProgram(request.appPid)
  if (!program) return refuse('its program tells nothing of its elements')
  // Asks for no element, so it is answered before the search, which also leaves only requests with
  // a target for `findElement`.
  if (request.action === 'getFocusedState') return describeFocused(program)
  const found = await findElement(program, request)
  // The search returns a string when it fails, and that string is passed on as the reason.
  if (typeof found === 'string') return refuse(found)
  const { element, node } = found
  switch (request.action) {
    case 'clickAtPosition':
      return PRESSED_ANYWHERE.has(node.role) ? press(program, found) : refuse('the place within it may matter')
    case 'click':
      return press(program, found)
    case 'focus':
      return (await bus.focus(element)) ? { success: true } : refuse('it does not take the keyboard')
    case 'setValue':
      return (await bus.writeValue(element, request.value)) ? { success: true } : refuse('it takes no value')
    case 'getState':
      return describeState(element, node)
  }
}

async function describeState(element: ElementAddress, node: ElementNode): Promise<AxBridgeReply> {
  const { isSecure = false, bbox } = node
  // The value of a secure field is not even read, so a password can't get into the answer.
  const value = isSecure ? undefined : await bus.readValue(element, { isWhole: true })
  const isFocused = node.states!.includes('focused')
  return { success: true, state: { value, enabled: isEnabled(node), isFocused, isSecure, bbox } }
}

/** Browsers tell of one in each of their windows. Where any is for a password, nothing typed may be taken for harmless. */
async function describeFocused(program: ElementAddress): Promise<AxBridgeReply> {
  const { tree, addresses, isCut } = await readElementTree(bus, program, await connecting)
  const focused = listNodes(tree).filter(({ states }) => states!.includes('focused'))
  // A password field wins over whatever else claims the focus. Otherwise the last one in the order
  // of the tree is taken.
  const node = focused.find(({ isSecure }) => isSecure) ?? focused.at(-1)
  const isFieldFound = node !== undefined && FIELDS.has(node.role)
  // The real focus may lie in the part that was not read, so the answer is marked secure as a
  // precaution. A focused button in a cut tree is refused this way, while a focused AXTextField is
  // described.
  if (isCut && !isFieldFound) return { ...refuse('it is among those that were not read'), state: { isSecure: true } }
  return node ? describeState(addresses.get(node.id)!, node) : refuse('no element fits')
}

/** Answers why there is none. */
function findElement(program: ElementAddress, request: ElementRequest): Promise<Found | string> {
  if (request.action === 'clickAtPosition') return findAtPosition(program, request.appPid, request.x, request.y)
  if (request.elementId !== undefined) return findById(program, request.elementId, request)
  // A part of the query that is left out fits everything. With none given, every node fits, and
  // the search refuses unless there is just one.
  const { role, title, identifier }: ElementQuery = request
  return findInTree(program, (node) => {
    const fits = (wanted: string | undefined, value: string | undefined) => wanted === undefined || wanted === value
    return fits(role, node.role) && fits(title, node.name) && fits(identifier, node.identifier)
  })
}

/** Another element may stand in its place since the model has seen it. */
async function findById(program: ElementAddress, id: string, seen: SeenElement): Promise<Found | string> {
  // An id lists child positions from the program down: "0.3.2" is child 2 of child 3 of the
  // program's first child. `path[0]` is the program and `path[1]` the window, which is there after
  // the loop because even an empty id yields one part, and that part fails the digit test.
  const path = [program]
  for (const at of id.split('.')) {
    const child = /^\d+$/.test(at) && (await bus.findChild(path.at(-1)!, Number(at)))
    if (!child) return 'stale: there is no element in its place'
    path.push(child)
  }
  const element = path.at(-1)!
  const parentRole = path.length > 2 ? await bus.readRole(path.at(-2)!) : ''
  // The slice leaves out the program, the window and the target itself. For "0.3.2" only the
  // element at 3 is entered between the corner of the window and the target.
  const corner = await enterAll(await findWindowCorner(bus, await connecting, path[1]!), path.slice(2, -1))
  const read = await readElement(bus, element, id, parentRole, corner)
  if (!read) return 'stale: it is no longer shown'
  const { role, name = '' } = read.node
  // Compared only if the request says which role was seen. A missing title equals an empty name,
  // so elements without a name still match.
  if (seen.role !== undefined && (seen.role !== role || (seen.title ?? '') !== name)) {
    return `stale: ${role} "${name}" stands in its place`
  }
  return { element, ...read }
}

async function findInTree(program: ElementAddress, fits: (node: ElementNode) => boolean): Promise<Found | string> {
  const { tree, addresses, isCut } = await readElementTree(bus, program, await connecting)
  const [node, ...others] = listNodes(tree).filter(fits)
  if (!node) return 'no element fits'
  // A guess between several could act on the wrong element, so their number is told instead. Even
  // a single fit is refused below when the tree was cut.
  if (others.length) return `${others.length + 1} elements fit`
  if (isCut) return 'others may fit too: there are more than can be read'
  const element = addresses.get(node.id)!
  return { element, node, role: await bus.readRole(element) }
}

async function findAtPosition(program: ElementAddress, pid: number, x: number, y: number): Promise<Found | string> {
  const x11 = await connecting
  const shown = await new X11Windows(x11).findAt(x, y)
  if (shown?.pid !== pid) return 'something else lies over it'
  const windows = await bus.listChildren(program)
  // A window whose label can't be read counts as unnamed instead of making the whole search fail.
  const names = await Promise.all(windows.map((window) => bus.readLabel(window).catch(() => '')))
  // If no label equals the title, the index is -1 and the element undefined. The loop is then
  // skipped and the answer is that no element lies there.
  let element = windows[names.indexOf(shown.title)]
  const corner = element ? await findWindowCorner(bus, x11, element) : SCREEN_CORNER
  // Changes the point from screen pixels into the program's own units. With the corner at x = 100
  // and a scale of 2, a point at x = 300 becomes 100.
  const place = [x - corner.x, y - corner.y].map((distance) => Math.round(distance / corner.scale))
  for (let depth = 0; element && depth < MAX_DEPTH; depth++) {
    const inner = await bus.findAtPoint(element, place[0]!, place[1]!).catch(() => undefined)
    // The descent ends when the program names nothing deeper, names the same element again or
    // fails to answer.
    if (!inner || inner.path === element.path) {
      const read = await readElement(bus, element, '', '', await enterAll(corner, await listAround(element)))
      if (!read) return 'it is no longer shown'
      // The box is checked against the original point, since a program may reckon places
      // differently from the screen. An element without a box gets one of no size at 0, 0, which
      // rejects any other point.
      const [left, top, width, height] = read.node.bbox ?? [0, 0, 0, 0]
      const isThere = x >= left && x <= left + width && y >= top && y <= top + height
      return isThere ? { element, ...read } : 'its program looks for it elsewhere'
    }
    element = inner
  }
  return 'no element lies there'
}

/** From the outermost one. */
async function listAround(element: ElementAddress): Promise<ElementAddress[]> {
  const around: ElementAddress[] = []
  // Each parent goes to the front of the list, because `enterAll` works its way from the outside
  // in.
  for (let next = await bus.findParent(element); next && around.length < MAX_DEPTH; next = await bus.findParent(next)) {
    around.unshift(next)
  }
  return around
}

async function enterAll(corner: Corner, elements: ElementAddress[]): Promise<Corner> {
  const read = (element: ElementAddress) => Promise.all([bus.readBox(element), bus.readRole(element)])
  // The reads run side by side but are applied in the order of the list. An element that can't be
  // read leaves the corner as it was.
  const all = await Promise.all(elements.map((element) => read(element).catch(() => null)))
  return all.reduce((outer, inner) => (inner ? enterElement(outer, inner[0], inner[1] === PAGE) : outer), corner)
}

async function press(program: ElementAddress, { element, node, role }: Found): Promise<AxBridgeReply> {
  if (!isEnabled(node)) return refuse('it is disabled')
  // A program would carry it out before it answers, with the dialog that it opens, and hang for ever at the first key there.
  if (node.role === 'AXMenuItem') return refuse('an item of a menu is clicked with the pointer')
  // Pressing a field means giving it the keyboard, so its actions are not looked at.
  if (isField(role)) return (await bus.focus(element)) ? { success: true } : refuse('it does not take the keyboard')
  const names = (await bus.listActions(element)).map((name) => name.toLowerCase())
  const name = PRESSES.find((press) => names.includes(press))
  if (!name) return refuse('it can not be pressed')
  // The bus takes the position of an action, not its name, so `names` must keep the order in which
  // the program listed them. With "ShowMenu" and "Press", "press" is preferred and position 1 is
  // sent.
  const pressed = bus
    .act(element, names.indexOf(name))
    .then((isDone) => (isDone ? { success: true } : refuse('it was refused')))
  // A refusal that comes within the time limit is still reported. After that, success means only
  // that the program still answers, not that the press was confirmed.
  return Promise.race([pressed, findOpenDialog(program)])
}

/** Some programs answer only when the dialog is closed that the press has opened. They do answer other questions. */
async function findOpenDialog(program: ElementAddress): Promise<AxBridgeReply> {
  await wait(PRESS_TIMEOUT_MS)
  // The role itself is not needed. The answer shows that the program still responds, and without
  // one this side of the race does not report success.
  await bus.readRole(program)
  return { success: true }
}

function isEnabled({ states }: ElementNode): boolean {
  return !states!.includes('disabled')
}

function refuse(reason: string): AxBridgeReply {
  return { success: false, reason }
}
