import { parseJson } from '../parse-json.ts'

/** More than any model writes brackets before its answer that hold no JSON. Each of them may have the rest of the text read. */
const MAX_UNREADABLE = 10

/**
 * What a model answers when it was asked for JSON: the first value of the wanted kind. Many put it into a code fence or say
 * something around it. Undefined when there is none, or it breaks off.
 */
export function parseJsonReply<Value>(text: string, isWanted: (value: unknown) => value is Value): Value | undefined {
  const whole = parseWrittenJson(text)
  if (isWanted(whole)) return whole
  let from = 0
  for (let unreadable = 0; unreadable < MAX_UNREADABLE; ) {
    const start = from + text.slice(from).search(/[{[]/)
    const end = start < from ? null : findEnd(text, start)
    if (end === null) return undefined
    const value = parseWrittenJson(text.slice(start, end))
    if (isWanted(value)) return value
    if (value === undefined) unreadable++
    from = value === undefined ? start + 1 : end
  }
  return undefined
}

/** The same for a list. Of one that was cut off at the model's limit, the complete entries: the next answer would be as long. */
export function parseListReply(text: string): unknown[] | undefined {
  const list =
    parseJsonReply(text, Array.isArray) ??
    parseWrittenJson(`${text.slice(Math.max(0, text.indexOf('[')), text.lastIndexOf('}') + 1)}]`)
  return Array.isArray(list) ? list : undefined
}

/** JSON as models write it: with line breaks in its texts, comments, and commas behind the last entry. */
export function parseWrittenJson(text: string): unknown {
  const value = parseJson(text)
  if (value !== undefined) return value
  const plain = text.replace(TEXT_OR_COMMENT, (part) => (part.startsWith('"') ? withEscapes(part) : ''))
  return parseJson(plain.replace(TEXT_OR_LAST_COMMA, (part) => (part === ',' ? '' : part)))
}

// What is not closed reaches to the end. Else each quote in it would be taken for the beginning of another text.
const TEXT = /"[^"\\]*(?:\\[\s\S][^"\\]*)*(?:"|\\?$)/.source
const TEXT_OR_COMMENT = new RegExp(`${TEXT}|//.*|/\\*[\\s\\S]*?(?:\\*/|$)`, 'g')
const TEXT_OR_LAST_COMMA = new RegExp(`${TEXT}|,(?=\\s*[}\\]])`, 'g')

function withEscapes(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: JSON knows them only as escapes.
  return text.replace(/[\0-\x1f]/g, (character) => JSON.stringify(character).slice(1, -1))
}

/** The position behind the value that begins at `start`; null when it breaks off. */
function findEnd(text: string, start: number): number | null {
  let depth = 0
  for (let at = start; at < text.length; at++) {
    const character = text[at]!
    if (character === '"') {
      at++
      while (at < text.length && text[at] !== '"') at += text[at] === '\\' ? 2 : 1
    } else if ('{['.includes(character)) depth++
    else if ('}]'.includes(character) && --depth === 0) return at + 1
  }
  return null
}
