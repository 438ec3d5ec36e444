import { createHash } from 'node:crypto'

const ELEMENT = /\[([^\]]+)\]\s+(\S+)(?:\s+"([^"]*)")?/
const HASH_LENGTH = 16

/** Changes with the elements and their names, but neither with values and states nor with places. */
export function hashAccessibilityTree(text: string): string {
  const keys = text.split('\n').flatMap((line) => {
    const [found, id, role, name = ''] = ELEMENT.exec(line) ?? []
    return found ? [`${id}:${role}:${name}`] : []
  })
  return createHash('md5').update(keys.join('|')).digest('hex').slice(0, HASH_LENGTH)
}
