/** What an agent sees of a page before it acts: where it is, and the elements that it can use, the most useful first. */
import { cutText } from '../../cut-text.ts'
import type { BrowserTab, Viewport } from './browser-tab.ts'
import { type ElementTargets, getBox, type TargetEntry } from './element-targets.ts'
import {
  type AxNode,
  type AxNodes,
  axName,
  axText,
  type ElementFingerprint,
  fingerprintFromAxNode,
  hasProperty,
  indexNodes,
  walkNodes,
} from './fingerprint.ts'
import type { Box } from './page-frames.ts'
import { LEGACY_SNAPSHOT_SCRIPT, type LegacyPageSnapshot } from './page-scripts/legacy-snapshot.ts'
import { NAME_BY_LOOK_SCRIPT, PRESSABLE_ELEMENTS_SCRIPT } from './page-scripts/pressable-elements.ts'
import { SURROUNDINGS_SCRIPT } from './page-scripts/surroundings.ts'
import { isSwitchedOn } from './switches.ts'

const PRIMARY_ROLES =
  'button link textbox combobox searchbox listbox checkbox radio menuitem tab switch slider spinbutton'.split(' ')
const SECONDARY_ROLES =
  'option menuitemradio menuitemcheckbox treeitem tab radio DisclosureTriangle DisclosureTriangleGrouped'.split(' ')
export const CONTROL_ROLES = [...PRIMARY_ROLES, ...SECONDARY_ROLES]
export const MAX_ELEMENTS = 100
const MAX_PRIMARY_IN_VIEW = 50
const MAX_SECONDARY_IN_VIEW = 100
const MAX_LEGACY_ELEMENTS = 50
const MAX_TEXT_LENGTH = 200
const MAX_SCORE = 18
const BOXES_AT_ONCE = 1_000

export type SnapshotElement = {
  /** Empty where it can only be read. */
  id: string
  interactive_index: number
  role: string
  name: string
  /** What stands around it, where others have the same name. */
  within: string
  value: string
  disabled: boolean
  focused: boolean
  fingerprint?: ElementFingerprint
}
export type PageStateSnapshot = {
  url: string
  title: string
  viewport: { width: number; height: number }
  scroll: { x: number; y: number }
  elements: SnapshotElement[]
  note?: string
  /** A picture as a data address. */
  screenshot?: string
}

/**
 * Who the list is for. The agent gets new numbers with it, and what it was shown before is forgotten. Lists that it never sees
 * leave its numbers alone; `continue` numbers on from them, for elements of which it is told after all.
 */
export type Numbering = 'new' | 'none' | 'continue'

type Candidate = { node: AxNode; box: Box; order: number }
type PageTree = { documentId: string; nodes: AxNodes }

export async function listElements(
  tab: BrowserTab,
  { documentId, nodes }: PageTree,
  viewport: Viewport,
  targets: ElementTargets,
  numbering: Numbering,
): Promise<SnapshotElement[]> {
  const isOlderWalk = isSwitchedOn('TARVIO_DISABLE_INTERACTIVE_FILTER')
  /** None that comes later could take the place of one of these. */
  const hasBest = (found: Candidate[]) =>
    !isOlderWalk && found.filter((candidate) => scoreOf(candidate, viewport) === MAX_SCORE).length >= MAX_ELEMENTS
  const candidates = await findCandidates(tab, nodes, hasBest)
  const chosen = isOlderWalk ? chooseInView(candidates, viewport) : chooseBest(candidates, viewport)
  if (numbering === 'new') targets.forgetAll()
  // An id that the agent knows from another page goes on meaning what it meant there.
  const nameable = chosen.filter(({ node }) => !targets.isOfOtherDocument(`ax_${node.nodeId}`, documentId))
  await Promise.all(nameable.map(({ node }) => describeUnnamed(tab, node)))
  const surroundings = numbering === 'new' ? await tellApart(tab, nameable) : []
  return nameable.map(({ node, box }, place) => {
    const id = `ax_${node.nodeId}`
    const index = numbering === 'continue' ? (targets.numberOf(id) ?? targets.nextNumber) : place
    const fingerprint = targets.fingerprintOf(id) ?? fingerprintFromAxNode(node, nodes, index)
    const entry: TargetEntry = {
      backendNodeId: node.backendDOMNodeId!,
      documentId,
      bbox: box,
      role: axText(node.role),
      name: axName(node),
      fingerprint,
    }
    targets.remember(id, entry, numbering === 'none' || isOlderWalk ? undefined : index)
    return {
      id,
      interactive_index: index,
      role: entry.role,
      name: entry.name,
      within: surroundings[place] ?? '',
      value: cutText(axText(node.value) || tickOf(node), MAX_TEXT_LENGTH),
      disabled: hasProperty(node, 'disabled'),
      focused: hasProperty(node, 'focused'),
      fingerprint,
    }
  })
}

export async function readPageTree(tab: BrowserTab): Promise<PageTree> {
  const { documentId } = tab // the page may go on to another while it is read
  return { documentId, nodes: indexNodes(await tab.pageFrames.readTree()) }
}

/** Many places are asked for at once: one after the other takes twenty times as long. Of thousands, only some are needed. */
async function findCandidates(
  tab: BrowserTab,
  nodes: AxNodes,
  hasBest: (found: Candidate[]) => boolean,
): Promise<Candidate[]> {
  const interactive = [...walkNodes(nodes)].filter((node) => {
    const role = axText(node.role)
    if (node.ignored || (role === 'listbox' && !axText(node.name))) return false // its options are enough
    return CONTROL_ROLES.includes(role) || isEditor(node)
  })
  const usable = [...new Set([...interactive, ...(await findPressable(tab, nodes))])]
  const found: Candidate[] = []
  for (let first = 0; first < usable.length && !hasBest(found); first += BOXES_AT_ONCE) {
    const next = usable.slice(first, first + BOXES_AT_ONCE)
    const boxes = await Promise.all(next.map((node) => getBox(tab, node.backendDOMNodeId)))
    for (const [index, node] of next.entries()) {
      const box = boxes[index]
      if (box) found.push({ node, box, order: first + index })
    }
  }
  return found
}

/** Many editors are plain areas in which one can write. */
function isEditor(node: AxNode): boolean {
  const isRichText = node.properties?.some(({ name, value }) => name === 'editable' && value.value === 'richtext')
  return isRichText === true && hasProperty(node, 'focusable')
}

async function findPressable(tab: BrowserTab, nodes: AxNodes): Promise<AxNode[]> {
  const all = [...nodes.values()]
  const documents = all.filter(({ role }) => axText(role) === 'RootWebArea')
  const found = await Promise.all(
    documents.map(({ backendDOMNodeId }) =>
      tab.findNodes(backendDOMNodeId!, PRESSABLE_ELEMENTS_SCRIPT).catch(() => []),
    ), // some went meanwhile
  )
  const known = new Map(all.map((node) => [node.backendDOMNodeId, node]))
  return found.flat().map((backendDOMNodeId) => {
    const node = known.get(backendDOMNodeId)
    return node && !node.ignored
      ? node
      : { nodeId: `${backendDOMNodeId}`, role: { value: 'generic' }, backendDOMNodeId }
  })
}

/** Many pages name their fields and icons for the eye alone. */
async function describeUnnamed(tab: BrowserTab, node: AxNode): Promise<void> {
  if (isEditor(node)) node.role = { value: 'textbox' }
  if (axText(node.name)) return
  node.name = { value: await tab.callOn(node.backendDOMNodeId!, NAME_BY_LOOK_SCRIPT).catch(() => '') }
}

/** Of a hundred buttons "Delete", an agent would have to count which is the one of a row. */
function tellApart(tab: BrowserTab, candidates: Candidate[]): Promise<string[]> {
  const names = candidates.map(({ node }) => `${axText(node.role)} ${axName(node)}`)
  return Promise.all(
    candidates.map(async ({ node }, place) => {
      const isOnly = names.indexOf(names[place]!) === names.lastIndexOf(names[place]!)
      return isOnly ? '' : String(await tab.callOn(node.backendDOMNodeId!, SURROUNDINGS_SCRIPT).catch(() => ''))
    }),
  )
}

/** Whether a box is ticked, or an option chosen. */
function tickOf({ properties = [] }: AxNode): string {
  const tick = properties.find(({ name }) => ['checked', 'pressed', 'selected'].includes(name))
  return tick ? `${tick.value.value === 'true' || tick.value.value === true ? '' : 'not '}${tick.name}` : ''
}

/** At most `MAX_SCORE`. */
function scoreOf({ node, box }: Candidate, viewport: Viewport): number {
  const isPlain = axText(node.role) === 'generic'
  const isDisabled = hasProperty(node, 'disabled')
  return (isInView(box, viewport) ? 10 : 0) + (axText(node.name) ? 5 : 0) + (isPlain ? 0 : 3) - (isDisabled ? 5 : 0)
}

function chooseBest(candidates: Candidate[], viewport: Viewport): Candidate[] {
  return candidates
    .map((candidate) => ({ candidate, score: scoreOf(candidate, viewport) }))
    .sort((a, b) => b.score - a.score || a.candidate.order - b.candidate.order)
    .slice(0, MAX_ELEMENTS)
    .map(({ candidate }) => candidate)
}

function chooseInView(candidates: Candidate[], viewport: Viewport): Candidate[] {
  const [primary, secondary]: [Candidate[], Candidate[]] = [[], []]
  for (const candidate of candidates) {
    const role = axText(candidate.node.role)
    if (role === 'listbox' || !isInView(candidate.box, viewport)) continue
    if (PRIMARY_ROLES.includes(role) && primary.length < MAX_PRIMARY_IN_VIEW) primary.push(candidate)
    else if (SECONDARY_ROLES.includes(role) && secondary.length < MAX_SECONDARY_IN_VIEW) secondary.push(candidate)
  }
  return [...primary, ...secondary]
}

function isInView({ x, y, w, h }: Box, { vw, vh }: Viewport): boolean {
  return w > 0 && h > 0 && x + w > 0 && x < vw && y + h > 0 && y < vh
}

/** Can be read, but nothing in it can be used. */
export async function readLegacyState(tab: BrowserTab): Promise<PageStateSnapshot> {
  const { elements, viewport, scroll } = (await tab.evaluate(LEGACY_SNAPSHOT_SCRIPT)) as LegacyPageSnapshot
  return {
    url: tab.url,
    title: tab.title,
    viewport,
    scroll,
    elements: elements
      .slice(0, MAX_LEGACY_ELEMENTS)
      .map(({ tagName, role, label, text, disabled }, interactive_index) => ({
        id: '',
        interactive_index,
        role: role || tagName,
        name: cutText(label || text, MAX_TEXT_LENGTH),
        within: '',
        value: '',
        disabled,
        focused: false,
      })),
  }
}
