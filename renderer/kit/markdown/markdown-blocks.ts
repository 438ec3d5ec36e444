/** What other blocks may refer to. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/
const LIST_ITEM = /^(?:[-*+]|\d+[.)])\s/
const FENCE = /^([ \t>]*)(`{3,}|~{3,}(?!~)|\$\$)([^`]*)$/

/**
 * Cuts markdown into blocks that can be drawn one by one with the same result. While an answer is being written only its
 * last block changes, so the others are not drawn again.
 */
export function markdownBlocks(text: string): string[] {
  const blocks: string[][] = []
  let fence = ''
  let isAfterEnd = true
  for (const line of text.split('\n')) {
    if (!fence && DEFINITION.test(line)) return [text]
    const [, indentation, mark = '', info = ''] = FENCE.exec(line) ?? []
    const isListGoingOn = LIST_ITEM.test(line) && LIST_ITEM.test(blocks.at(-1)?.[0] ?? '')
    const isStart = !fence && /^\S/.test(line) && (isAfterEnd || (mark && indentation === '')) && !isListGoingOn
    if (isStart || blocks.length === 0) blocks.push([line])
    else blocks.at(-1)!.push(line)

    const isClosing = fence !== '' && mark.startsWith(fence) && !info.trim()
    isAfterEnd = !line.trim() || (isClosing && indentation === '')
    if (isClosing) fence = ''
    else if (!fence && !(mark === '$$' && info.includes('$$'))) fence = mark
  }
  return blocks.map((lines) => lines.join('\n').trimEnd()).filter(Boolean)
}

export type Code = { language: string | undefined; code: string }

/** What a block holds that is nothing but code, whose end may still be missing. */
export function codeOfBlock(block: string): Code | undefined {
  const [, fence = '', language, code = ''] =
    /^(`{3,}|~{3,}(?!~))[ \t]*([^\s`]*)[^`\n]*(?:\n([\s\S]*))?$/.exec(block) ?? []
  if (!fence || new RegExp(`^ {0,3}${fence}+[ \\t]*\\n\\s*\\S`, 'm').test(code)) return undefined
  const lastLine = code.slice(code.lastIndexOf('\n') + 1).trim()
  const isEnd = lastLine !== '' && !lastLine.replaceAll(fence[0]!, '') // of which the last marks may be missing, too
  return { language: language || undefined, code: isEnd ? code.slice(0, code.lastIndexOf('\n') + 1) : code }
}
