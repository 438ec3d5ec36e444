import type { X11Connection } from './x11-connection.ts'

const SHOWN_SIZE = 32

/** The icon that a window offers in the size nearest to the shown one, as a PNG in base64; null when it has none. */
export async function readWindowIcon(x11: X11Connection, window: number): Promise<string | null> {
  const icon = chooseIcon(await x11.property(window, '_NET_WM_ICON'))
  if (!icon) return null
  const { default: sharp } = await import('sharp')
  const picture = sharp(icon.pixels, { raw: { width: icon.width, height: icon.height, channels: 4 } })
  return (await picture.resize(SHOWN_SIZE, SHOWN_SIZE, { fit: 'contain' }).png().toBuffer()).toString('base64')
}

/** Each is its width, its height and its pixels. */
function chooseIcon(data: Buffer): { width: number; height: number; pixels: Buffer } | null {
  let best: { width: number; height: number; start: number } | null = null
  for (let start = 0; start + 8 <= data.length; ) {
    const [width, height] = [data.readUInt32LE(start), data.readUInt32LE(start + 4)]
    const end = start + 8 + width * height * 4
    if (!width || !height || end > data.length) break
    const isBetter = !best || Math.abs(width - SHOWN_SIZE) < Math.abs(best.width - SHOWN_SIZE)
    if (isBetter) best = { width, height, start: start + 8 }
    start = end
  }
  if (!best) return null
  const { width, height, start } = best
  const pixels = Buffer.from(data.subarray(start, start + width * height * 4))
  for (let index = 0; index < pixels.length; index += 4) {
    const blue = pixels[index]!
    pixels[index] = pixels[index + 2]!
    pixels[index + 2] = blue
  }
  return { width, height, pixels }
}
