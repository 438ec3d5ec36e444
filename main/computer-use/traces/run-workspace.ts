/** Which of the windows that were open at the start of a run was the one to work in. */
import type { TraceWindow } from '../../../window-bridge/automation-traces.ts'

const MAX_WINDOWS = 8
const RELATED_SHOWN = 3
const MODAL_TITLE =
  /open|save|choose|upload|permission|replace|confirm|alert|dialog|sheet|download prompt|sign in|login|auth|\?$/

export type RunWorkspace = {
  primary: TraceWindow | null
  modal: TraceWindow | null
  attention: TraceWindow
  summary: string
  taskSummary: string
}

/** The active window is in front. A dialog that belongs to it comes before what lies below. */
export function describeRunWorkspace(active: TraceWindow, visible: TraceWindow[]): RunWorkspace {
  const windows = visible.length > 0 ? visible.slice(0, MAX_WINDOWS) : [active]
  const isOfActive = ({ ownerName }: TraceWindow) => ownerName !== null && ownerName === active.ownerName
  const looksModal = (window: TraceWindow) => isOfActive(window) && MODAL_TITLE.test((window.title ?? '').toLowerCase())
  const isActive = ({ ownerName, title }: TraceWindow) => ownerName === active.ownerName && title === active.title
  const modal = looksModal(active)
    ? active
    : (windows.find((window) => !isActive(window) && looksModal(window)) ?? null)
  const below = windows.slice(1).find((window) => isOfActive(window) && !looksModal(window)) ?? null
  const primary = looksModal(active) ? below : active
  const attention = modal ?? primary ?? active
  const reason = modal ? 'modal' : 'primary'
  const related = windows.filter(
    (window) =>
      window.ownerName !== null && window.ownerName === attention.ownerName && window.title !== attention.title,
  )
  const taskSummary = [
    `attention=${nameOf(attention)}`,
    `reason=${reason}`,
    related.length > 0 && `related=${related.slice(0, RELATED_SHOWN).map(nameOf).join(' | ')}`,
    'transition=initial',
  ]
    .filter(Boolean)
    .join(' | ')
  const summary = [
    `attention=${nameOf(attention)}(${reason})`,
    primary && `primary=${nameOf(primary)}`,
    modal && `modal=${nameOf(modal)}`,
    'transition=initial',
    `task=${taskSummary}`,
  ]
    .filter(Boolean)
    .join(' | ')
  return { primary, modal, attention, summary, taskSummary }
}

function nameOf({ ownerName, title }: TraceWindow): string {
  return `${ownerName || 'unknown'}:${title || '[untitled]'}`
}
