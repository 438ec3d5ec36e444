/** Draws the numbers of the elements on a picture of their display, so that a model can name what it sees. */
import type { DisplayGeometry } from './desktop.ts'
import { UNKNOWN_DISPLAY } from './displays.ts'
import type { NumberedElement } from './elements.ts'

const QUALITY = 75

export async function annotateScreenshot(
  dataUrl: string,
  elements: Pick<NumberedElement, 'num' | 'bbox'>[],
  display: DisplayGeometry = UNKNOWN_DISPLAY,
): Promise<string> {
  const shown = elements.filter(({ bbox }) => liesOn(display, bbox))
  if (!shown.length) return dataUrl
  try {
    const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
    const picture = sharp(Buffer.from(dataUrl.replace(/^data:image\/[^;]+;base64,/, ''), 'base64'))
    const { width = 1920, height = 1080 } = await picture.metadata()
    const markers = shown.map((element) => drawMarker(element, display, width, height))
    const overlay = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${markers.join('')}</svg>`
    const layers = [{ input: Buffer.from(overlay), top: 0, left: 0 }]
    const marked = await picture.composite(layers).jpeg({ quality: QUALITY }).toBuffer()
    return `data:image/jpeg;base64,${marked.toString('base64')}`
  } catch {
    return dataUrl // the plain picture serves as well
  }
}

/** The window may be on another display than the one that is pictured. */
function liesOn(display: DisplayGeometry, [x, y, width, height]: NumberedElement['bbox']): boolean {
  const { originX, originY } = display
  const isWithinWidth = x + width > originX && x < originX + display.width
  return isWithinWidth && y + height > originY && y < originY + display.height
}

/** Its place on the picture. */
export function placeMarker(
  [x, y]: NumberedElement['bbox'],
  { originX, originY, width: displayWidth, height: displayHeight }: DisplayGeometry,
  width: number,
  height: number,
): { x: number; y: number } {
  const within = (place: number, end: number) => Math.max(10, Math.min(place + 10, end - 10))
  return {
    x: within(Math.round(((x - originX) * width) / displayWidth), width),
    y: within(Math.round(((y - originY) * height) / displayHeight), height),
  }
}

function drawMarker(
  { num, bbox }: Pick<NumberedElement, 'num' | 'bbox'>,
  display: DisplayGeometry,
  width: number,
  height: number,
): string {
  const { x, y } = placeMarker(bbox, display, width, height)
  const radius = num >= 100 ? 12 : 10
  const fontSize = num < 10 ? 12 : num < 100 ? 10 : 8
  const circle = `<circle cx="${x}" cy="${y}" r="${radius}" fill="#FF2222" fill-opacity="0.85" stroke="white" stroke-width="1.5"/>`
  const font = `font-family="Helvetica, Arial, sans-serif" font-weight="bold" font-size="${fontSize}"`
  const baseline = y + Math.round(fontSize / 3)
  return `${circle}<text x="${x}" y="${baseline}" text-anchor="middle" fill="white" ${font}>${num}</text>`
}
