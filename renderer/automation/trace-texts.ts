/** How the records of automation runs read. */
import type {
  CuaRunRecord,
  CuaRunSummary,
  InteractionTraceEntry,
  TraceAction,
  TraceWindow,
} from '../../window-bridge/automation-traces.ts'
import { isNumber, isText } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'

/**
 * The longest typed text that is shown whole: 48 characters get no ellipsis, 49 do.
 */
const TYPED_SHOWN = 48

const RUNNERS: Record<string, string> = {
  claude_code: 'Claude',
  codex: 'ChatGPT',
  gemini_cli: 'Gemini',
  browser_use: 'Browser Use',
  agent_browser: 'Agent Browser',
  chrome_extension: 'Chrome Extension',
  native_cua: 'Native CUA',
}

/**
 * `Object.hasOwn` keeps inherited names out. A runner called "constructor" would otherwise find a
 * function of the prototype instead of a label.
 */
export function formatTraceRunnerLabel(runner: string): string {
  return Object.hasOwn(RUNNERS, runner) ? RUNNERS[runner]! : 'Unknown runner'
}

/**
 * The fields of an action are checked before use, as a record may lack them or hold another type.
 * A field that fails its check gives a plainer text, such as "Click target" or "Press shortcut",
 * and never an error in the replay.
 */
export function formatCuaAction(action: TraceAction): string {
  const { type, x, y, text, key, keys, direction, ms, url, selector } = action
  // Both coordinates have to be there, or no place is told at all.
  const place = isNumber(x) && isNumber(y) ? `(${x}, ${y})` : null
  const withText = (verb: string, value: unknown) => (isText(value) && value ? `${verb} ${value}` : verb)
  switch (type) {
    case 'click':
      return `Click ${place ?? 'target'}`
    case 'double_click':
      return `Double-click ${place ?? 'target'}`
    case 'type':
      return isText(text) ? `Type "${cutText(text, TYPED_SHOWN)}${text.length > TYPED_SHOWN ? '…' : ''}"` : 'Type text'
    case 'key':
      return `Press ${isText(key) ? key : 'key'}`
    case 'key_combo':
      return `Press ${Array.isArray(keys) ? keys.join(' + ') : 'shortcut'}`
    case 'scroll':
      return `Scroll ${direction === 'up' || direction === 'left' || direction === 'right' ? direction : 'down'}`
    case 'move':
      return place ? `Move pointer to ${place}` : 'Move pointer'
    case 'wait':
      return isNumber(ms) ? `Wait ${ms}ms` : 'Wait'
    case 'browser_open':
      return 'Open browser session'
    case 'browser_navigate':
      return withText('Navigate', url)
    case 'browser_click':
      return withText('Browser click', selector)
    case 'browser_type':
      return withText('Browser type', selector)
    case 'browser_scroll':
      return `Browser scroll ${direction === 'up' ? 'up' : 'down'}`
    default:
      // An action type without a case of its own still reads well: "open_app" becomes "open app".
      return prettySignal(type)
  }
}

export const prettySignal = (signal: string) => signal.replaceAll('_', ' ')
export const prettyAppFamily = (family: string | undefined) => prettySignal(family || 'generic')

/**
 * Null for any other owner kind, which `Fact` turns into no badge.
 */
export function prettyOwner({ ownerKind, agentName }: Pick<CuaRunSummary, 'ownerKind' | 'agentName'>) {
  if (ownerKind === 'agent') return agentName || 'Agent-owned'
  return ownerKind === 'tab' ? 'Chat tab' : null
}

export function prettyTaskFlow(flow: string | null | undefined): string | null {
  if (!flow) return null
  return flow === 'handoff' ? 'Cross-app handoff' : 'Local flow'
}

/**
 * A rate of 0.875 reads "88% verified". Only an undefined rate gives null, so a rate of 0 is still
 * shown as "0% verified".
 */
export function prettyRate(rate: number | undefined): string | null {
  return rate === undefined ? null : `${Math.round(rate * 100)}% verified`
}

/**
 * Missing parts take their separator with them. With neither part the result is blank, which
 * callers use as "nothing to show".
 */
export function windowText({ ownerName, title }: TraceWindow): string {
  return [ownerName, title].filter(Boolean).join(' · ')
}

/**
 * Each unit is rounded from the one before: 90 seconds read "2m ago" and 90 minutes "2h ago".
 * Anything below half a minute, and also a time in the future, reads "now".
 */
export function traceTimeAgo(time: number): string {
  const minutes = Math.round((Date.now() - time) / 60_000)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.round(hours / 24)}d ago`
}

/**
 * The first entry wins if several carry the same step number.
 */
export function interactionForStep({ interactionTrace }: CuaRunRecord, stepNumber: number) {
  return interactionTrace.find((entry) => entry.stepNumber === stepNumber)
}

/** The last entry that tells where the work came from. */
export function latestTaggedInteraction({ interactionTrace }: CuaRunRecord): InteractionTraceEntry | undefined {
  // Searches from the end and passes over untagged entries, so a last step without a tag does not
  // hide what an earlier one told.
  return interactionTrace.findLast(({ taskFlowKind, taskOriginWindow }) => taskFlowKind || taskOriginWindow?.ownerName)
}
