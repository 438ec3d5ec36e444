/** Never leaves half an emoji: a flag or a family consists of several. */
export function cutText(text: string, length: number): string {
  return text.slice(0, new Intl.Segmenter().segment(text).containing(length)?.index)
}
