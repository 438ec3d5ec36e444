/*
 * Recognises pictures by the ending of their names alone, and turns one into an image block in
 * base64, labelled JPEG whatever its ending.
 */
import { readFile } from 'node:fs/promises'
import { requireRegularFile } from '../../../files/regular-file.ts'
import { pictureForModels } from '../../../files/smaller-picture.ts'
import type { AgentToolResult } from '../../runtime/run/tools/agent-tool.ts'

export function isPicture(path: string): boolean {
  return /\.(png|jpe?g|gif|webp)$/i.test(path)
}

/** One that the model's service refuses would end the run. */
export async function readPicture(path: string): Promise<AgentToolResult> {
  // Comes first, so that nothing is read before this check has passed.
  await requireRegularFile(path)
  const picture = await pictureForModels(await readFile(path))
  return { content: [{ type: 'image', data: picture.toString('base64'), mimeType: 'image/jpeg' }] }
}
