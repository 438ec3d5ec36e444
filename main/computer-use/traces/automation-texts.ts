/** How a run of the computer's own control is told to the agent that asked for it. */
import { cutText } from '../../cut-text.ts'

const MAX_SHOWN_TYPED = 50

export type ScreenAction = {
  type: string
  /** Where it was aimed, unless it went to an element by the accessibility service. */
  x?: number
  y?: number
  text?: string
  key?: string
  keys?: string[]
  direction?: string
  elementId?: string
}
type ScreenStep = { stepNumber: number; actions: ScreenAction[]; error?: string }

type AutomationToolResult = {
  summary?: string
  stepCount: number
  /** From 0 to 1. */
  verificationRate?: number
  recoveryEvents?: number
  traceId?: string
  tracePath?: string
  actionLog?: string
}

export function formatCuaActionLog(steps: ScreenStep[]): string {
  return steps
    .map(({ stepNumber, actions, error }) => {
      const failure = error ? ` (FAILED: ${error})` : ''
      return `Step ${stepNumber}: ${actions.map(describeAction).join(', ')}${failure}`
    })
    .join('\n')
}

export function formatAutomationToolResult(result: AutomationToolResult): string {
  const { summary, stepCount, verificationRate, recoveryEvents, traceId, tracePath, actionLog } = result
  const lines = [
    summary && `Summary: ${summary}`,
    `Steps taken: ${stepCount}`,
    verificationRate !== undefined && `Verification rate: ${Math.round(verificationRate * 100)}%`,
    recoveryEvents !== undefined && `Recovery events: ${recoveryEvents}`,
    traceId && `Trace ID: ${traceId}`,
    tracePath && `Trace path: ${tracePath}`,
    actionLog && `Action log:\n${actionLog}`,
  ]
  return lines.filter(Boolean).join('\n')
}

/** A model that took the beginning for all would type the text once more. */
export function quoteTyped(text: string): string {
  return `"${cutText(text, MAX_SHOWN_TYPED)}${text.length > MAX_SHOWN_TYPED ? '…' : ''}"`
}

function describeAction({ type, x, y, elementId, text = '', key, keys = [], direction }: ScreenAction): string {
  const place = x === undefined && elementId ? elementId : `at (${x},${y})`
  switch (type) {
    case 'click':
      return `clicked ${place}`
    case 'double_click':
      return `double-clicked ${place}`
    case 'type':
      return `typed ${quoteTyped(text)}`
    case 'key':
      return `pressed ${key || 'key'}`
    case 'key_combo':
      return `pressed ${keys.join('+')}`
    case 'scroll':
      return `scrolled ${direction === 'up' ? 'up' : 'down'}`
    default:
      return type
  }
}
