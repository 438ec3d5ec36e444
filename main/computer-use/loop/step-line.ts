/** What a step did, in a line for the log and for the model's memory. */
import type { CuaAction } from '../actions/cua-action.ts'

const TEXT_SHOWN = 20
const REASON_SHOWN = 30

export function describeStep(actions: CuaAction[]): string {
  return actions.map(describeAction).join(' → ')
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
