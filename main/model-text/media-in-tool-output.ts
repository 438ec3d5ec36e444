/** Tools often answer with the path of a picture or recording that they made; the chat shows the file itself. */
import { readFile, stat } from 'node:fs/promises'
import { basename, extname, join, normalize, sep } from 'node:path'
import type { MediaAttachment, MediaType } from '../../window-bridge/media.ts'
import { listUserFolders, type UserFolder } from '../files/user-folders.ts'

/** For all files of one text: a search for photos names hundreds of them, and the conversation keeps what is shown. */
const MAX_FILES = 4
const MAX_BYTES = 20 * 1024 * 1024

/** With their types as the chat's players know them: they refuse "audio/opus" and "video/quicktime", and play such files. */
const MEDIA_EXTENSION_TYPES: Record<string, [type: MediaType, mimeType: string]> = {
  '.png': ['image', 'image/png'],
  '.jpg': ['image', 'image/jpeg'],
  '.jpeg': ['image', 'image/jpeg'],
  '.gif': ['image', 'image/gif'],
  '.webp': ['image', 'image/webp'],
  '.bmp': ['image', 'image/bmp'],
  '.svg': ['image', 'image/svg+xml'],
  '.mp3': ['audio', 'audio/mpeg'],
  '.wav': ['audio', 'audio/wav'],
  '.m4a': ['audio', 'audio/mp4'],
  '.ogg': ['audio', 'audio/ogg'],
  '.flac': ['audio', 'audio/flac'],
  '.opus': ['audio', 'audio/ogg'],
  '.mp4': ['video', 'video/mp4'],
  '.m4v': ['video', 'video/mp4'],
  '.webm': ['video', 'video/webm'],
  '.mov': ['video', 'video/mp4'],
}

const USER_FOLDERS: UserFolder[] = ['Desktop', 'Downloads', 'Documents', 'Pictures', 'Movies', 'Music', 'Public']
const TEMPORARY_FOLDERS = ['/tmp', '/var/folders', '/private/tmp', '/private/var/folders']

/**
 * From a slash to the end of its run of characters that may stand in a path. A backslash ends it too: many tools answer with
 * JSON, where an escaped line break would join two paths.
 */
const PATH_RUNS = /\/[^\s"'`<>()[\]\\]+/g
/** As commands name it. */
const HOME = /(?<![\w/.])(?:~|\$HOME|\$\{HOME\})(?=\/)/g
const UP_TO_LAST_EXTENSION = new RegExp(
  `^/.+(?:${Object.keys(MEDIA_EXTENSION_TYPES).join('|').replaceAll('.', '\\.')})`,
  'i',
)

type Dependencies = {
  homeFolder: string
  /** The data folder of the account, where the app keeps what it makes. */
  accountFolder: () => string
}

export class MediaInToolOutput {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The first media files in the allowed folders that the text names, each once. `since` leaves out those that were there before. */
  async collectMediaAttachments(text: string, since = 0): Promise<MediaAttachment[]> {
    const named = text.replace(HOME, () => this.#dependencies.homeFolder)
    const paths = extractMediaPaths(named).map((found) => normalize(found))
    const roots = this.#listAllowedRoots()
    return readMediaFiles(
      paths.filter((path) => roots.some((root) => path.startsWith(root))),
      since,
    )
  }

  /** Each ends with a separator. */
  #listAllowedRoots(): string[] {
    const { homeFolder, accountFolder } = this.#dependencies
    const all = [...listUserFolders(homeFolder, USER_FOLDERS), ...TEMPORARY_FOLDERS, accountFolder()]
    return all.map((folder) => join(folder, sep))
  }
}

/** The first of them, each once, as many as a conversation can keep. */
export async function readMediaFiles(paths: readonly string[], since = 0): Promise<MediaAttachment[]> {
  const attachments: MediaAttachment[] = []
  let room = MAX_BYTES
  for (const path of new Set(paths)) {
    if (attachments.length === MAX_FILES) break
    const file = await readAttachment(path, room, since)
    if (!file) continue
    attachments.push(file.attachment)
    room -= file.size
  }
  return attachments
}

/** Takes time in proportion to the text, which may be a listing of a whole disk. */
export function extractMediaPaths(text: string): string[] {
  return Array.from(text.matchAll(PATH_RUNS)).flatMap(([run]) => UP_TO_LAST_EXTENSION.exec(run) ?? [])
}

/** null for what is no media file, or too large a one. */
async function readAttachment(path: string, room: number, since: number) {
  const media = MEDIA_EXTENSION_TYPES[extname(path).toLowerCase()]
  if (!media) return null
  const [type, mimeType] = media
  try {
    const file = await stat(path)
    if (!file.isFile() || file.size === 0 || file.size > room || file.ctimeMs < since) return null
    const dataUrl = `data:${mimeType};base64,${await readFile(path, 'base64')}`
    const attachment: MediaAttachment = { type, name: basename(path), mimeType, path, dataUrl }
    return { attachment, size: file.size }
  } catch {
    return null // it has gone, or is none of ours to read
  }
}
