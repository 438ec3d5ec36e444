/** ClickUp tells times in milliseconds since 1970, and with each task all that could be chosen in its fields. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { toUsersClock } from '../time-zone.ts'

const MILLISECONDS = /^1\d{12}$/

/** Models count badly from 1970, and would set a day that is weeks away. */
export function describeClickupTimes(apps: readonly string[]): string {
  if (!apps.includes('clickup')) return ''
  const today = new Date().setHours(0, 0, 0, 0)
  return `\n\nClickUp takes times in milliseconds since 1970: ${toUsersClock(new Date(today))} is ${today}.`
}

/** A part of an answer. */
export function toPlainClickup(name: string, value: unknown): unknown {
  // The number is what it takes for a change.
  if (isText(value) && MILLISECONDS.test(value)) return `${toUsersClock(new Date(Number(value)))} (${value})`
  if (name === 'orderindex' && isText(value)) return undefined // of a task: a long number, of which nobody asks
  if (name === 'custom_fields' && Array.isArray(value)) return value.filter(isRecord).flatMap(toPlainField)
  return isRecord(value) && (name === 'status' || name === 'priority') ? value[name] : value
}

/** Nothing for one that is empty. What was chosen is told by its place in the list, or by its id. */
function toPlainField({ id, name, type_config, value }: Record<string, unknown>) {
  const options =
    isRecord(type_config) && Array.isArray(type_config.options) ? type_config.options.filter(isRecord) : []
  const read = (chosen: unknown) => {
    const option = options.find((one) => one.id === chosen || one.orderindex === chosen)
    return option ? (option.name ?? option.label) : chosen
  }
  return value === undefined ? [] : { id, name, value: Array.isArray(value) ? value.map(read) : read(value) }
}
