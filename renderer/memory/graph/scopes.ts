/** Whose memory a node is, as the map and its controls name and colour it. */
import type { MemoryScope } from '../../../window-bridge/memory.ts'

/** "ghost" stands for what is no memory: titles that links name and no page bears, and candidates that wait. */
export type GraphScope = MemoryScope | 'ghost'

export const SCOPE_COLOR: Record<GraphScope, string> = {
  user: '#3b82f6',
  agent: '#f97316',
  department: '#06b6d4',
  section: '#eab308',
  global: '#a855f7',
  ghost: '#6b7280',
}

export const SCOPE_ROWS: readonly { scope: GraphScope; label: string }[] = [
  { scope: 'user', label: 'User' },
  { scope: 'agent', label: 'Agent' },
  { scope: 'department', label: 'Department' },
  { scope: 'section', label: 'Section' },
  { scope: 'global', label: 'Global' },
  { scope: 'ghost', label: 'Unresolved' },
]

export const ALL_SCOPES: readonly GraphScope[] = SCOPE_ROWS.map(({ scope }) => scope)
/** In a graph, a node's scope is its place in `ALL_SCOPES`. */
export const GHOST = ALL_SCOPES.indexOf('ghost')
