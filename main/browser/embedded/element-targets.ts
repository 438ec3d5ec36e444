/**
 * Which element an agent means. It names one by an id or a number of the last list that it was shown. The page may have changed
 * since: the element is then looked for by its fingerprint, in the order from the surest sign to the weakest.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { BrowserTab } from './browser-tab.ts'
import {
  type AxNode,
  type AxNodes,
  axName,
  axText,
  buildPathSignature,
  type ElementFingerprint,
  fingerprintKey,
  hasProperty,
  indexNodes,
  walkNodes,
} from './fingerprint.ts'
import { areOfOneSite, type Box } from './page-frames.ts'
import { SURROUNDINGS_SCRIPT } from './page-scripts/surroundings.ts'
import { type FormSignals, TARGET_DESCRIPTOR_SCRIPT, type TargetDescriptor } from './page-scripts/target-descriptor.ts'
import { isSwitchedOn } from './switches.ts'

const PRIMARY_ROLES =
  'button link textbox combobox searchbox checkbox radio menuitem tab switch slider spinbutton'.split(' ')
const SECONDARY_ROLES = 'option menuitemradio menuitemcheckbox treeitem'.split(' ')
const BUTTON_TYPES = ['button', 'submit', 'image', 'reset']
const MAX_ADDRESS_IN_KEY = 600

export type TargetEntry = {
  backendNodeId: number
  /** Another document may have another element under the same number. */
  documentId: string
  bbox: Box
  role: string
  name: string
  fingerprint: ElementFingerprint
}
export type ResolvedTarget =
  | { kind: 'ok'; entry: TargetEntry }
  | { kind: 'fingerprint_unresolvable'; fingerprint: ElementFingerprint }
  | { kind: 'not_found' }

/** What is known of an element before something is done to it that the user may have to allow. */
export type ConfirmationTarget = {
  role: string
  accessibleName: string
  text: string
  /** Holds for this element of this document alone. */
  targetFingerprint: string
  documentId: string
  fingerprint?: ElementFingerprint
  tagName: string
  inputType: string
  buttonType: string
  isSubmitControl: boolean
  /** What stands around it, where others of the page read like it. */
  surroundings: string
  /** Of the page or the frame that it stands in. */
  address: string
  form?: FormSignals
}

type SeenElement = { fingerprint: ElementFingerprint; documentId: string }
type Match = { backendNodeId: number; node: AxNode | null }

export class ElementTargets {
  /** Where elements were a moment ago; an action forgets it. */
  readonly #places = new Map<string, TargetEntry>()
  readonly #seen = new Map<string, SeenElement>()
  readonly #ids = new Map<number, string>()
  readonly #log: (message: string) => void

  constructor(log: (message: string) => void) {
    this.#log = log
  }

  // ---- what the agent was shown

  /** `index` is the element's number for the agent; without one it is only known by its id. */
  remember(id: string, entry: TargetEntry, index?: number): void {
    const { fingerprint, documentId } = entry
    this.#places.set(id, entry)
    this.#seen.set(id, { fingerprint, documentId })
    if (index !== undefined) this.#ids.set(index, id)
  }

  placeOf(id: string): TargetEntry | undefined {
    return this.#places.get(id)
  }

  /** By their numbers, as far as it is known where they are. */
  listPlaces(): { id: string; interactive_index: number; entry: TargetEntry }[] {
    return [...this.#ids]
      .sort(([one], [other]) => one - other)
      .flatMap(([interactive_index, id]) => {
        const entry = this.#places.get(id)
        return entry ? [{ id, interactive_index, entry }] : []
      })
  }

  idOf(index: number): string | null {
    return this.#ids.get(index) ?? null
  }

  numberOf(id: string): number | undefined {
    return [...this.#ids].find(([, known]) => known === id)?.[0]
  }

  get nextNumber(): number {
    return Math.max(-1, ...this.#ids.keys()) + 1
  }

  fingerprintOf(id: string): ElementFingerprint | null {
    return this.#seen.get(id)?.fingerprint ?? null
  }

  isOfOtherDocument(id: string, documentId: string): boolean {
    const seen = this.#seen.get(id)
    return seen !== undefined && seen.documentId !== documentId
  }

  forgetPlaces(): void {
    this.#places.clear()
  }

  /** After a navigation, the elements themselves may still be found by what they are called. */
  forgetPage(): void {
    this.#places.clear()
    this.#ids.clear()
    if (isSwitchedOn('TARVIO_DISABLE_POSTNAV_RESOLVER')) this.#seen.clear()
  }

  forgetAll(): void {
    this.forgetPage()
    this.#seen.clear()
  }

  // ---- where it is now

  async resolve(tab: BrowserTab, id: string): Promise<ResolvedTarget> {
    const { documentId } = tab
    const known = this.#places.get(id)
    const place = known?.documentId === documentId ? known : undefined
    if (place && (await isInPage(tab, place.backendNodeId))) return { kind: 'ok', entry: place }
    const seen = this.#seen.get(id)
    // Each renderer numbers its nodes from the start: an id that was never shown for this page would hit a stranger.
    if (!seen) return { kind: 'not_found' }
    const { fingerprint } = seen
    const findsById = isSwitchedOn('TARVIO_DISABLE_FINGERPRINT')
    const match = findsById ? await this.#findById(tab, seen) : await this.#findAgain(tab, id, seen)
    if (!match && place) return { kind: 'ok', entry: place } // what is to be done there tells that it has gone
    if (!match) return findsById ? { kind: 'not_found' } : { kind: 'fingerprint_unresolvable', fingerprint }
    const { backendNodeId, node } = match
    const bbox = await getBox(tab, backendNodeId)
    if (!bbox || tab.documentId !== documentId) return { kind: 'not_found' }
    const role = (node && axText(node.role)) || fingerprint.role
    const name = (node && axName(node)) || fingerprint.accessibleName
    const entry = { backendNodeId, documentId, bbox, role, name, fingerprint }
    this.#places.set(id, entry)
    return { kind: 'ok', entry }
  }

  async #findById(tab: BrowserTab, { fingerprint, documentId }: SeenElement): Promise<Match | null> {
    if (tab.documentId !== documentId) return null
    const node = (await tab.pageFrames.readTree()).find(({ nodeId }) => nodeId === fingerprint.axNodeId)
    return node?.backendDOMNodeId ? { backendNodeId: node.backendDOMNodeId, node } : null
  }

  async #findAgain(tab: BrowserTab, id: string, seen: SeenElement): Promise<Match | null> {
    const { fingerprint, documentId } = seen
    const attempts: string[] = []
    const attempt = async (strategy: string, find: () => Promise<Match | null> | Match | null) => {
      const start = performance.now()
      const match = await find()
      attempts.push(`${strategy}:${match ? 'hit' : 'miss'}(${Math.round(performance.now() - start)}ms)`)
      if (match) this.#log(`resolved ${id} via strategy=${strategy}`)
      return match
    }

    const isSameDocument = tab.documentId === documentId
    const known = isSameDocument && (await attempt('backendNodeId', () => findByDomNode(tab, fingerprint)))
    if (known) return known
    const nodes = indexNodes(await tab.pageFrames.readTree())
    const strategies: [string, (fingerprint: ElementFingerprint, nodes: AxNodes) => Match | null][] = isSameDocument
      ? [
          ['axNodeId', findByAxNode],
          ['role_name', findByRoleAndName],
          ['pathSignature', findByPath],
          ['interactiveIndex', findByNumber],
        ]
      : // A place or a number says nothing on another page, nor does an element without a name. Another site may have taken the
        // place of a sign-in to be given the password.
        fingerprint.accessibleName && tab.isSiteOf(documentId)
        ? [['role_name', findByRoleAndName]]
        : []
    for (const [strategy, find] of strategies) {
      const match = await attempt(strategy, () => find(fingerprint, nodes))
      // What reads alike in a frame of another site may want a password that was meant for this one.
      if (match && areOfOneSite(match.backendNodeId, fingerprint.backendNodeId)) return match
    }
    const { backendNodeId, role, accessibleName } = fingerprint
    this.#log(
      `fingerprint resolver: all 5 strategies failed for ${id} — backendNodeId=${backendNodeId} role=${role} name='${accessibleName}' attempts=[${attempts.join(', ')}]`,
    )
    return null
  }

  // ---- what it is, for the confirmation

  /** null when it can't be told. */
  async describe(tab: BrowserTab, id: string): Promise<ConfirmationTarget | null> {
    try {
      const target = await this.resolve(tab, id)
      if (target.kind !== 'ok') return null
      const { backendNodeId, documentId, role, fingerprint } = target.entry
      const [descriptor, node] = await Promise.all([
        describeElement(tab, backendNodeId),
        readAxNode(tab, backendNodeId),
      ])
      // What it is called now: "Continue" may have become "Pay".
      const name = (node && axName(node)) || descriptor?.accessibleName || target.entry.name
      const text = descriptor?.text || name
      return {
        ...commonOf(descriptor),
        role: role || roleOf(descriptor),
        accessibleName: name || descriptor?.accessibleName || text,
        text,
        // As it is now: neither its namesake on another page nor "Pay $100" is what the user has confirmed as "Pay $10".
        targetFingerprint: [
          // Where only one reads so, it may be drawn anew while the user decides, as beside a countdown.
          fingerprintKey({
            ...fingerprint,
            backendNodeId: descriptor?.isOnly ? 0 : backendNodeId,
            accessibleName: name,
          }),
          tab.url.slice(0, MAX_ADDRESS_IN_KEY),
          documentId,
        ].join('|'),
        documentId,
        fingerprint,
      }
    } catch (error) {
      this.#log(`${id} could not be described: ${errorMessage(error)}`)
      return null
    }
  }
}

export async function describeFocusedTarget(tab: BrowserTab): Promise<ConfirmationTarget | null> {
  const { documentId } = tab
  const focused = await findFocused(tab).catch(() => null)
  const seen = focused && (await describeElement(tab, focused))
  if (!seen) return null
  const descriptor = (seen.tagName.includes('-') && (await describeFocusWithin(tab))) || seen
  const { tagName, inputType, buttonType, accessibleName, text, isOnly } = descriptor
  const looks = [tagName, inputType, buttonType, accessibleName, text]
  // Only the address is cut: behind a long one, every button of the page would be the one that the user has confirmed.
  const address = tab.url.slice(0, MAX_ADDRESS_IN_KEY)
  const common = commonOf(descriptor)
  return {
    ...common,
    // What has the focus in a frame that does not answer can't be seen. Beside a purchase, it is mostly the button that pays.
    isSubmitControl: common.isSubmitControl || tagName === 'iframe',
    role: roleOf(descriptor),
    accessibleName: accessibleName || text,
    text: text || accessibleName,
    targetFingerprint: ['focused', isOnly ? 0 : focused, address, ...looks].join('|'),
    documentId,
  }
}

/** Also within frames. Where one does not answer, it is the frame's element. */
export async function findFocused(tab: BrowserTab, document?: number): Promise<number | null> {
  const script = `function () {
    let focused = this.activeElement
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
    return [focused]
  }`
  const [focused = null] = await tab.findNodes(document ?? (await tab.pageFrames.findPageDocument()), script)
  const inner = focused && (await tab.pageFrames.findDocumentIn(focused).catch(() => null))
  return inner ? ((await findFocused(tab, inner).catch(() => null)) ?? focused) : focused
}

/** Scripts don't see what has the focus within a closed component. */
async function describeFocusWithin(tab: BrowserTab): Promise<DescribedElement | null> {
  const nodes = await tab.pageFrames.readTree().catch(() => [])
  const focused = nodes.findLast(
    (node) => !['RootWebArea', 'Iframe'].includes(axText(node.role)) && hasProperty(node, 'focused'),
  )
  return focused?.backendDOMNodeId ? describeElement(tab, focused.backendDOMNodeId) : null
}

type DescribedElement = TargetDescriptor & { surroundings: string }

async function describeElement(tab: BrowserTab, backendNodeId: number): Promise<DescribedElement | null> {
  const script = `function () {
    const descriptor = (${TARGET_DESCRIPTOR_SCRIPT})(this)
    return descriptor && { ...descriptor, surroundings: (${SURROUNDINGS_SCRIPT}).call(this) }
  }`
  return (await tab.callOn(backendNodeId, script).catch(() => null)) as DescribedElement | null
}

function commonOf(descriptor: DescribedElement | null) {
  const { tagName = '', inputType = '', buttonType = '', address = '', surroundings = '', form } = descriptor ?? {}
  const isSubmitControl = descriptor?.isSubmitControl === true
  return { tagName, inputType, buttonType, isSubmitControl, address, surroundings, ...(form && { form }) }
}

function roleOf(descriptor: TargetDescriptor | null): string {
  const { role = '', tagName = '', inputType = '' } = descriptor ?? {}
  const roles: Record<string, string> = { button: 'button', a: 'link', input: 'textbox', textarea: 'textbox' }
  if (!role && tagName === 'input' && BUTTON_TYPES.includes(inputType)) return 'button'
  return role || roles[tagName] || tagName || 'element'
}

/** In pixels of the view; null for what takes no place. */
export async function getBox(tab: BrowserTab, backendNodeId: number | undefined): Promise<Box | null> {
  if (!backendNodeId) return null
  const box = await tab.pageFrames.measure(backendNodeId).catch(() => null)
  if (!box) return null
  const { x, y, w, h } = box
  return { x: Math.round(x), y: Math.round(y), w: Math.round(w), h: Math.round(h) }
}

// ---- the strategies

async function findByDomNode(tab: BrowserTab, { backendNodeId }: ElementFingerprint): Promise<Match | null> {
  if (!backendNodeId || !(await isInPage(tab, backendNodeId))) return null
  return { backendNodeId, node: await readAxNode(tab, backendNodeId) }
}

/** What the page has drawn anew may live on for a while, outside of it. */
async function isInPage(tab: BrowserTab, backendNodeId: number): Promise<boolean> {
  return (await tab.callOn(backendNodeId, 'function () { return this.isConnected }').catch(() => false)) === true
}

async function readAxNode(tab: BrowserTab, backendNodeId: number): Promise<AxNode | null> {
  const params = { fetchRelatives: false }
  const answer = await tab.callNode('Accessibility.getPartialAXTree', backendNodeId, params).catch(() => null)
  return answer?.nodes[0] ?? null
}

function findByAxNode({ axNodeId, backendNodeId }: ElementFingerprint, nodes: AxNodes): Match | null {
  const node = nodes.get(axNodeId)
  const found = node && (node.backendDOMNodeId || backendNodeId)
  return found ? { backendNodeId: found, node } : null
}

function findByRoleAndName({ role, accessibleName }: ElementFingerprint, nodes: AxNodes): Match | null {
  if (!role) return null
  return findOnly(nodes, (node) => axText(node.role) === role && axName(node) === accessibleName)
}

/** A place only decides between those of one name: in a list that was drawn anew, a stranger may stand there. */
function findByPath({ pathSignature, accessibleName }: ElementFingerprint, nodes: AxNodes): Match | null {
  if (!pathSignature) return null
  return findOnly(nodes, (node) => axName(node) === accessibleName && buildPathSignature(node, nodes) === pathSignature)
}

function findByNumber({ interactiveIndex, role, accessibleName }: ElementFingerprint, nodes: AxNodes): Match | null {
  if (interactiveIndex < 0) return null
  const shown = [...walkNodes(nodes)].filter((node) => !node.ignored && (axText(node.name) || axText(node.value)))
  const withRole = (roles: string[]) => shown.filter((node) => roles.includes(axText(node.role)))
  const node = [...withRole(PRIMARY_ROLES), ...withRole(SECONDARY_ROLES)][interactiveIndex]
  return node?.backendDOMNodeId && axName(node) === accessibleName && (!role || axText(node.role) === role)
    ? { backendNodeId: node.backendDOMNodeId, node }
    : null
}

/** One of two that look alike would be a guess. */
function findOnly(nodes: AxNodes, isMeant: (node: AxNode) => boolean): Match | null {
  const found = [...nodes.values()].filter((node) => !node.ignored && isMeant(node))
  const [node] = found
  return found.length === 1 && node?.backendDOMNodeId ? { backendNodeId: node.backendDOMNodeId, node } : null
}
