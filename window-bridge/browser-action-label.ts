import { hostnameOf } from './hostname-of.ts'
import { isRecord } from './shapes.ts'

const MAX_LENGTH = 40

/** A few words for what an agent did in its browser. Recorded actions may be of any version of the app. */
export function actionLabel(action: string, params: unknown): string {
  const { url, index, text, key, direction } = isRecord(params) ? params : {}
  switch (action) {
    case 'navigate':
    case 'open':
      return cut(`navigate → ${(typeof url === 'string' && hostnameOf(url)) || 'unknown'}`)
    case 'click':
      return typeof index === 'number' ? `click [${index}]` : 'click'
    case 'type':
      return cut(`type '${typeof text === 'string' ? text : ''}'`)
    case 'press':
      return typeof key === 'string' && key ? `press ${key}` : 'press'
    case 'scroll':
      return direction === 'down' ? 'scroll ↓' : direction === 'up' ? 'scroll ↑' : 'scroll'
    case 'new_tab':
      return 'new tab'
    default:
      return action
  }
}

function cut(text: string): string {
  if (text.length <= MAX_LENGTH) return text
  const start = text.slice(0, MAX_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, '') // or half an emoji would be left
  return `${start}…`
}
