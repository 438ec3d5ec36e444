/** Files that the user dropped on the page, as attachments for the next prompt. */
import type { TabAttachment } from '../../window-bridge/prompt-context.ts'

/** Fails when a picture cannot be read. */
export async function toAttachment(file: File): Promise<TabAttachment> {
  const { name, type: mimeType, size } = file
  const isImage = mimeType.startsWith('image/')
  return {
    id: crypto.randomUUID(),
    type: isImage ? 'image' : 'file',
    name,
    path: (await tarvioFiles.pathOf(file)) || name,
    mimeType,
    size,
    ...(isImage && { dataUrl: await readAsDataUrl(file) }),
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
