/** Files as the chat takes them: a picture comes with its data, everything else by its path. */
import { randomUUID } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { ImageDataUrl, TabAttachment } from '../../window-bridge/prompt-context.ts'
import { requireRegularFile } from '../files/regular-file.ts'
import { LARGE_PICTURE_BYTES, smallerPicture } from '../files/smaller-picture.ts'

const MAX_READ_BYTES = 200 * 1024 * 1024

const PICTURE_TYPES = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
}
const CHOSEN_FILE_TYPES: Record<string, string> = {
  ...PICTURE_TYPES,
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
  '.yaml': 'text/yaml',
  '.toml': 'text/toml',
}
const READ_PICTURE_TYPES: Record<string, string> = { ...PICTURE_TYPES, '.bmp': 'image/bmp', '.heic': 'image/heic' }

export function chosenFileType(path: string): string {
  return CHOSEN_FILE_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
}

/** Fails when there is no such file. A picture that cannot be read comes without its data. */
export async function describeChosenFile(path: string): Promise<TabAttachment> {
  const { size } = await stat(path)
  const mimeType = chosenFileType(path)
  const isImage = mimeType.startsWith('image/')
  const picture = isImage ? await readPicture(path, mimeType).catch(() => null) : null
  return {
    id: randomUUID(),
    type: isImage ? 'image' : 'file',
    name: basename(path),
    path,
    mimeType,
    size,
    ...(picture && { dataUrl: picture.dataUrl }),
  }
}

/** null for what is no picture by its name. */
export async function readPictureFile(path: string): Promise<ImageDataUrl | null> {
  const mimeType = READ_PICTURE_TYPES[extname(path).toLowerCase()]
  return mimeType ? readPicture(path, mimeType) : null
}

/** Of a photo a smaller copy, as models see no more: it is stored with the chat, and each request takes it along. */
async function readPicture(path: string, type: string): Promise<ImageDataUrl> {
  const { size } = await requireRegularFile(path)
  if (size > MAX_READ_BYTES) throw new Error(`${path} is larger than 200 MB`)
  const file = await readFile(path)
  const smaller = size > LARGE_PICTURE_BYTES ? await smallerPicture(file) : null
  const [content, mimeType] = smaller ? [smaller, 'image/jpeg'] : [file, type]
  return { dataUrl: `data:${mimeType};base64,${content.toString('base64')}`, mimeType, byteLength: content.length }
}
