/** Repairs of the marks around bold text. In each paragraph they open and close in turn. */

/** Spaces outside the marks: "a**b**c" is a word, a bold word and a word. */
export function repairBoldEdgeSpacingByParity(text: string): string {
  return eachPiece(text, (parts) =>
    parts
      .map((part, index) => {
        if (index === 0) return part
        const isOpener = index % 2 === 1
        const mark = isOpener && /[A-Za-z0-9]$/.test(parts[index - 1]!) ? ' **' : '**'
        return mark + (!isOpener && /^[A-Za-z0-9]/.test(part) ? ' ' : '') + part
      })
      .join(''),
  )
}

/** No blanks before a closing mark, which would otherwise not close. */
export function repairBoldCloserSpacingByParity(text: string): string {
  return eachPiece(text, (parts) =>
    parts
      .map((part, index) => (index % 2 === 1 && index < parts.length - 1 ? withoutBlanksAtEnd(part) : part))
      .join('**'),
  )
}

const HAIR_SPACE = '\u200A'
const UNSEEN_OPENER = /[\p{L}\p{N}]\*\*[\p{P}\p{S}]/u
const UNSEEN_CLOSER = /[\p{P}\p{S}]\*\*[\p{L}\p{N}]/u

/**
 * Where a language has no spaces between words, markdown takes a mark between a letter and a bracket or colon for two stars,
 * as in "**注意：**请". A space too thin to be seen makes it a mark.
 */
export function partBoldFromLetters(text: string): string {
  return eachPiece(text, (parts) =>
    parts
      .map((part, index) => {
        if (index === 0) return part
        const before = `${index > 1 ? '**' : ''}${parts[index - 1]}`.slice(-2)
        const place = `${before}**${part.slice(0, 2)}`
        const isOpener = index % 2 === 1
        const space = (isOpener ? UNSEEN_OPENER : UNSEEN_CLOSER).test(place) ? HAIR_SPACE : ''
        return isOpener ? `${space}**${part}` : `**${space}${part}`
      })
      .join(''),
  )
}

/** A mark without a partner shows as it is. */
export function escapeUnbalancedBold(text: string): string {
  return eachPiece(text, (parts) =>
    parts.length % 2 === 0 ? `${parts.slice(0, -1).join('**')}\\*\\*${parts.at(-1)}` : parts.join('**'),
  )
}

/** `repair` gets what stands between the marks of one paragraph. */
function eachPiece(text: string, repair: (parts: string[]) => string): string {
  return text
    .split(/(\n{2,})/)
    .map((piece) => (piece.includes('**') ? repair(piece.split('**')) : piece))
    .join('')
}

function withoutBlanksAtEnd(part: string): string {
  let end = part.length
  while (part[end - 1] === ' ' || part[end - 1] === '\t') end--
  return end > 0 && /[^\s*]/.test(part[end - 1]!) ? part.slice(0, end) : part
}
