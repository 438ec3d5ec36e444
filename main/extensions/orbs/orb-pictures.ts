/** Changes pictures for orbs. */
import type { FormatEnum, Sharp } from 'sharp'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'

type Operation = Record<string, unknown>
type Size = { width: number; height: number }

/** As many as the library takes in; a result may not have more either. */
const MAX_PIXELS = 268_402_689

export async function processOrbImage(imageBase64: unknown, operations: unknown) {
  if (!isText(imageBase64) || !imageBase64) throw new Error('imageBase64 is required')
  if (!Array.isArray(operations)) throw new Error('operations must be an array')
  const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
  const input = Buffer.from(imageBase64.replace(/^data:[^,]*;base64,/, ''), 'base64')
  const format = (await sharp(input).metadata()).format
  // The library gathers operations instead of applying them in order, so that each gets a pass of its own.
  let pixels = await raw(sharp(input).autoOrient()) // photos from phones lie on their side otherwise
  let output: { format: string; quality: number } | undefined
  for (const operation of operations.filter(isRecord)) {
    if (operation.type === 'format') {
      output = { format: isText(operation.format) ? operation.format : 'png', quality: numberOr(operation.quality, 80) }
      continue
    }
    const name = `${operation.type}`
    const change = Object.hasOwn(CHANGES, name) ? CHANGES[name] : undefined
    if (change) pixels = await raw(change(sharp(pixels.data, { raw: pixels.info }), operation, pixels.info))
  }
  const canWrite = format in sharp.format && sharp.format[format as keyof FormatEnum].output.buffer
  const sameAsBefore = format === 'heif' ? 'avif' : canWrite ? format : 'png' // a drawing, for one, is only read
  const { format: name = sameAsBefore, quality } = output ?? {}
  const picture = sharp(pixels.data, { raw: pixels.info }).toFormat(name as 'png', quality ? { quality } : {})
  const { data, info } = await picture.toBuffer({ resolveWithObject: true })
  return {
    image: data.toString('base64'),
    width: info.width,
    height: info.height,
    format: info.format,
    size: data.length,
  }
}

const CHANGES: Record<string, ((picture: Sharp, operation: Operation, before: Size) => Sharp) | undefined> = {
  resize(picture, { width, height, fit }, before) {
    const size = { ...(isNumber(width) && { width }), ...(isNumber(height) && { height }) }
    const newWidth = size.width ?? (before.width * (size.height ?? before.height)) / before.height
    const newHeight = size.height ?? (before.height * newWidth) / before.width
    // Beside its box, such a picture keeps its proportions.
    const excess = fit === 'outside' ? Math.max(newWidth / before.width, newHeight / before.height) : 0
    requireRoom(Math.max(newWidth, before.width * excess), Math.max(newHeight, before.height * excess))
    return picture.resize({ ...size, fit: (isText(fit) ? fit : 'cover') as 'cover' })
  },
  crop: (picture, { left, top, width, height }) =>
    picture.extract({ left, top, width, height } as Parameters<Sharp['extract']>[0]),
  rotate(picture, { angle }, { width, height }) {
    const radians = (numberOr(angle, 0) * Math.PI) / 180
    const [sine, cosine] = [Math.abs(Math.sin(radians)), Math.abs(Math.cos(radians))]
    requireRoom(width * cosine + height * sine, width * sine + height * cosine)
    return picture.rotate(numberOr(angle, 0))
  },
  flip: (picture) => picture.flip(),
  flop: (picture) => picture.flop(),
  grayscale: (picture) => picture.grayscale(),
  blur: (picture, { sigma }) => picture.blur(numberOr(sigma, 3)),
  sharpen: (picture) => picture.sharpen(),
  tint: (picture, { r, g, b }) => picture.tint({ r: numberOr(r, 0), g: numberOr(g, 0), b: numberOr(b, 0) }),
}

/** Before it is made. */
function requireRoom(width: number, height: number) {
  if (width * height > MAX_PIXELS) throw new Error('The picture would be too large')
}

async function raw(picture: Sharp) {
  const { data, info } = await picture.raw().toBuffer({ resolveWithObject: true })
  return { data, info: { width: info.width, height: info.height, channels: info.channels } }
}

/** Zero says nothing either. */
function numberOr(value: unknown, otherwise: number): number {
  return isNumber(value) && value !== 0 ? value : otherwise
}
