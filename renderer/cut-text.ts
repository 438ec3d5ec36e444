/** Lists cut thousands of texts in a row, and to make one takes longer than to use it. */
let segmenter: Intl.Segmenter | undefined

/** Never leaves half an emoji: a flag or a family consists of several. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  segmenter ??= new Intl.Segmenter()
  const start = text.slice(0, length + 2) // with the whole character after the cut; all of a long text would be copied
  return text.slice(0, segmenter.segment(start).containing(length)?.index)
}
