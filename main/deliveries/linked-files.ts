import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Neither an address, nor a place on the disk, nor a heading of the text. */
const RELATIVE_LINK = /\]\((?![a-z][a-z\d+.-]*:|[/~#])<?([^()<>\n]+)>?(?=\))/gi

/** An agent links what it has made by where it works. The user's pages open a file by its place on the disk. */
export function linkFilesInFull(text: string, folder: string): string {
  return text.replace(RELATIVE_LINK, (link, target: string) => {
    const path = join(folder, target.replaceAll('%20', ' '))
    return existsSync(path) ? `](${encodeURI(path)}` : link
  })
}
