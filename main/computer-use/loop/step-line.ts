/** What a step did, in a line for the log and for the model's memory. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { CuaAction } from '../actions/cua-action.ts'
import { withoutSecret } from '../actions/keyboard.ts'

const TEXT_SHOWN = 20
const REASON_SHOWN = 30

export function describeStep(actions: CuaAction[]): string {
  return oneLine(actions.map(describeAction).join(' → '))
}

/** The log gets no typed text: nothing tells of a terminal that it asks for a password. */
export function describeStepForLog(actions: CuaAction[]): string {
  return describeStep(actions.map((action) => ({ ...action, text: withoutSecret(action.text ?? '', true) })))
}

function describeAction({ type, elementId, tier, x, y, ...action }: CuaAction): string {
  if (elementId !== undefined) return `${type}(${elementId})${tier ? ` T${tier}` : ''}`
  if (x !== undefined && y !== undefined) return `${type}(${x},${y})`
  switch (type) {
    case 'type':
      return `type("${(action.text ?? '').slice(0, TEXT_SHOWN)}")`
    case 'key_combo':
      return `combo(${(action.keys ?? []).join('+')})`
    case 'key':
      return `key(${action.key})`
    case 'scroll':
      return `scroll(${action.direction})`
    case 'done':
    case 'fail':
      return `${type}("${(action.reason ?? '').slice(0, REASON_SHOWN)}")`
    default:
      return type
  }
}
