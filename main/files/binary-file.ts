import { extname } from 'node:path'

/** For models that read a file which is no text: all that they would get is rubbish, in each later request too. */
export function binaryFileError(path: string, size: number, advice = 'Use execute_command to process it.'): Error {
  const kind = [extname(path), `${size} bytes`].filter(Boolean).join(', ')
  return new Error(`Binary file (${kind}) — cannot display as text. ${advice}`)
}
