/** What models look at is smaller still. Some services take no more than 5 MB or 8,000 pixels, and others less of each. */
export const MAX_SIDE = 2_000
/** No picture is larger once it was made smaller: it would be sent again and again. */
export const LARGE_PICTURE_BYTES = 3_000_000

/** Null for one that is small already. Rejects for one that cannot be read. */
export async function smallerPicture(picture: Buffer): Promise<Buffer | null> {
  const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
  const { width, height } = await sharp(picture).metadata()
  if (Math.max(width, height) <= MAX_SIDE && picture.length <= LARGE_PICTURE_BYTES) return null
  return sharp(picture)
    .autoOrient()
    .resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .jpeg({ quality: 85 })
    .toBuffer()
}

/** Upright, and of a size and kind that every service takes. Rejects for one that cannot be read. */
export async function pictureForModels(picture: Buffer): Promise<Buffer> {
  const smaller = await smallerPicture(picture)
  if (smaller) return smaller
  const { default: sharp } = await import('sharp')
  return sharp(picture).autoOrient().flatten({ background: 'white' }).jpeg({ quality: 90 }).toBuffer()
}
