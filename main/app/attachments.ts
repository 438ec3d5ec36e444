import { readFile } from 'node:fs/promises'
import type { PageFile } from '../../desktop/desktop-shell.ts'
import { errorMessage } from '../../window-bridge/result.ts'

type Dependencies = {
  /** Throws for ids that lead out of the attachments' folder. */
  attachmentFilePath: (ownerId: string, attachmentId: string, thumbnail: boolean) => string
  logMain: (message: string) => void
}

/** Answers `tarvio-attachment://<owner id>/<attachment id>`, with `/thumb` added for the thumbnail. */
export async function handleAttachmentProtocol(url: string, dependencies: Dependencies): Promise<PageFile> {
  try {
    const { hostname, pathname } = new URL(url)
    const [attachmentId, variant] = pathname.split('/').filter(Boolean).map(decodeURIComponent)
    if (!attachmentId) return notFound()
    const thumbnail = variant === 'thumb'
    const body = await readFile(dependencies.attachmentFilePath(decodeURIComponent(hostname), attachmentId, thumbnail))
    return { status: 200, type: thumbnail ? 'image/jpeg' : 'application/octet-stream', body }
  } catch (error) {
    dependencies.logMain(`tarvio-attachment handler error: ${errorMessage(error)}`)
    return notFound()
  }
}

function notFound(): PageFile {
  return { status: 404, type: 'text/plain', body: Buffer.from('Not found') }
}
