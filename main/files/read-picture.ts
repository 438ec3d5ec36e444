import { readFile } from 'node:fs/promises'
import { requireRegularFile } from './regular-file.ts'
import { pictureForModels } from './smaller-picture.ts'

export function isPicture(path: string): boolean {
  return /\.(png|jpe?g|gif|webp)$/i.test(path)
}

/** As JPEG in Base64. A picture that the model's service refuses would end the run. */
export async function readPicture(path: string): Promise<string> {
  await requireRegularFile(path)
  return (await pictureForModels(await readFile(path))).toString('base64')
}
