export type MediaType = 'image' | 'audio' | 'video'

/** A picture, recording or film that a page can show as it is. */
export type MediaAttachment = {
  type: MediaType
  name: string
  mimeType: string
  /** Where the file lies. */
  path: string
  /** The whole file, as a `data:` address. */
  dataUrl: string
}
