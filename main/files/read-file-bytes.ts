export const MAX_FILE_BYTES = 50 * 1024 * 1024

/** Of a file that a service sends. Stops as soon as it turns out to be too large. */
export async function readFileBytes(response: Response): Promise<Buffer> {
  if (!response.ok || !response.body) throw new Error(`status ${response.status}`)
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of response.body) {
    size += piece.length
    if (size > MAX_FILE_BYTES) throw new Error('it is larger than 50 MB')
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}
