/** A picture as the result of a tool holds it, from its data URL. */
export function toPictureContent(dataUrl: string): { type: 'image'; data: string; mimeType: string } {
  const [, mimeType = 'image/jpeg', data = dataUrl] = /^data:([^;,]+);base64,(.*)$/s.exec(dataUrl) ?? []
  return { type: 'image', data, mimeType }
}
