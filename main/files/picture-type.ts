const FIRST_BYTES: [mimeType: string, bytes: RegExp][] = [
  ['image/png', /^\x89PNG\r\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]

/**
 * What a picture says of itself is often wrong, and services refuse a conversation for good when one of its pictures is not
 * what it claims to be, or of a kind that they do not know. So its first bytes decide.
 */
export function pictureTypeOf(picture: Buffer): string | undefined {
  const beginning = picture.toString('latin1', 0, 16)
  return FIRST_BYTES.find(([, bytes]) => bytes.test(beginning))?.[0]
}
