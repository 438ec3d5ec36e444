/** Where generated files go, and which files may be sent to a service. */
import { realpathSync, statSync } from 'node:fs'
import { readFile, statfs } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join, normalize, sep } from 'node:path'
import type { MediaAttachment, MediaType } from '../../window-bridge/media.ts'
import { findWrittenName } from '../files/find-written-name.ts'
import { listUserFolders, type UserFolder } from '../files/user-folders.ts'
import { writeLargeFileAtomically } from '../files/write-file-atomically.ts'
import { badInput, type MediaFailure } from './media-result.ts'

const MAX_INPUT_BYTES = 25 * 1024 * 1024
/** A film and some pictures have so many. */
const MIN_FREE_BYTES = 32 * 1024 * 1024
const MAX_SLUG_LENGTH = 30
const FOLDERS: Record<MediaType, { name: string; untitled: string }> = {
  image: { name: 'images', untitled: 'image' },
  audio: { name: 'audio', untitled: 'speech' },
  video: { name: 'videos', untitled: 'video' },
}
/** The system may run others. */
const SHOWN_FILE = /\.(?:png|jpg|webp|mp3|wav|opus|aac|flac|mp4|webm|mov)$/
const TEMPORARY_FOLDERS = ['/tmp', '/var/folders', '/private/tmp', '/private/var/folders']

type Dependencies = {
  homeFolder: string
  /** Of the account. */
  userDataRoot: () => string
  /** Whether the user has just chosen the file; then it may lie anywhere. */
  isPicked?: ((path: string) => boolean) | undefined
  now: () => number
}

export type NewMediaFile = {
  /** Of the account that has asked for it. */
  userDataRoot: string
  type: MediaType
  bytes: Buffer
  mimeType: string
  extension: string
  /** What was asked for; the file is named after it. */
  request: string
  /** Its place in the answer. */
  index?: number
}

export type InputRules = {
  /** Begins the sentences about the file. */
  subject: 'Image' | 'Audio'
  missing: string
  notFound: string
  unsupported: (extension: string) => string
  extensions: string[]
  folders: UserFolder[]
  /** Of the agent that asks. */
  ownFolders?: string[] | undefined
  tooLargeHint?: string
}

export class MediaFiles {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Of the account that is signed in now. */
  get userDataRoot(): string {
    return this.#dependencies.userDataRoot()
  }

  async hasRoom({ userDataRoot }: Pick<NewMediaFile, 'userDataRoot'>): Promise<boolean> {
    const disk = await statfs(userDataRoot).catch(() => null)
    // Some file systems tell nothing of their size.
    return !disk?.blocks || disk.bavail * disk.bsize >= MIN_FREE_BYTES
  }

  async writeMediaFile({
    userDataRoot,
    type,
    bytes,
    mimeType,
    extension,
    request,
    index = 0,
  }: NewMediaFile): Promise<MediaAttachment> {
    const folder = FOLDERS[type]
    const stamp = new Date(this.#dependencies.now()).toISOString().replace(/[:.]/g, '-')
    const suffix = index > 0 ? `-${index + 1}` : ''
    const name = `${stamp}-${slugOf(request) || folder.untitled}${suffix}.${extension}`
    const path = join(userDataRoot, 'tarvio', folder.name, name)
    await writeLargeFileAtomically(path, bytes)
    // Reading it encodes it in pieces: a film would stop the app.
    return { type, name, path, mimeType, dataUrl: `data:${mimeType};base64,${await readFile(path, 'base64')}` }
  }

  /**
   * For a model that gets only a part of a long text: the user would pay for each further try. Answers the path of the whole.
   */
  async keepTranscript(text: string, audioPath: string, userDataRoot: string): Promise<string> {
    const kind = { type: 'audio', mimeType: 'text/plain', extension: 'txt' } as const
    const request = basename(audioPath, extname(audioPath))
    const { path } = await this.writeMediaFile({ ...kind, userDataRoot, bytes: Buffer.from(text), request })
    return path
  }

  /** Whether the file was made here for the user, who may see it for good. */
  holds(path: string): boolean {
    const folder = attempt(() => dirname(realpathSync(path)))
    const root = attempt(() => realpathSync(join(this.#dependencies.userDataRoot(), 'tarvio')))
    return SHOWN_FILE.test(path) && Object.values(FOLDERS).some(({ name }) => root && folder === join(root, name))
  }

  checkInputFile(path: string, rules: InputRules): { path: string; extension: string; size: number } | MediaFailure {
    const { subject, extensions } = rules
    if (!path) return badInput(rules.missing)
    if (!isAbsolute(path)) return badInput(`${subject} path must be absolute.`)
    const file = findWrittenName(normalize(path))
    const extension = extname(file).toLowerCase()
    if (!extensions.includes(extension)) return badInput(rules.unsupported(extension))
    const isAllowed = this.#listAllowedFolders(rules).some((folder) => file.startsWith(`${folder}${sep}`))
    if (!isAllowed && !this.#dependencies.isPicked?.(file)) {
      return badInput(`${subject} path is outside the allowed directories.`)
    }
    try {
      const stats = statSync(file, { throwIfNoEntry: false })
      if (!stats) return badInput(`${rules.notFound}: ${file}`)
      if (!stats.isFile()) return badInput('Path is not a regular file.')
      if (stats.size <= MAX_INPUT_BYTES) return { path: file, extension, size: stats.size }
      const megabytes = (stats.size / 1024 / 1024).toFixed(1)
      return badInput(`${subject} file is ${megabytes} MB; max is 25 MB.${rules.tooLargeHint ?? ''}`)
    } catch {
      return badInput(`Could not stat file: ${file}`)
    }
  }

  #listAllowedFolders({ folders, ownFolders = [] }: InputRules): string[] {
    const { homeFolder, userDataRoot } = this.#dependencies
    const root = attempt(userDataRoot)
    return [...listUserFolders(homeFolder, folders), ...ownFolders, ...TEMPORARY_FOLDERS, ...(root ? [root] : [])]
  }
}

export function nameOf(path: string): string {
  return basename(path)
}

function slugOf(text: string): string {
  const slug = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return slug.slice(0, MAX_SLUG_LENGTH)
}

function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
