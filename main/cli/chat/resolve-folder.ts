import { join } from 'node:path'

/** The folder that a page names for a run; without one, the user's home. */
export function resolveFolder(folder: string | undefined, homeFolder: string): string {
  if (!folder || folder === '~') return homeFolder
  return folder.startsWith('~/') ? join(homeFolder, folder.slice(2)) : folder
}
