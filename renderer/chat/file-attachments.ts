/** Files that the user gave to the page, as attachments for the next prompt. */
import type { TabAttachment } from '../../window-bridge/prompt-context.ts'

/** Models take no larger ones. */
const MAX_PICTURE_BYTES = 18 * 1024 * 1024
const LARGE_PICTURE_BYTES = 3_000_000

/** Fails when the file cannot be read, and when nobody but this page could. */
export async function toAttachment(file: File): Promise<TabAttachment> {
  const { name, type: mimeType, size } = file
  const path = await tarvioFiles.pathOf(file)
  const attachment = { id: crypto.randomUUID(), name, path: path || name, mimeType }
  if (await isFolder(file)) return { ...attachment, type: 'file' }
  const isPicture = mimeType.startsWith('image/')
  const dataUrl = isPicture ? await readPicture(file, path) : undefined
  if (!path && !dataUrl) throw new Error(`${name} lies nowhere on the disk`)
  return { ...attachment, type: isPicture ? 'image' : 'file', size, ...(dataUrl && { dataUrl }) }
}

/** Of a photo on the disk, the app makes a smaller copy. */
async function readPicture(file: File, path: string): Promise<string | undefined> {
  const copy = path && file.size > LARGE_PICTURE_BYTES ? await tarvio.readImageAsDataUrl(path) : null
  return copy?.dataUrl ?? (file.size <= MAX_PICTURE_BYTES ? readAsDataUrl(file) : undefined)
}

/** The browser tells folders from files only by the way in which they cannot be read. */
export async function isFolder(file: File): Promise<boolean> {
  try {
    await file.slice(0, 1).arrayBuffer()
    return false
  } catch (error) {
    if (error instanceof DOMException && error.name === 'NotFoundError') return true
    throw error
  }
}

export function readAsDataUrl(file: Blob): Promise<string> {
  const reader = new FileReader()
  reader.readAsDataURL(file)
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
  })
}
