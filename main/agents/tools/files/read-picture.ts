import { readFile } from 'node:fs/promises'
import { requireRegularFile } from '../../../files/regular-file.ts'
import { smallerPicture } from '../../../files/smaller-picture.ts'
import type { AgentToolResult } from '../../runtime/run/tools/agent-tool.ts'

export function isPicture(path: string): boolean {
  return /\.(png|jpe?g|gif|webp)$/i.test(path)
}

/** Upright, and of a size and kind that every service takes: one that it refuses would end the run. */
export async function readPicture(path: string): Promise<AgentToolResult> {
  await requireRegularFile(path)
  const file = await readFile(path)
  const picture = (await smallerPicture(file)) ?? (await asJpeg(file))
  return { content: [{ type: 'image', data: picture.toString('base64'), mimeType: 'image/jpeg' }] }
}

async function asJpeg(picture: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
  return sharp(picture).autoOrient().flatten({ background: 'white' }).jpeg({ quality: 90 }).toBuffer()
}
