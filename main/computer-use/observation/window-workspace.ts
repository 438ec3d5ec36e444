/**
 * Which of the open windows a model works in: the one in front or a dialog that belongs to it, what lies beside and behind it,
 * and where the work came from when its window is gone.
 */
import type { DisplayGeometry, Rectangle } from '../desktop/desktop.ts'
import type {
  AttentionReason,
  CuaObservation,
  TransitionKind,
  WorkspaceNode,
  WorkspaceRole,
  WorkspaceSnapshot,
  WorkspaceTransition,
} from './observation.ts'
import { hashOf } from './short-hash.ts'

/**
 * The list runs from front to back, so the windows furthest behind are cut. They get no node, and
 * for the comparison with the next snapshot they count as not there.
 */
export const MAX_WORKSPACE_WINDOWS = 8
const RELATED_TOLD = 3
/**
 * Tested against the lower-cased title and not bound to whole words: "Save as" matches, and so
 * does any longer word that holds one of these parts. Only the question mark has to stand at the
 * end, as in "Delete this file?".
 */
const MODAL_TITLE =
  /open|save|choose|upload|permission|replace|confirm|alert|dialog|sheet|download prompt|sign in|login|auth|\?$/

const TRANSITION_SUMMARIES: Record<TransitionKind, string> = {
  initial: 'Initial workspace snapshot.',
  modal_opened: 'A blocking modal window appeared.',
  modal_closed: 'The blocking modal window closed.',
  window_switched: 'Active work moved to a different window.',
  stack_changed: 'The visible window stack changed.',
  stable: 'The visible workspace is stable.',
}

/** As much of a window as is known. */
export type WorkspaceWindow = {
  id?: number
  ownerName: string | null
  title: string | null
  bounds: Rectangle | null
  isModal?: boolean
}

type Desktop = {
  activeWindow: WorkspaceWindow | null
  /** From front to back. */
  visibleWindows: WorkspaceWindow[]
  /**
   * Without it, windows on each display count as being on the target.
   */
  targetDisplay: DisplayGeometry | null
  previousObservation: Pick<CuaObservation, 'desktop'> | null
}

/** null without any window. */
export function buildWorkspaceSnapshot(desktop: Desktop): WorkspaceSnapshot | null {
  const { targetDisplay, previousObservation } = desktop
  const visible = desktop.visibleWindows.slice(0, MAX_WORKSPACE_WINDOWS)
  // Without a reported active window the frontmost visible one takes its place, so null is left
  // for the case where neither is known.
  const active = desktop.activeWindow ?? visible[0]
  if (!active) return null
  const activeKey = windowKey(active)
  // The active window stands alone when nothing is listed as visible, so from here on there is at
  // least one node.
  const nodes = describeWindows(visible.length > 0 ? visible : [active], active, targetDisplay)
  const keyOf = (role: WorkspaceRole) => nodes.find((node) => node.role === role)?.key
  // No node is primary when a dialog is in front and no plain window of the same owner lies below
  // it. The dialog's key then serves as the primary key too.
  const primaryWindowKey = keyOf('primary') ?? activeKey
  const modalWindowKey = keyOf('modal') ?? null
  // Bounds are left out, and titles count only through the key of a window without an id. Moving a
  // window with an id about on one display therefore keeps the hash, while a new order, a new role
  // or a move to another display changes it.
  const stackKey = hashOf(nodes.map(({ key, role, onTargetDisplay }) => ({ key, role, onTargetDisplay })))
  const previousWorkspace = previousObservation?.desktop.workspace ?? null

  // Has to come before the choice of attention, which depends on the kind of transition.
  const transition = findTransition({ activeKey, modalWindowKey, stackKey }, previousWorkspace)
  const { key: attentionWindowKey, reason: attentionReason } = pickAttentionWindow({
    nodes,
    activeKey,
    primaryWindowKey,
    modalWindowKey,
    previousWorkspace,
    transitionKind: transition.kind,
  })
  const attention = nodes.find(({ key }) => key === attentionWindowKey)
  // A window without an owner name has no relatives, so this is empty when the attention rests on
  // one.
  const related = nodes.filter((node) => node.key !== attentionWindowKey && isSameOwner(node, attention))
  const relatedWindowKeys = related.map(({ key }) => key)
  const taskOriginWindow = findTaskOrigin(nodes, previousWorkspace)
  const taskOriginKey = taskOriginWindow?.key ?? null
  const taskSummary = [
    attention && `attention=${nameInSummary(attention)}`,
    attentionReason && `reason=${attentionReason}`,
    taskOriginWindow && `origin=${nameInSummary(taskOriginWindow)}`,
    related.length > 0 && `related=${related.slice(0, RELATED_TOLD).map(nameInSummary).join(' | ')}`,
    `transition=${transition.kind}`,
  ]
  // taskHash covers the attention, its reason, the origin and the related windows, but not the
  // transition or the stack. A change in the background alone leaves it as it was.
  return {
    activeKey,
    stackKey,
    primaryWindowKey,
    modalWindowKey,
    attentionWindowKey,
    attentionReason,
    relatedWindowKeys,
    taskFlowKind: taskOriginWindow ? 'handoff' : 'local',
    taskOriginWindow,
    taskHash: hashOf({ attentionWindowKey, attentionReason, taskOriginKey, relatedWindowKeys }),
    taskSummary: taskSummary.filter(Boolean).join(' | '),
    nodes,
    transition,
  }
}

/** An editor writes into its title that a text has changed, and is the same window. */
function windowKey({ id, ownerName, title, bounds }: WorkspaceWindow): string {
  // With an id, title and bounds don't matter, so the key survives renaming, moving and resizing.
  if (id !== undefined) return String(id)
  const place = bounds ? [bounds.x, bounds.y, bounds.width, bounds.height].join(',') : ''
  return [ownerName ?? '', title ?? '', place].join('|')
}

/** By what the system or its title tells, if it belongs to the other window or is no larger. */
export function looksLikeModalWindow(window: WorkspaceWindow, reference: WorkspaceWindow): boolean {
  if (!window.isModal && !MODAL_TITLE.test((window.title ?? '').toLowerCase())) return false
  // A shared owner settles it before any size is compared, so a dialog may be larger than the
  // window it belongs to.
  if (isSameOwner(window, reference)) return true
  const { bounds } = window
  const { bounds: other } = reference
  // Equal size still counts as modal. If the bounds of either window are unknown, the answer is
  // no.
  return bounds !== null && other !== null && bounds.width <= other.width && bounds.height <= other.height
}

/** As it stands in a line that tells of several windows. */
export function nameInSummary({ ownerName, title }: Pick<WorkspaceWindow, 'ownerName' | 'title'>): string {
  return `${ownerName || 'unknown'}:${title || '[untitled]'}`
}

/**
 * Two windows without an owner name are not taken for relatives, though their names are equal.
 */
function isSameOwner(one: { ownerName: string | null }, other: { ownerName: string | null } | undefined): boolean {
  return !!one.ownerName && one.ownerName === other?.ownerName
}

function describeWindows(
  windows: WorkspaceWindow[],
  active: WorkspaceWindow,
  display: DisplayGeometry | null,
): WorkspaceNode[] {
  const activeKey = windowKey(active)
  // Compared with itself, a window passes the test of owner or size as soon as its owner or bounds
  // are known, so here the flag or the title decides.
  const isActiveModal = looksLikeModalWindow(active, active)
  // The window that a dialog in front belongs to: the nearest one behind it with the same owner
  // that is no dialog itself. The first entry is skipped because it is taken to be the dialog.
  const below = windows
    .slice(1)
    .find((window) => isActiveModal && isSameOwner(window, active) && !looksLikeModalWindow(window, active))
  const roleOf = (window: WorkspaceWindow): WorkspaceRole => {
    const key = windowKey(window)
    if (key === activeKey) return isActiveModal ? 'modal' : 'primary'
    // Without this the window under the dialog would be a mere sibling, and primaryWindowKey would
    // fall back to the dialog.
    if (below && key === windowKey(below)) return 'primary'
    // Asked before the owner is compared, or a dialog of the active program would be told as a
    // sibling.
    if (looksLikeModalWindow(window, active)) return 'modal'
    return isSameOwner(window, active) ? 'sibling' : 'background'
  }
  // The frontmost window is marked active as well as the reported one, so two nodes carry isActive
  // when those differ.
  return windows.map((window, at) => {
    const { ownerName, title, bounds } = window
    const key = windowKey(window)
    return {
      key,
      role: roleOf(window),
      isActive: at === 0 || key === activeKey,
      ownerName: ownerName || null,
      title: title || null,
      sameOwnerAsActive: isSameOwner(window, active),
      onTargetDisplay: isOnDisplay(bounds, display),
      bounds,
    }
  })
}

function isOnDisplay(bounds: Rectangle | null, display: DisplayGeometry | null): boolean {
  // What can't be placed is taken to be on the display rather than left out.
  if (!bounds || !display) return true
  // The centre decides, measured from the display's own corner. On a display that starts at 1440,
  // a window at x 1300 with a width of 200 has its centre at 1400, which gives -40 and is off it;
  // at x 1400 the result is 60 and it is on it.
  const right = bounds.x + bounds.width / 2 - display.originX
  const down = bounds.y + bounds.height / 2 - display.originY
  return right >= 0 && right <= display.width && down >= 0 && down <= display.height
}

function findTransition(
  now: Pick<WorkspaceSnapshot, 'activeKey' | 'modalWindowKey' | 'stackKey'>,
  before: WorkspaceSnapshot | null,
): WorkspaceTransition {
  const { activeKey, modalWindowKey, stackKey } = now
  const transition = (kind: TransitionKind, fromKey: string | null, toKey: string | null) => ({
    kind,
    summary: TRANSITION_SUMMARIES[kind],
    fromKey,
    toKey,
  })
  // The first match wins, from the most telling change to the least. A dialog that opens usually
  // changes the active window and the stack as well, and must still be told as modal_opened. One
  // dialog replaced by another is neither opened nor closed, and falls through to the later
  // checks.
  if (!before) return transition('initial', null, activeKey)
  if (!before.modalWindowKey && modalWindowKey) return transition('modal_opened', before.activeKey, modalWindowKey)
  if (before.modalWindowKey && !modalWindowKey) return transition('modal_closed', before.modalWindowKey, activeKey)
  if (activeKey !== before.activeKey) return transition('window_switched', before.activeKey, activeKey)
  if (stackKey !== before.stackKey) return transition('stack_changed', before.activeKey, activeKey)
  return transition('stable', activeKey, activeKey)
}

type AttentionQuestion = Pick<WorkspaceSnapshot, 'nodes' | 'activeKey' | 'primaryWindowKey' | 'modalWindowKey'> & {
  previousWorkspace: WorkspaceSnapshot | null
  transitionKind: TransitionKind
}

/** It stays on the window that the model was working in while another one comes to the front. */
export function pickAttentionWindow(question: AttentionQuestion): {
  key: string | null
  reason: AttentionReason | null
} {
  const { nodes, activeKey, primaryWindowKey, modalWindowKey, previousWorkspace, transitionKind } = question
  const { primaryWindowKey: previousPrimary = null, attentionWindowKey: previousAttention = null } =
    previousWorkspace ?? {}
  const isBehind = (key: string | null) => key !== activeKey
  // In order of preference; the first that is meant and still has a node is taken. Say an editor
  // was primary and a browser comes to the front: the switch gives previous_primary with the
  // editor. In the next snapshot nothing has changed and the browser is the previous primary, but
  // previous_attention still holds the editor.
  const candidates: [reason: AttentionReason, key: string | null, isMeant: boolean][] = [
    ['modal', modalWindowKey, true],
    ['previous_primary', previousPrimary, transitionKind === 'window_switched' && isBehind(previousPrimary)],
    ['previous_attention', previousAttention, isBehind(previousAttention)],
    ['primary', primaryWindowKey, true],
    ['active', activeKey, true],
    ['first_visible', nodes[0]?.key ?? null, true],
  ]
  // A key of null matches no node, so missing candidates drop out here without a check of their
  // own.
  const picked = candidates.find(([, key, isMeant]) => isMeant && nodes.some((node) => node.key === key))
  // With at least one node first_visible matches, so null is the answer to an empty list alone.
  return picked ? { key: picked[1], reason: picked[0] } : { key: null, reason: null }
}

/** The window that held the attention until now, if it is gone. */
function findTaskOrigin(
  nodes: WorkspaceNode[],
  before: WorkspaceSnapshot | null,
): WorkspaceSnapshot['taskOriginWindow'] {
  const wanted = before?.attentionWindowKey ?? before?.primaryWindowKey
  const held = before?.nodes.find(({ key }) => key === wanted)
  // Gone means without a node, which includes a window that has slipped behind the first eight.
  // When the editor of the example above is closed, it is answered here and the attention goes to
  // the browser.
  if (!held || nodes.some(({ key }) => key === held.key)) return null
  const { key, ownerName, title } = held
  return { key, ownerName, title }
}
