const MAX_HEADER_BYTES = 65_536

/**
 * Cameras only note how they were held, and services that look at pictures or change them do not read the note: they see the
 * photo lying on its side. Null for all that stands upright already, or can't be read.
 */
export async function uprightPhoto(picture: Buffer): Promise<Buffer | null> {
  const isJpeg = picture[0] === 0xff && picture[1] === 0xd8
  if (!isJpeg || !picture.subarray(0, MAX_HEADER_BYTES).includes('Exif\0')) return null
  try {
    const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
    const { orientation = 1 } = await sharp(picture).metadata()
    return orientation > 1 ? await sharp(picture).autoOrient().jpeg({ quality: 90 }).toBuffer() : null
  } catch {
    return null
  }
}
