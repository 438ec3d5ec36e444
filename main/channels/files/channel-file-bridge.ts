/**
 * What the members of a channel do with its files: the user from the pages, agents through their tools. Who is no member
 * learns nothing, and what fails is answered with a sentence for the member.
 */
import { randomUUID } from 'node:crypto'
import { realpathSync, statSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type {
  ChannelFile,
  ChannelFileChange,
  ChannelFileText,
  ChannelFileWritten,
  FolderEntry,
  FolderListing,
} from '../../../window-bridge/channel-files.ts'
import { USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import { isDocument } from '../../files/document-text.ts'
import { hasChangedSince, readFileVersion } from '../../files/file-version.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { ChannelStore } from '../channel-store.ts'
import { isInside, resolveBlobPath, resolveSubPath, subPathIn } from './channel-file-paths.ts'
import type { ChannelFileStore } from './channel-file-store.ts'
import { readDocument, readFileText } from './channel-file-text.ts'
import type { ChannelFolders } from './channel-folders.ts'
import { extensionOf, requireRegularFile, SKIPPED_FOLDERS, writtenOf } from './file-facts.ts'
import { KnownVersions } from './known-versions.ts'

/**
 * Each listed entry costs a call to the file system, so this also bounds the work for one listing.
 */
const MAX_LISTED_ENTRIES = 5_000
/**
 * This includes the extension, which is kept when a name is cut.
 */
const MAX_NAME_LENGTH = 200
/**
 * An extension must be shorter than this, its dot included. A longer one is treated as part of the
 * name and does not reach the disk.
 */
const MAX_EXTENSION_LENGTH = 32
/**
 * The sentence is also the mark by which #asMember recognises this refusal and adds the reason
 * "changed". It has to be thrown exactly as it stands, without anything before or after it.
 */
const CHANGED_MEANWHILE =
  'Somebody has changed this file since you read it, and nothing was written. Read it again, and work your changes into what it says now.'
/** Agents write back what they have read, and a long file would end where they stopped. */
const READ_IN_PART =
  'You have read only the beginning of this file, and nothing was written: the rest would be lost. Read it whole, with a higher limit of bytes, or attach your text as a new file.'
/** An agent reads its text, and would replace the whole document by that. */
const DOCUMENT_KEPT =
  'A PDF or Word file can only be read here, and nothing was written. Attach a new text file instead.'

/**
 * Who asks and in which channel. Both come from the caller and count for nothing until #asMember
 * has checked them.
 */
type Member = { agentId: string; channelId: string }
/**
 * The version is set for the user alone; for agents the bridge itself remembers what they have
 * seen.
 */
type Written = { size: number; modifiedAt: number; version?: string }
/** Of the user, the page says which version the text was made from. */
type NewText = { content: string; version?: string | undefined }
/**
 * One entry through which a file can be reached. The sub-path is null when the entry is the file
 * itself.
 */
type Place = Pick<ChannelFileChange, 'fileId' | 'changedSubPath'>

type Dependencies = {
  channelStore: Pick<ChannelStore, 'isChannelMember'>
  channelFileStore: ChannelFileStore
  channelFileWatcher: { recordSelfWrite(path: string, channelId: string): void }
  channelFolders: Pick<ChannelFolders, 'locateFolder'>
  broadcastToWindows: PushToPages
  now: () => number
}

export class ChannelFileBridge {
  readonly #dependencies: Dependencies
  /**
   * Filled by #read and #write and asked by #write, so both have to use the same agentId and the
   * same resolved path for a file.
   */
  readonly #knownVersions = new KnownVersions()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  listFiles(member: Member): Promise<Result<{ files: ChannelFile[] }>> {
    return this.#asMember(member, () => ({
      files: this.#dependencies.channelFileStore.listChannelFiles(member.channelId),
    }))
  }

  readFile(input: Member & { fileId: string; maxBytes?: number }): Promise<Result<ChannelFileText>> {
    return this.#asMember(input, () => {
      const file = this.#requireFile(input, input.fileId)
      // The sentence names the tool that leads on, since an agent reads it as the answer to its
      // call.
      if (file.mode === 'linked-folder') {
        throw new Error(
          'This entry is a linked folder. Use list_channel_folder to enumerate it, then read individual entries with sub_path.',
        )
      }
      return this.#read(input, this.#pathOf(file))
    })
  }

  writeFile(input: Member & NewText & { fileId: string }): Promise<ChannelFileWritten<{ file: ChannelFile }>> {
    return this.#asMember(input, () => {
      const file = this.#requireFile(input, input.fileId)
      if (file.mode === 'linked-folder') {
        throw new Error('This entry is a linked folder. Write one of its entries with sub_path.')
      }
      // The disk comes first, so that the size and time noted in the store are those of a text
      // that has really been written.
      const written = this.#write(input, { file, path: this.#pathOf(file), subPath: null })
      const updated = this.#dependencies.channelFileStore.noteWritten(file.id, written)
      if (!updated) throw new Error('Failed to update channel file metadata after write.')
      const { version } = written
      // An agent's write has no version, and then the key is left out altogether, not set to
      // undefined.
      return { file: updated, ...(version && { version }) }
    })
  }

  readFolderEntry(
    input: Member & { folderId: string; subPath: string; maxBytes?: number },
  ): Promise<Result<ChannelFileText>> {
    return this.#asMember(input, () => {
      const folder = this.#requireFolder(
        input,
        'Target is not a linked folder. Use read_channel_file with file_id instead.',
      )
      return this.#read(input, this.#entryPath(folder, input.subPath, 'reads'))
    })
  }

  writeFolderEntry(
    input: Member & NewText & { folderId: string; subPath: string },
  ): Promise<ChannelFileWritten<Written & { absPath: string }>> {
    return this.#asMember(input, () => {
      const folder = this.#requireFolder(input)
      const path = this.#entryPath(folder, input.subPath, 'writes')
      // The sub-path is derived from the resolved path and not from the member's spelling, so
      // "./new//plan.txt" is told to the pages as "new/plan.txt".
      const written = this.#write(input, { file: folder, path, subPath: subPathIn(folder.linkPath, path) })
      return { ...written, absPath: path }
    })
  }

  listFolderEntries(input: Member & { folderId: string; subPath?: string }): Promise<Result<FolderListing>> {
    return this.#asMember(input, () => {
      const folder = this.#requireFolder(input)
      // Without a sub-path the linked folder itself is listed. Reading and writing an entry refuse
      // an empty one, in #entryPath.
      return listFolder(resolveSubPath(folder.linkPath, input.subPath ?? ''))
    })
  }

  /** Stores a text as a new file of the channel. */
  attachFile(input: Member & { name: string; content: string }): Promise<Result<{ file: ChannelFile }>> {
    return this.#asMember(input, () => {
      const { channelFileStore, channelFolders, now } = this.#dependencies
      const { channelId, agentId, content } = input
      const name = checkName(input.name)
      requireText(content)
      channelFileStore.requireFreeName(channelId, name) // before anything is written
      const ext = extensionOf(name)
      // On disk the copy has a random name, so names in the channel can neither collide there nor
      // lead out of the folder. A short extension is kept: "plan.txt" becomes an id followed by
      // ".txt".
      const blobPath = randomUUID() + (ext && ext.length < MAX_EXTENSION_LENGTH ? ext : '')
      // The copy is written before its entry is created, so no entry points to a file that is not
      // there yet.
      writeFileAtomically(resolveBlobPath(channelFolders.locateFolder(channelId), blobPath), content)
      // Sizes are in bytes: "Asters 🌷" counts 11, although it has fewer characters.
      const size = Buffer.byteLength(content)
      const attached = { channelId, name, ext, size, modifiedAt: now(), blobPath, createdBy: agentId }
      const file = channelFileStore.createUploadedChannelFile(attached)
      this.#tellPages(input, file, 'add')
      return { file }
    })
  }

  /** A linked file or folder stays where it is. */
  unlinkFile(input: Member & { fileId: string }): Promise<Result<{ file: ChannelFile }>> {
    return this.#asMember(input, async () => {
      const file = this.#requireFile(input, input.fileId)
      // The entry goes first and the copy last. Were the copy removed first, a failure here would
      // leave an entry that leads nowhere. The file was fetched before, so it can still be told
      // and answered.
      if (!this.#dependencies.channelFileStore.deleteChannelFile(file.id)) {
        throw new Error('Failed to delete channel file row.')
      }
      this.#tellPages(input, file, 'unlink')
      if (file.mode === 'uploaded') await this.#removeCopy(file)
      return { file }
    })
  }

  /** Shows the channel what an agent has written elsewhere for it. */
  autoLinkAgentFile(
    input: Member & { absolutePath: string; displayName?: string },
  ): Promise<Result<{ alreadyLinked: boolean; file: ChannelFile }>> {
    return this.#asMember(input, () => {
      const { channelFileStore } = this.#dependencies
      const { channelId, agentId, absolutePath } = input
      if (typeof absolutePath !== 'string' || !absolutePath) throw new Error('absolutePath is required.')
      // Symbolic links are resolved first, so that two ways to one file give the same path and the
      // search below finds it.
      const linkPath = orFail('Auto-link target does not exist on disk', () => realpathSync(absolutePath))
      const stats = orFail('Failed to stat auto-link target', () => statSync(linkPath))
      if (!stats.isFile()) throw new Error('Auto-link target must be a regular file.')

      // Linking again answers with the existing entry and tells the pages nothing. Only entries
      // for single files count: a file that lies in a linked folder still gets an entry of its
      // own.
      const linked = channelFileStore
        .listChannelFiles(channelId)
        .find((file) => file.mode === 'linked-file' && file.linkPath === linkPath)
      if (linked) return { alreadyLinked: true, file: linked }

      // A display name of blanks counts as none, which is why this is || and not ??.
      const name = input.displayName?.trim() || basename(linkPath)
      // A display name without an extension takes that of the real file: "Report" for report.MD
      // gives ".md".
      const ext = extensionOf(name) ?? extensionOf(linkPath)
      const link = { channelId, name, ext, ...writtenOf(stats), linkPath, createdBy: agentId }
      // The store may number a name that is taken, as in "report (2).MD", so what is told and
      // answered is the entry it returns.
      const file = channelFileStore.createLinkedChannelFile({ ...link, mode: 'linked-file' })
      this.#tellPages(input, file, 'add')
      return { alreadyLinked: false, file }
    })
  }

  /**
   * Every public method runs through here. The membership is checked before run is called, and
   * whatever run throws becomes a refusal, so inner methods can simply throw a sentence for the
   * member.
   */
  async #asMember<Value extends object>(
    { agentId, channelId }: Member,
    run: () => Value | Promise<Value>,
  ): Promise<ChannelFileWritten<Value>> {
    try {
      // The ids may come from a tool call and be no strings in spite of their types; they must not
      // get as far as the store.
      const isKnown = typeof agentId === 'string' && typeof channelId === 'string'
      if (!isKnown || !this.#dependencies.channelStore.isChannelMember(channelId, agentId)) {
        return { ok: false, error: 'You are not a member of that channel.' }
      }
      // The await has to stand inside the try: it is what brings a rejected promise to the catch
      // below.
      return { ok: true, ...(await run()) }
    } catch (error) {
      const refusal = { ok: false as const, error: errorMessage(error) }
      return refusal.error === CHANGED_MEANWHILE ? { ...refusal, reason: 'changed' } : refusal
    }
  }

  #requireFile({ channelId }: Member, fileId: string): ChannelFile {
    const file = this.#findFile(channelId, fileId)
    if (!file) throw new Error(`Channel file "${fileId}" not found in this channel.`)
    return file
  }

  /**
   * Returns the folder with a linkPath that is known to be set, which spares callers the check for
   * null. The second parameter lets a caller say what to use for an entry that is no folder.
   */
  #requireFolder(
    { channelId, folderId }: Member & { folderId: string },
    otherwise = 'Target is not a linked folder.',
  ): ChannelFile & { linkPath: string } {
    const folder = this.#findFile(channelId, folderId)
    if (!folder) throw new Error(`Linked folder "${folderId}" not found in this channel.`)
    if (folder.mode !== 'linked-folder') throw new Error(otherwise)
    const { linkPath } = folder
    if (!linkPath) throw new Error('Linked folder has no link path.')
    return { ...folder, linkPath }
  }

  /** What an agent has added or removed. The page on which the user does so knows it. */
  #tellPages({ agentId, channelId }: Member, file: ChannelFile, kind: 'add' | 'unlink') {
    if (agentId === USER_MEMBER_ID) return
    const { id: fileId, linkPath, blobPath, size, modifiedAt } = file
    // An uploaded file has no link path, and its blob path is sent instead.
    const place = { channelId, fileId, changedRealPath: linkPath ?? blobPath ?? '', changedSubPath: null }
    const facts = kind === 'add' ? { size, modifiedAt } : { size: null, modifiedAt: null }
    this.#dependencies.broadcastToWindows('tarvio:channel-files-changed', { ...place, kind, ...facts })
  }

  /**
   * An entry of another channel is treated like one that does not exist. Being a member of one
   * channel therefore gives no access to another by way of a file's id.
   */
  #findFile(channelId: string, fileId: unknown): ChannelFile | null {
    const file = typeof fileId === 'string' ? this.#dependencies.channelFileStore.getChannelFile(fileId) : null
    return file?.channelId === channelId ? file : null
  }

  /**
   * Uploaded files are found through the channel's folder and their blob path, linked files by the
   * path that was stored when they were linked.
   */
  #pathOf({ mode, channelId, blobPath, linkPath }: ChannelFile): string {
    if (mode === 'uploaded') {
      if (!blobPath) throw new Error('Channel file has no blob path on disk.')
      return resolveBlobPath(this.#dependencies.channelFolders.locateFolder(channelId), blobPath)
    }
    if (!linkPath) throw new Error('Linked file has no link path.')
    return linkPath
  }

  async #removeCopy(file: ChannelFile) {
    try {
      // With force, a copy that is already gone is no error. Other failures are swallowed too,
      // since the entry has been deleted and the member's request is fulfilled.
      await rm(this.#pathOf(file), { force: true })
    } catch {
      // Nothing leads to it any more, and it goes with the channel at the latest.
    }
  }

  #entryPath({ linkPath }: { linkPath: string }, subPath: unknown, purpose: 'reads' | 'writes'): string {
    // A blank path would resolve to the linked folder itself, so it is refused here with a clearer
    // sentence. Other values that are no strings are left to resolveSubPath, which refuses them.
    if (subPath === undefined || (typeof subPath === 'string' && !subPath.trim())) {
      throw new Error(`sub_path is required for folder entry ${purpose}.`)
    }
    return resolveSubPath(linkPath, subPath)
  }

  async #read({ agentId, maxBytes }: Member & { maxBytes?: number }, path: string): Promise<ChannelFileText> {
    const isAgent = agentId !== USER_MEMBER_ID
    // Agents get the extracted text. No version is noted for it, because #write refuses existing
    // documents anyway.
    if (isAgent && isDocument(path)) return readDocument(path, maxBytes)
    // The version has to be taken before the text. If somebody writes in between, the version is
    // older than the text and a later write is refused; taken afterwards, it would vouch for a
    // change that the reader has not seen.
    const version = readFileVersion(path)
    const text = await readFileText(path, maxBytes)
    if (!isAgent) return { ...text, version }
    // A cut text is noted as known in part, which keeps the agent from replacing the whole file by
    // its beginning.
    this.#knownVersions.note(agentId, path, { version, isWhole: !text.truncated })
    return text
  }

  /** The page knows of the user's own writes; only of an agent's it is told. */
  #write(
    { agentId, channelId, content, version }: Member & NewText,
    { file, path, subPath }: { file: ChannelFile; path: string; subPath: string | null },
  ): Written {
    // From here to the end nothing is awaited, so no other call of this bridge can come between
    // the checks and the write.
    const { channelFileWatcher, broadcastToWindows, now } = this.#dependencies
    requireText(content)
    // A missing file gives undefined and is then created; other errors, such as a denied
    // permission, are thrown.
    const existing = statSync(path, { throwIfNoEntry: false })
    if (existing) requireRegularFile(existing)
    const isAgent = agentId !== USER_MEMBER_ID
    // This holds for the user too, but only for a document that exists.
    if (existing && isDocument(path)) throw new Error(DOCUMENT_KEPT)
    // Agents are checked against what the bridge has noted for them, the user against the version
    // the page sends along. Without a version the user's text is written unchecked, and an agent
    // may write a file that is gone or that it has never read.
    const isOutdated = isAgent
      ? existing && this.#knownVersions.isOutdated(agentId, path)
      : typeof version === 'string' && hasChangedSince(path, version)
    if (isOutdated) throw new Error(CHANGED_MEANWHILE)
    // This comes after the check for changes: an agent whose partial knowledge is also outdated
    // first learns that the file has changed.
    if (isAgent && existing && this.#knownVersions.isKnownInPart(agentId, path)) throw new Error(READ_IN_PART)
    writeFileAtomically(path, content)
    // What an agent has written itself counts as known, so it can write again without reading in
    // between.
    if (isAgent) this.#knownVersions.note(agentId, path)
    const written = { size: Buffer.byteLength(content), modifiedAt: now() }
    // Copies of uploaded files are not reported to the watcher; linked files and entries of linked
    // folders are.
    if (file.mode !== 'uploaded') channelFileWatcher.recordSelfWrite(path, channelId)
    if (isAgent) {
      // Whether the file existed was established before the write; asking now would give "change"
      // each time.
      const kind = existing ? 'change' : 'add'
      // One message goes out for each entry that leads to the file, with the one written through
      // first, so that a page showing it by another entry hears of it too.
      for (const place of [{ fileId: file.id, changedSubPath: subPath }, ...this.#findOtherPlaces(file, path)]) {
        broadcastToWindows('tarvio:channel-files-changed', {
          channelId,
          changedRealPath: path,
          kind,
          ...place,
          ...written,
        })
      }
    }
    // The version is read anew after the write, so that the page's next save is compared with its
    // own text and not with the one before.
    return isAgent ? written : { ...written, version: readFileVersion(path) }
  }

  /** A linked file may also lie in a linked folder, and a page may have opened it there. */
  #findOtherPlaces({ id, channelId }: ChannelFile, path: string): Place[] {
    // The entry written through is left out, since the caller reports it itself.
    const others = this.#dependencies.channelFileStore.listChannelFiles(channelId).filter((other) => other.id !== id)
    return others.flatMap(({ id: fileId, mode, linkPath }): Place[] => {
      // Uploaded files have no link path and lie in no linked folder.
      if (!linkPath) return []
      if (mode === 'linked-file') return linkPath === path ? [{ fileId, changedSubPath: null }] : []
      // Only linked folders are left here. With /a and /a/b both linked, a write to c.txt through
      // /a/b is told for /a as well, as "b/c.txt".
      return isInside(linkPath, path) ? [{ fileId, changedSubPath: subPathIn(linkPath, path) }] : []
    })
  }
}

/**
 * An empty text is allowed. The assertion also tells the compiler that the content is a string
 * from here on.
 */
function requireText(content: unknown): asserts content is string {
  if (typeof content !== 'string') throw new Error('content must be a string.')
}

function checkName(name: unknown): string {
  if (typeof name !== 'string') throw new Error('name must be a string.')
  const trimmed = name.trim()
  if (!trimmed) throw new Error('name is required (non-empty after trim).')
  // Both kinds of slash are refused on every platform.
  if (/[/\\]/.test(trimmed)) throw new Error('name must not contain path separators.')
  // This is stricter than a check of path segments: "a..b" is refused too.
  if (trimmed.includes('..')) throw new Error('name must not contain "..".')
  if (trimmed.length <= MAX_NAME_LENGTH) return trimmed
  // The extension survives the cut: 250 times "x" and ".TXT" are 254 characters, of which 200 - 4
  // = 196 and the extension remain. One of 32 characters or more is cut like the rest of the name.
  const extension = extname(trimmed)
  const kept = extension.length < MAX_EXTENSION_LENGTH ? extension : ''
  return cutText(trimmed, MAX_NAME_LENGTH - kept.length) + kept
}

/**
 * Puts a sentence before the system's own message. It catches only what run throws at once, so run
 * must not return a promise whose failure matters.
 */
function orFail<Value>(text: string, run: () => Value): Value {
  try {
    return run()
  } catch (error) {
    throw new Error(`${text}: ${errorMessage(error)}`)
  }
}

async function listFolder(path: string): Promise<FolderListing> {
  // This follows symbolic links, and any failure counts as a missing folder.
  const stats = await stat(path).catch(() => null)
  if (!stats) throw new Error('Folder path does not exist on disk.')
  if (!stats.isDirectory()) throw new Error('sub_path is not a directory.')
  const found = await readdir(path, { withFileTypes: true })
  // The limit is applied before sorting, so in a very large folder the order in which the system
  // returns the names decides which ones are listed.
  const listed = found.filter(({ name }) => !SKIPPED_FOLDERS.includes(name)).slice(0, MAX_LISTED_ENTRIES)
  const entries = await Promise.all(
    listed.map(async (entry): Promise<FolderEntry> => {
      // A broken link, or an entry that vanishes after the folder was read, is listed with zeros;
      // a rejection here would fail the whole listing.
      const written = await stat(join(path, entry.name)).then(writtenOf, () => ({ size: 0, modifiedAt: 0 }))
      // The type comes from the folder's own record, which does not follow links: a symbolic link
      // to a folder is not marked as a directory.
      return { name: entry.name, isDirectory: entry.isDirectory(), ...written }
    }),
  )
  const { compare } = new Intl.Collator()
  // True counts as 1, so with a folder as a and a file as b the difference is 0 - 1, and the
  // folder goes first. Among equals the difference is 0 and the names decide.
  entries.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name))
  return { entries, totalCount: found.length, truncated: found.length > MAX_LISTED_ENTRIES }
}
