/**
 * Long texts cross between the app and a page in pieces: what Chromium needs for a message grows faster than its length.
 * Each piece begins with a mark that tells whether more of the text follows.
 */
const PIECE_LENGTH = 50_000
const MORE = '+'
const LAST = '.'

export function cutIntoPieces(text: string): string[] {
  const pieces: string[] = []
  for (let start = 0; start < text.length; start += PIECE_LENGTH) {
    const end = start + PIECE_LENGTH
    pieces.push((end < text.length ? MORE : LAST) + text.slice(start, end))
  }
  return pieces
}

/** Makes a function that takes the pieces in turn. It answers the whole text with the last one, and null before. */
export function joinPieces(): (piece: string) => string | null {
  let earlier = ''
  return (piece) => {
    const text = earlier + piece.slice(1)
    const isWhole = piece.startsWith(LAST)
    earlier = isWhole ? '' : text
    return isWhole ? text : null
  }
}
