/** The header of a markdown file as people write it who do not know YAML: a line `name: value` for each field. */

const FIELD = /^([A-Za-z][\w-]*)\s*:(.*)$/
const QUOTED = /^(["'])(.*)\1$/
const ESCAPED = /\\.|""|''/g

export type PlainHeader = {
  fields: Record<string, string>
  /** Lines of another form say nothing. */
  isPlain: boolean
  body: string
}

/** Without a header, all is body. */
export function splitPlainHeader(text: string): PlainHeader {
  const lines = text.split(/(?<=\n)/)
  const end = text.startsWith('---') ? lines.findIndex((line, index) => index > 0 && line.startsWith('---')) : -1
  if (end < 0) return { fields: {}, isPlain: true, body: text }
  const header = lines
    .slice(1, end)
    .map((line) => line.trim())
    .filter(Boolean)
  const found = header.flatMap((line) => {
    const [, name, value] = FIELD.exec(line) ?? []
    return name === undefined ? [] : [[name, unquote(value!.trim())] as const]
  })
  return {
    fields: Object.fromEntries(found),
    isPlain: found.length === header.length,
    body: lines.slice(end + 1).join(''),
  }
}

/** Several phrases that are quoted one by one, as in `"deploy" or "ship"`, stay so. */
function unquote(value: string): string {
  const [, quote, text] = QUOTED.exec(value) ?? []
  return quote === undefined || text!.replace(ESCAPED, '').includes(quote) ? value : text!
}
