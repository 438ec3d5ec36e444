/**
 * The files that are attached to deliveries, and to messages that the user has not sent yet. Each of these has a folder, in
 * which a file is named after what it holds: attached twice, it is stored once.
 */
import { constants } from 'node:fs'
import { copyFile, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { writeLargeFileAtomically } from '../../files/write-file-atomically.ts'
import { hasThumbnail, renderThumbnail } from './thumbnails.ts'

const ARCHIVES = [
  'application/zip',
  'application/x-7z-compressed',
  'application/x-tar',
  'application/gzip',
  'application/x-rar-compressed',
]
const DOCUMENTS = /^(application\/pdf|text\/|application\/msword)|officedocument|spreadsheetml|presentationml/

export type NewAttachment = { buffer: Uint8Array; name: string; mimeType?: string | undefined }

type Dependencies = {
  /** Called at each use, so that the files follow the signed-in account. */
  locateFolder: () => string
  now: () => number
  log: (message: string) => void
}

export class DeliveryAttachments {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Throws for ids that lead elsewhere. Files are found by their ids alone: the account's folder may have moved. */
  attachmentFilePath(ownerId: string, attachmentId: string, thumbnail = false): string {
    if (!isFileName(attachmentId)) throw new Error('attachment path escapes container')
    return join(this.#folderOf(ownerId), thumbnail ? `${attachmentId}.thumb.jpg` : attachmentId)
  }

  /** Agents are told these paths, and may read there. */
  holds(path: string): boolean {
    return resolve(path).startsWith(resolve(this.#dependencies.locateFolder()) + sep)
  }

  async storeDeliveryAttachment(ownerId: string, file: NewAttachment): Promise<DeliveryAttachment> {
    const { buffer, name } = file
    const { now, log } = this.#dependencies
    const mimeType = file.mimeType?.trim() ? file.mimeType : 'application/octet-stream'
    const id = await attachmentIdFor(buffer, name)
    const storagePath = this.attachmentFilePath(ownerId, id)
    const thumbnailPath = this.attachmentFilePath(ownerId, id, true)
    const stored = await stat(storagePath).catch(() => null)
    if (stored?.isFile() && stored.size === buffer.length) log(`reused existing attachment ${id} for ${ownerId}`)
    else await writeLargeFileAtomically(storagePath, buffer)

    let isShown = hasThumbnail(mimeType)
    if (isShown) {
      try {
        await writeFile(thumbnailPath, await renderThumbnail(buffer))
      } catch (error) {
        log(`thumbnail failed for ${id} (${mimeType}): ${errorMessage(error)}`)
        isShown = false
      }
    }
    const kind = attachmentKindForMime(mimeType)
    const facts = { id, name, mimeType, size: buffer.length, storagePath, kind, createdAt: now() }
    return { ...facts, ...(isShown && { thumbnailPath }) }
  }

  async readAttachment(ownerId: string, attachmentId: string, thumbnail = false): Promise<Buffer> {
    return readFile(this.attachmentFilePath(ownerId, attachmentId, thumbnail))
  }

  async saveAttachmentAs(ownerId: string, attachmentId: string, path: string): Promise<void> {
    await copyFile(this.attachmentFilePath(ownerId, attachmentId), path)
  }

  async deleteAttachment(ownerId: string, attachmentId: string): Promise<void> {
    await rm(this.attachmentFilePath(ownerId, attachmentId), { force: true })
    await rm(this.attachmentFilePath(ownerId, attachmentId, true), { force: true })
  }

  async deleteAllAttachments(ownerId: string): Promise<void> {
    await rm(this.#folderOf(ownerId), { recursive: true, force: true })
  }

  /** When a message is sent, what was attached to it becomes the delivery's. */
  async moveDeliveryAttachments(
    from: string,
    to: string,
    attachments: readonly DeliveryAttachment[],
  ): Promise<DeliveryAttachment[]> {
    const moved = await this.#carry(MOVE, from, to, attachments)
    // What could not be moved stays where it is, rather than going with the folder.
    const isEmptied = attachments.length > 0 && attachments.every(({ id }) => moved.has(id))
    if (isEmptied) await this.deleteAllAttachments(from)
    return attachments.map((attachment) => moved.get(attachment.id) ?? attachment)
  }

  /** When a delivery is forwarded, its files go with it. */
  async copyDeliveryAttachments(
    from: string,
    to: string,
    attachments: readonly DeliveryAttachment[],
  ): Promise<DeliveryAttachment[]> {
    const copies = await this.#carry(COPY, from, to, attachments)
    const createdAt = this.#dependencies.now()
    return attachments.flatMap(({ id }) => {
      const copy = copies.get(id)
      return copy ? [{ ...copy, createdAt }] : []
    })
  }

  /** Answers those that arrived, by their ids. The same file may be attached twice. */
  async #carry(
    { carryFile, name }: Transport,
    from: string,
    to: string,
    attachments: readonly DeliveryAttachment[],
  ): Promise<Map<string, DeliveryAttachment>> {
    const { log } = this.#dependencies
    const arrived = new Map<string, DeliveryAttachment>()
    if (attachments.length > 0) await mkdir(this.#folderOf(to), { recursive: true })
    for (const { thumbnailPath, ...facts } of attachments) {
      const { id } = facts
      if (arrived.has(id)) continue
      const storagePath = this.attachmentFilePath(to, id)
      try {
        await carryFile(this.attachmentFilePath(from, id), storagePath)
      } catch (error) {
        log(`${name.file} failed for ${id}: ${errorMessage(error)}`)
        continue
      }
      arrived.set(id, { ...facts, storagePath })
      if (!thumbnailPath) continue
      const thumbnail = this.attachmentFilePath(to, id, true)
      try {
        await carryFile(this.attachmentFilePath(from, id, true), thumbnail)
        arrived.set(id, { ...facts, storagePath, thumbnailPath: thumbnail })
      } catch (error) {
        log(`${name.thumbnail} failed for ${id}: ${errorMessage(error)}`)
      }
    }
    return arrived
  }

  #folderOf(ownerId: string): string {
    if (!isFileName(ownerId)) throw new Error('attachment path escapes root')
    // The ids of drafts hold a colon, which Windows does not allow.
    const name = process.platform === 'win32' ? ownerId.replaceAll(':', '%3A') : ownerId
    return join(this.#dependencies.locateFolder(), name)
  }
}

async function attachmentIdFor(buffer: Uint8Array, name: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', buffer as Uint8Array<ArrayBuffer>) // beside the app's own work
  return Buffer.from(digest).toString('hex').slice(0, 16) + extname(name).toLowerCase()
}

export function attachmentKindForMime(mimeType: string): DeliveryAttachment['kind'] {
  if (mimeType.startsWith('image/')) return 'image'
  if (ARCHIVES.includes(mimeType)) return 'archive'
  return DOCUMENTS.test(mimeType) ? 'document' : 'other'
}

type Transport = {
  carryFile: (from: string, to: string) => Promise<void>
  /** For the log. */
  name: { file: string; thumbnail: string }
}

/** Shares the blocks of the file where the disk can do that. */
const copyQuickly = (from: string, to: string) => copyFile(from, to, constants.COPYFILE_FICLONE)

const COPY: Transport = { carryFile: copyQuickly, name: { file: 'clone file', thumbnail: 'clone thumb' } }
const MOVE: Transport = {
  // Another program may hold the file, such as a virus scanner: then a copy does as well.
  carryFile: (from, to) => rename(from, to).catch(() => copyQuickly(from, to)),
  name: { file: 'rename storage', thumbnail: 'rename thumb' },
}
