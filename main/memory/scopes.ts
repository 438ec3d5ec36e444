/** Where the memories of each scope lie: one database file for each agent, department and section, and two shared ones. */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'
import { isFileName } from '../files/is-file-name.ts'

const SCOPE_FOLDERS = { agent: 'agents', department: 'departments', section: 'sections' } as const

/** Where several scopes hold the same key, the earlier one is meant. */
export const SCOPE_PREFERENCE: readonly string[] = ['user', 'global', 'department', 'section', 'agent']

/** `user` and `global` have one file each, whatever scope id a caller sends. */
export function scopeInstance(scope: MemoryScope, scopeId: string): ScopeInstance {
  return { scope, scopeId: scope === 'user' || scope === 'global' ? scope : scopeId }
}

export function scopeDatabasePath(baseDir: string, scope: MemoryScope, scopeId: string): string {
  if (scope === 'user' || scope === 'global') return join(baseDir, `${scope}.db`)
  const folder = Object.hasOwn(SCOPE_FOLDERS, scope) && SCOPE_FOLDERS[scope]
  if (!folder) throw new Error(`There is no memory scope "${scope}"`)
  if (!isFileName(scopeId)) throw new Error(`"${scopeId}" cannot name a ${scope}`)
  return join(baseDir, folder, `${scopeId}.db`)
}

/** The scope files that exist. */
export function listScopeDatabases(baseDir: string): ScopeInstance[] {
  const found: ScopeInstance[] = []
  for (const [scope, folder] of Object.entries(SCOPE_FOLDERS)) {
    for (const name of filesIn(join(baseDir, folder))) {
      const scopeId = name.slice(0, -'.db'.length)
      if (name.endsWith('.db') && scopeId) found.push({ scope: scope as MemoryScope, scopeId })
    }
  }
  for (const scope of ['global', 'user'] as const) {
    if (existsSync(join(baseDir, `${scope}.db`))) found.push({ scope, scopeId: scope })
  }
  return found
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // most organisations have no departments or sections with memories
  }
}
