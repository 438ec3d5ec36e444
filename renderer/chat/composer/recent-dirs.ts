/** The project folders that were chosen last, the latest first. All tabs share them, and signing out forgets them. */
import type { OpenStorage } from './draft.ts'

export const RECENT_DIRS_KEY = 'tarvio:recent-project-dirs'
const MAX_RECENT_DIRS = 2

export function getRecentDirs(storage: OpenStorage): string[] {
  try {
    const stored: unknown = JSON.parse(storage().getItem(RECENT_DIRS_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter((dir) => typeof dir === 'string') : []
  } catch {
    return [] // the next folder that is chosen replaces what is stored
  }
}

export function pushRecentDir(storage: OpenStorage, dir: string, homePath: string): void {
  if (!dir || dir === '~' || dir === homePath) return
  const dirs = [dir, ...getRecentDirs(storage).filter((known) => known !== dir)].slice(0, MAX_RECENT_DIRS)
  try {
    storage().setItem(RECENT_DIRS_KEY, JSON.stringify(dirs))
  } catch {
    // Full or refused: the folder is chosen all the same.
  }
}
