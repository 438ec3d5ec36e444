/** Code in a model's text, taken out of the way of whatever looks at the words around it, and put back as it was. */

/** From three backticks to the next three, wherever they stand, or to the end of a text that is still being written. */
const FENCE = /```[\s\S]*?(?:```|$)/g
const INLINE_CODE = /`[^`\n]+`/g

export type CodeMarks = { fence: string; inline: string }
export type ShieldedText = { text: string; codeBlocks: string[]; inlineCodes: string[] }

export function shieldCode(text: string, marks: CodeMarks): ShieldedText {
  const codeBlocks: string[] = []
  const inlineCodes: string[] = []
  const withoutFences = text.replace(FENCE, (code) => `${marks.fence}${codeBlocks.push(code) - 1}\0`)
  const withoutCode = withoutFences.replace(INLINE_CODE, (code) => `${marks.inline}${inlineCodes.push(code) - 1}\0`)
  return { text: withoutCode, codeBlocks, inlineCodes }
}

/** Also for a piece cut out of the shielded text. */
export function unshieldCode({ text, codeBlocks, inlineCodes }: ShieldedText, marks: CodeMarks): string {
  return putBack(putBack(text, marks.inline, inlineCodes), marks.fence, codeBlocks)
}

function putBack(text: string, mark: string, codes: readonly string[]): string {
  return text.replace(new RegExp(`${mark}(\\d+)\0`, 'g'), (_, index: string) => codes[Number(index)] ?? '')
}
