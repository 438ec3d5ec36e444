/** What an agent remembers stands in a note, and among the memories of its organisation, where searches find it. */
import { basename } from 'node:path'
import type { MemoryService } from '../memory/index.ts'

const ALL_MIRRORS = { limit: 100_000 }

/** The second is of the notes that were there before the memories were. */
export function mirrorKeys(filename: string): [string, string] {
  const name = basename(filename, '.md')
  return [`remember:${name}`, `memory:${name}`]
}

/** null for any other memory. */
export function noteOfMirror(key: string): string | null {
  const name = /^(?:remember|memory):(.+)$/.exec(key)?.[1]
  return name ? `${name}.md` : null
}

/** Without a name, those of all its notes. */
export function forgetMirrors(filename: string, agentId: string, memories: MemoryService): void {
  const keys = mirrorKeys(filename)
  const forgotten = filename
    ? keys
    : keys.flatMap((prefix) => memories.list('agent', agentId, { prefix, ...ALL_MIRRORS }).map(({ key }) => key))
  for (const key of forgotten) memories.delete('agent', agentId, key)
}
