/**
 * A page with its frames. Those of other sites run in processes of their own, and each has a DevTools session that counts its nodes
 * from the start and measures places from its own corner. Here, every node has one number in the whole tab, and every place is one
 * in the view.
 */
import type { AgentPage, DevTools } from '../../../desktop/desktop-shell.ts'
import { type AxNode, axText } from './fingerprint.ts'
import { answerWithin, PageTimeoutError } from './page-timeout.ts'

/** More than a document will ever have. */
const NODES_PER_DOCUMENT = 1e10
/** Looks at the page and work elsewhere in it don't wait long for a frame that hangs. */
const FRAME_TIMEOUT_MS = 3_000

export type Point = { x: number; y: number }
export type Box = Point & { w: number; h: number }
// biome-ignore lint/suspicious/noExplicitAny: as in the protocol
type Call = (method: string, params?: object) => Promise<any>
/** Documents that share a session. */
type Site = { call: Call; number: number }
type SiteFrame = Site & {
  id: string
  sessionId: string
  /** null where it stands in the page itself, or in a frame of the same site. */
  parent: SiteFrame | null
  /** The element that shows it, by its number there. */
  ownerId?: number
  /** It has not answered in time, nor since. */
  isSilent: boolean
}
type FrameTree = { frame: { id: string }; childFrames?: FrameTree[] }

type Options = {
  page: AgentPage
  callPage: Call
  /** Called before anything in a frame runs. */
  guard: (session: DevTools) => Promise<unknown>
}

export class PageFrames {
  readonly #options: Options
  readonly #page: Site
  /** Each with its latest number, and behind the one that it stands in. */
  readonly #frames = new Map<number, SiteFrame>()
  #lastNumber = 0

  constructor(options: Options) {
    this.#options = options
    this.#page = { call: options.callPage, number: 0 }
  }

  /** Hears of every frame that comes from now on. */
  follow(): Promise<unknown> {
    return this.#followWithin(null, this.#options.page.devtools)
  }

  #followWithin(parent: SiteFrame | null, session: DevTools): Promise<unknown> {
    type Attached = { sessionId: string; targetInfo: { targetId: string } }
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }: Attached) =>
      this.#add(parent, targetInfo.targetId, sessionId),
    )
    session.on('Target.detachedFromTarget', ({ sessionId }: Attached) => {
      for (const frame of this.#frames.values()) if (frame.sessionId === sessionId) this.#forget(frame)
    })
    const frames = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] }
    return session.send('Target.setAutoAttach', frames)
  }

  #add(parent: SiteFrame | null, id: string, sessionId: string) {
    const { page, guard } = this.#options
    const session = page.openSession(sessionId)
    const call: Call = async (method, params) => {
      if (frame.isSilent) throw new PageTimeoutError('A frame of the page does not answer')
      const answer = session.send(method, params)
      try {
        return await answerWithin(FRAME_TIMEOUT_MS, answer)
      } catch (error) {
        frame.isSilent = error instanceof PageTimeoutError
        const answered = () => {
          frame.isSilent = false
        }
        answer.then(answered, answered)
        throw error
      }
    }
    const frame: SiteFrame = { call, number: 0, id, sessionId, parent, isSilent: false }
    /** What was known of the document before must not stand for a stranger in this one. */
    const renumber = () => {
      this.#frames.delete(frame.number)
      frame.number = ++this.#lastNumber
      frame.isSilent = false
      this.#frames.set(frame.number, frame)
    }
    renumber()
    session.on('Page.frameNavigated', ({ frame: navigated }: FrameTree) => {
      if (navigated.id === id) renumber()
    })
    const ready = [guard(session), this.#followWithin(frame, session), session.send('Runtime.runIfWaitingForDebugger')]
    Promise.all(ready).catch(() => {}) // it has gone at once
  }

  #forget(gone: SiteFrame) {
    this.#frames.delete(gone.number)
    for (const frame of this.#frames.values()) if (frame.parent === gone) this.#forget(frame)
  }

  // ---- nodes

  /** Who knows the node, and by which number. */
  locate(backendNodeId: number): { call: Call; ownId: number; toTab: (ownId: number) => number } {
    const { call, number } = this.#frameOf(backendNodeId) ?? this.#page
    return { call, ownId: backendNodeId % NODES_PER_DOCUMENT, toTab: (ownId) => numberInTab(ownId, number) }
  }

  /** null for the page itself. */
  #frameOf(backendNodeId: number): SiteFrame | null {
    const number = Math.floor(backendNodeId / NODES_PER_DOCUMENT)
    const frame = this.#frames.get(number)
    if (!frame && number > 0) throw new Error('No node with this id is found any more')
    return frame ?? null
  }

  /** What a frame holds stands below its element. */
  async readTree(): Promise<AxNode[]> {
    const frames = [...this.#frames.values()].map((frame) => this.#readFrame(frame).catch(() => null)) // it hangs, or has gone
    const [nodes, ...found] = await Promise.all([readNodes(this.#page), ...frames])
    for (const frame of found) if (frame) joinTree(nodes, frame.ownerId, frame.inner)
    return nodes
  }

  async #readFrame(frame: SiteFrame): Promise<{ ownerId: number; inner: AxNode[] }> {
    const [ownerId, inner] = await Promise.all([this.#findOwner(frame), readNodes(frame)])
    return { ownerId: numberInTab(ownerId, frame.parent?.number ?? 0), inner }
  }

  async #findOwner(frame: SiteFrame): Promise<number> {
    const { call } = frame.parent ?? this.#page
    frame.ownerId ??= (await call('DOM.getFrameOwner', { frameId: frame.id })).backendNodeId as number
    return frame.ownerId
  }

  findPageDocument(): Promise<number> {
    return findDocument(this.#page)
  }

  /** The page's own first, then those that it shows in frames. */
  async listDocuments(): Promise<number[]> {
    const { frameTree } = await this.#page.call('Page.getFrameTree')
    if (!frameTree.childFrames && this.#frames.size === 0) return [await this.findPageDocument()]
    const nodes = await this.readTree()
    return nodes.filter(({ role }) => axText(role) === 'RootWebArea').map((node) => node.backendDOMNodeId!)
  }

  /** The document that a frame's element shows; null for any other element. */
  async findDocumentIn(backendNodeId: number): Promise<number | null> {
    const { call, ownId, toTab } = this.locate(backendNodeId)
    const { node } = await call('DOM.describeNode', { backendNodeId: ownId })
    if (node.contentDocument) return toTab(node.contentDocument.backendNodeId)
    const frame = [...this.#frames.values()].find(({ id }) => id === node.frameId)
    return frame ? findDocument(frame) : null
  }

  // ---- places

  /** The box around an element. Throws for what takes no place. */
  async measure(backendNodeId: number): Promise<Box> {
    let corners = await this.#findCorners(backendNodeId)
    for (let frame = this.#frameOf(backendNodeId); frame; frame = frame.parent) {
      corners = await this.#moveOut(frame, corners)
    }
    return boxAround(corners)
  }

  /** Where in the view a point is that the document of an element has told. `own` is the element's box as that sees it. */
  async findPoint(backendNodeId: number, point: Point, own: Box): Promise<Point> {
    const seen = boxAround(await this.#findCorners(backendNodeId))
    let place = {
      x: seen.x + (point.x - own.x) * (seen.w / own.w || 1),
      y: seen.y + (point.y - own.y) * (seen.h / own.h || 1),
    }
    for (let frame = this.#frameOf(backendNodeId); frame; frame = frame.parent) {
      place = (await this.#moveOut(frame, [place]))[0]!
    }
    return place
  }

  async #findCorners(backendNodeId: number): Promise<Point[]> {
    const { call, ownId } = this.locate(backendNodeId)
    return cornersOf((await call('DOM.getBoxModel', { backendNodeId: ownId })).model.border)
  }

  /** Into what stands around the frame, which may have scaled or turned it. */
  async #moveOut(frame: SiteFrame, points: Point[]): Promise<Point[]> {
    const { call } = frame.parent ?? this.#page
    const { model } = await call('DOM.getBoxModel', { backendNodeId: await this.#findOwner(frame) })
    const [inner] = cornersOf(model.content)
    const [start, right, , bottom] = cornersOf(model.border)
    const move = ({ x, y }: Point, side: 'x' | 'y') =>
      inner![side] +
      (x * (right![side] - start![side])) / model.width +
      (y * (bottom![side] - start![side])) / model.height
    return points.map((point) => ({ x: move(point, 'x'), y: move(point, 'y') }))
  }
}

/** Frames of other sites have documents of their own; those of the page's site count as the page. */
export function areOfOneSite(one: number, other: number): boolean {
  return Math.floor(one / NODES_PER_DOCUMENT) === Math.floor(other / NODES_PER_DOCUMENT)
}

function numberInTab(ownId: number, siteNumber: number): number {
  return siteNumber * NODES_PER_DOCUMENT + ownId
}

async function findDocument({ call, number }: Site): Promise<number> {
  const { root } = await call('DOM.getDocument', { depth: 0 })
  return numberInTab(root.backendNodeId, number)
}

async function readNodes({ call, number }: Site): Promise<AxNode[]> {
  const [, { nodes }, { frameTree }] = await Promise.all([
    call('Accessibility.enable'), // with it on, the nodes keep their ids from one call to the next
    call('Accessibility.getFullAXTree') as Promise<{ nodes: AxNode[] }>,
    call('Page.getFrameTree'),
  ])
  const frames = framesWithin(frameTree).map(({ id: frameId }) =>
    Promise.all([call('DOM.getFrameOwner', { frameId }), call('Accessibility.getFullAXTree', { frameId })]).catch(
      () => null, // it has gone meanwhile
    ),
  )
  for (const found of await Promise.all(frames)) {
    if (found) joinTree(nodes, found[0].backendNodeId, found[1].nodes)
  }
  return number === 0 ? nodes : nodes.map((node) => nameInTab(node, number))
}

function nameInTab(node: AxNode, siteNumber: number): AxNode {
  const { nodeId, parentId, childIds, backendDOMNodeId } = node
  const nameOf = (id: string) => `${siteNumber}-${id}`
  return {
    ...node,
    nodeId: nameOf(nodeId),
    ...(parentId && { parentId: nameOf(parentId) }),
    ...(childIds && { childIds: childIds.map(nameOf) }),
    ...(backendDOMNodeId && { backendDOMNodeId: numberInTab(backendDOMNodeId, siteNumber) }),
  }
}

/** Those of other sites are not among them. */
function framesWithin({ childFrames = [] }: FrameTree): { id: string }[] {
  return childFrames.flatMap((child) => [child.frame, ...framesWithin(child)])
}

/** Adds what a frame holds, unless the frame is hidden. */
function joinTree(nodes: AxNode[], ownerId: number, inner: AxNode[]) {
  const owner = nodes.find(({ backendDOMNodeId, ignored }) => backendDOMNodeId === ownerId && !ignored)
  const root = inner.find(({ parentId }) => !parentId)
  if (!owner || !root) return
  root.parentId = owner.nodeId
  owner.childIds = [...(owner.childIds ?? []), root.nodeId]
  for (const node of inner) nodes.push(node) // they may be more than one call takes
}

function cornersOf(quad: number[]): Point[] {
  return [0, 2, 4, 6].map((at) => ({ x: quad[at]!, y: quad[at + 1]! }))
}

function boxAround(corners: Point[]): Box {
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}
