import type { AgentFsEntry } from '../../../../window-bridge/agent-files.ts'
import { joinPath } from '../file-kinds.ts'

/** Without an entry, the line says that the folder `path` is empty. */
export type TreeLine = { path: string; depth: number; entry: AgentFsEntry | null }

/** The folder's entries with those of the open folders in it, as they are read from top to bottom. */
export function treeLines(
  listings: Record<string, AgentFsEntry[]>,
  expanded: ReadonlySet<string>,
  folder = '',
  depth = 0,
): TreeLine[] {
  const entries = listings[folder] ?? []
  if (listings[folder] && entries.length === 0 && folder) return [{ path: folder, depth, entry: null }]
  return entries.flatMap((entry) => {
    const path = joinPath(folder, entry.name)
    const inner = entry.isDirectory && expanded.has(path) ? treeLines(listings, expanded, path, depth + 1) : []
    return [{ path, depth, entry }, ...inner]
  })
}
