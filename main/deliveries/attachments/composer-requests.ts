/** Answers what the composer of the inbox asks, and the pages that show what is attached to a delivery. */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { AttachedFile } from '../../../window-bridge/delivery-requests.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import type { PageCallRegistry } from '../../app/page-calls.ts'
import { chosenFileType } from '../../attachments/chosen-files.ts'
import { requireRegularFile } from '../../files/regular-file.ts'
import type { DeliveryAttachments } from './delivery-attachments.ts'
import { type DeliveryComposer, requireRoom } from './delivery-composer.ts'

type Dependencies = {
  deliveryComposer: DeliveryComposer
  deliveryAttachments: DeliveryAttachments
  system: Pick<SystemHost, 'chooseFiles' | 'chooseSavePath'>
  log: (message: string) => void
}

/**
 * Handlers that go through attempt always settle with a Result, so a page reads the error instead
 * of catching it. The list request and the file picker stand outside it: what they throw, such as
 * the size limit in readPickedFiles, goes on to the registry.
 */
export function answerComposerRequests({ answer, answerWindow }: PageCallRegistry, dependencies: Dependencies): void {
  const { deliveryComposer: composer, deliveryAttachments: files, system, log } = dependencies
  // Spreads the object from the work beside ok, so adding a file answers { ok: true, attachment }.
  // Work without an answer returns {}, and no answer may have a key named ok, since it would
  // replace this one.
  const attempt = async <Value extends object>(name: string, work: () => Promise<Value>): Promise<Result<Value>> => {
    try {
      return { ok: true, ...(await work()) }
    } catch (error) {
      log(`${name} failed: ${errorMessage(error)}`)
      return { ok: false, error: errorMessage(error) }
    }
  }

  answer('dori:delivery-attach-list-for', (ownerId) => composer.listAttachments(ownerId))
  answer('dori:delivery-attach-add', (ownerId, file) =>
    attempt('attach add', async () => ({ attachment: await composer.addAttachment(ownerId, file) })),
  )
  answer('dori:delivery-attach-remove', (ownerId, attachmentId) =>
    attempt('attach remove', async () => {
      await composer.removeAttachment(ownerId, attachmentId)
      return {}
    }),
  )
  answer('dori:delivery-attach-clone-from', ({ sourceDeliveryId, draftId }) =>
    attempt('forward clone', async () => ({ attachments: await composer.copyForForward(sourceDeliveryId, draftId) })),
  )
  answer('dori:delivery-compose-send', (message) =>
    attempt('compose send', async () => ({ id: await composer.send(message) })),
  )

  answer('dori:delivery-attach-read', (ownerId, attachmentId) =>
    attempt('attach read', async () => ({ buffer: asBytes(await files.readAttachment(ownerId, attachmentId)) })),
  )
  // Reads the small JPEG stored beside the file. Where none was stored the read rejects, and the
  // page gets ok: false.
  answer('dori:delivery-attach-thumbnail', (ownerId, attachmentId) =>
    attempt('attach thumbnail', async () => ({
      buffer: asBytes(await files.readAttachment(ownerId, attachmentId, true)),
    })),
  )
  answerWindow('dori:delivery-attach-save-as', async (over, ownerId, attachmentId, suggestedName) => {
    const path = await system.chooseSavePath({ suggestedName, over })
    // A closed dialog is neither logged nor given an error text; canceled lets the page tell it
    // from a failure.
    if (!path) return { ok: false, canceled: true } as const
    return attempt('attach save', async () => {
      await files.saveAttachmentAs(ownerId, attachmentId, path)
      return { path }
    })
  })
  answerWindow('dori:delivery-compose-pick-files', async (over) => {
    // Null means that nothing was chosen. An empty list means that files were chosen, but none
    // could be read.
    const paths = await system.chooseFiles({ many: true, over })
    return paths?.length ? readPickedFiles(paths, log) : null
  })
}

/**
 * Goes through the paths twice, first for the sizes and then for the contents. A file that fails
 * in either pass becomes an empty list, which flat() drops, so the others keep their order.
 */
async function readPickedFiles(paths: string[], log: (message: string) => void): Promise<AttachedFile[]> {
  const skip = (path: string) => (error: unknown) => {
    log(`pick read failed for ${path}: ${errorMessage(error)}`)
    return []
  }
  const found = paths.map((path) => requireRegularFile(path).then(({ size }) => [{ path, size }], skip(path)))
  const files = (await Promise.all(found)).flat()
  // Counts just the files of this pick; what the message already holds is added in addAttachment.
  requireRoom(files.reduce((total, { size }) => total + size, 0)) // before any is read
  const read = files.map(({ path }) =>
    readFile(path).then(
      (buffer) => [{ name: basename(path), mimeType: chosenFileType(path), buffer: asBytes(buffer) }],
      skip(path),
    ),
  )
  return (await Promise.all(read)).flat()
}

/** On its way to a page, Node's own kind of buffer turns into a list of numbers first: with a large file, everything waits. */
function asBytes({ buffer, byteOffset, length }: Buffer): Uint8Array {
  // A view of the same memory, without a copy. The offset matters because small Node buffers can
  // share one larger ArrayBuffer.
  return new Uint8Array(buffer, byteOffset, length)
}
