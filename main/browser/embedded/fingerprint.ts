/**
 * How an element is found again after its page was drawn anew: by its place in the accessibility tree, its role and its name.
 */
import { cutText } from '../../cut-text.ts'

const MAX_NAME_LENGTH = 200
const MAX_SIGNATURE_LENGTH = 200
const SIGNATURE_LEVELS = 4
const MAX_LABEL_NAME_LENGTH = 40

/** A node of the DevTools protocol's accessibility tree. */
export type AxNode = {
  nodeId: string
  parentId?: string
  childIds?: string[]
  ignored?: boolean
  role?: AxValue
  name?: AxValue
  value?: AxValue
  backendDOMNodeId?: number
  properties?: { name: string; value: AxValue }[]
  /** How many of the same role stand before it below the same parent. */
  placeInRole?: number
}
type AxValue = { value?: unknown }
export type AxNodes = Map<string, AxNode>

export type ElementFingerprint = {
  /** 0 when it has none. */
  backendNodeId: number
  axNodeId: string
  role: string
  accessibleName: string
  pathSignature: string
  /** Its place in the list that showed it; -1 outside of one. */
  interactiveIndex: number
}

export function axText(value: AxValue | undefined): string {
  const text = value?.value
  return text === undefined || text === null ? '' : String(text)
}

export function hasProperty({ properties = [] }: AxNode, wanted: string): boolean {
  return properties.some(({ name, value }) => name === wanted && value.value === true)
}

export function axName(node: AxNode): string {
  return cutText(axText(node.name), MAX_NAME_LENGTH)
}

/** Counts their places in one go: a page may have ten thousands of them in one list. */
export function indexNodes(nodes: AxNode[]): AxNodes {
  const byId: AxNodes = new Map(nodes.map((node) => [node.nodeId, node]))
  for (const { childIds = [] } of nodes) {
    const counts = new Map<string, number>()
    for (const id of childIds) {
      const child = byId.get(id)
      if (!child) continue
      const role = axText(child.role)
      child.placeInRole = counts.get(role) ?? 0
      counts.set(role, child.placeInRole + 1)
    }
  }
  return byId
}

/** Every node that can be reached, parents first. */
export function* walkNodes(nodes: AxNodes): Generator<AxNode> {
  const all = [...nodes.values()]
  const root = all.find(({ parentId }) => !parentId) ?? all[0]
  const seen = new Set<string>()
  const waiting = root ? [root] : []
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (seen.has(node.nodeId)) continue
    seen.add(node.nodeId)
    yield node
    for (const id of [...(node.childIds ?? [])].reverse()) {
      const child = nodes.get(id)
      if (child) waiting.push(child)
    }
  }
}

export function fingerprintFromAxNode(node: AxNode, nodes: AxNodes, interactiveIndex: number): ElementFingerprint {
  return {
    backendNodeId: node.backendDOMNodeId ?? 0,
    axNodeId: node.nodeId,
    role: axText(node.role),
    accessibleName: axName(node),
    pathSignature: buildPathSignature(node, nodes),
    interactiveIndex,
  }
}

/** Such as "button[2]/generic[0]/main[0]/RootWebArea[0]". */
export function buildPathSignature(node: AxNode, nodes: AxNodes): string {
  const parts: string[] = []
  let current: AxNode | undefined = node
  while (current && parts.length < SIGNATURE_LEVELS) {
    parts.push(`${axText(current.role) || 'unknown'}[${current.placeInRole ?? 0}]`)
    current = current.parentId ? nodes.get(current.parentId) : undefined
  }
  return parts.join('/').slice(0, MAX_SIGNATURE_LENGTH)
}

export function fingerprintKey(fingerprint: ElementFingerprint): string {
  const { backendNodeId, role, accessibleName, pathSignature } = fingerprint
  return [backendNodeId, role, accessibleName, pathSignature].join('|')
}

/** As the model reads it, such as `ax_7 button "Save"`. */
export function fingerprintLabel({ axNodeId, backendNodeId, role, accessibleName: name }: ElementFingerprint): string {
  const id = axNodeId ? `ax_${axNodeId}` : `bn_${backendNodeId}`
  const shown = name.length > MAX_LABEL_NAME_LENGTH ? `${cutText(name, MAX_LABEL_NAME_LENGTH)}…` : name
  return `${id} ${role || 'element'}${name && ` "${shown}"`}`
}
