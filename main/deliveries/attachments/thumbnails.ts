/** Small pictures of attached ones, so that a page need not load the large. */
const THUMBNAIL_TYPES = [
  'image/jpeg',
  'image/png',
  'image/webp',
  'image/gif',
  'image/avif',
  'image/tiff',
  'image/svg+xml',
  'image/heic',
  'image/heif',
]
const MAX_PIXELS = 320

export function hasThumbnail(mimeType: string): boolean {
  return THUMBNAIL_TYPES.includes(mimeType.toLowerCase())
}

/** Rejects for pictures that are damaged, or too large to be decoded. */
export async function renderThumbnail(picture: Uint8Array): Promise<Buffer> {
  const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
  return sharp(picture, { failOn: 'error' })
    .autoOrient()
    .resize({ width: MAX_PIXELS, height: MAX_PIXELS, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' }) // black writing on a transparent ground would stand on black
    .keepMetadata()
    .jpeg({ quality: 75, mozjpeg: true })
    .toBuffer()
}
