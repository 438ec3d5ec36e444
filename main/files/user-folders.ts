import { readFileSync } from 'node:fs'
import { join, normalize } from 'node:path'

/** As the settings of a Linux desktop call them. */
const XDG_NAMES = {
  Desktop: 'DESKTOP',
  Downloads: 'DOWNLOAD',
  Documents: 'DOCUMENTS',
  Pictures: 'PICTURES',
  Movies: 'VIDEOS',
  Music: 'MUSIC',
  Public: 'PUBLICSHARE',
}
export type UserFolder = keyof typeof XDG_NAMES

/** Where the user keeps such files. On Linux these folders bear names in the user's language. */
export function listUserFolders(homeFolder: string, wanted: readonly UserFolder[]): string[] {
  const named = readUserDirs(homeFolder)
  const own = wanted.flatMap((folder) => named.get(XDG_NAMES[folder]) ?? [])
  return [...wanted.map((folder) => join(homeFolder, folder)), ...own.filter((folder) => folder !== homeFolder)]
}

function readUserDirs(homeFolder: string): Map<string, string> {
  const lines = readSettings(homeFolder).matchAll(/^\s*XDG_(\w+)_DIR="(.*)"\s*$/gm)
  return new Map(
    Array.from(lines, ([, name, folder]) => [
      name!,
      normalize(folder!.replace(/^\$HOME(?=\/|$)/, () => homeFolder)).replace(/(?<=.)\/$/, ''),
    ]),
  )
}

function readSettings(homeFolder: string): string {
  try {
    return readFileSync(join(homeFolder, '.config/user-dirs.dirs'), 'utf8')
  } catch {
    return ''
  }
}
