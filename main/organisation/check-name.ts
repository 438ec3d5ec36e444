import { oneLine } from '../../window-bridge/one-line.ts'

const MAX_NAME_LENGTH = 60

/** Names of the chart stand in the prompts of agents. */
export function checkName(given: string, kind: 'Org' | 'Division' | 'Department'): string {
  const name = oneLine(given).trim()
  if (!name) throw new Error(`${kind} name required`)
  if (name.length > MAX_NAME_LENGTH) throw new Error(`${kind} name too long (max ${MAX_NAME_LENGTH})`)
  return name
}
