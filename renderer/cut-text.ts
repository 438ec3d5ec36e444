/** Never leaves half an emoji: a flag or a family consists of several. */
export function cutText(text: string, length: number): string {
  const start = text.slice(0, length + 2) // with the whole character after the cut; all of a long text would be copied
  return text.slice(0, new Intl.Segmenter().segment(start).containing(length)?.index)
}
