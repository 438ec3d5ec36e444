import { Asides } from './asides.ts'
import { setFormulasAside } from './formulas-set-aside.ts'

/** Sets code, formulas, rules and definitions aside, and gives each block of the text a paragraph of its own. */
export function setBlocksAside(text: string, asides: Asides, formulas: boolean): string {
  return openBlocks(setLinesAside(setFormulasAside(setCodeAside(text, asides), asides, formulas), asides))
}

const FENCE = /((?<!`)`{3,}|(?<!~)~{3,}(?!~))([^`\n]*)$/
/** Models also write code within a line like this: ```npm install```. */
const INLINE_FENCED = /(?<!`)(`{3,})(?!`).*?[^`]\1(?!`)/g
const INLINE_CODE = /(?<!`)(`{1,2})(?!`)[^\n]*?[^`\n]\1(?!`)/g

/** A block that has not ended yet reaches to the end. */
function setCodeAside(text: string, asides: Asides): string {
  const lines: string[] = []
  let block: { before: string; fence: string; code: string[] } | undefined
  const endBlock = () => {
    if (block) lines.push(block.before + asides.take(block.code.join('\n'), '```'))
    block = undefined
  }
  for (const written of text.split('\n')) {
    const line = block ? written : written.replace(INLINE_FENCED, (code) => asides.take(code, '`'))
    const [opening = '', fence = '', info = ''] = FENCE.exec(line) ?? []
    const before = line.slice(0, line.length - opening.length)
    if (block) {
      block.code.push(line)
      if (fence.startsWith(block.fence) && !info.trim() && /^[ \t>]*$/.test(before)) endBlock()
    } else if (fence && (/^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)?$/.test(before) || /^[\w+#.-]*$/.test(info))) {
      block = { before, fence, code: [opening] }
    } else lines.push(line)
  }
  endBlock()
  return lines
    .join('\n')
    .replace(INDENTED_CODE, (code, at: number, whole: string) =>
      LIST_ITEM.test(lastFullLine(whole.slice(0, at))) ? code : asides.take(code, '```'),
    )
    .replace(INLINE_CODE, (code) => asides.take(code, '`'))
}

const INDENTED_CODE = /(?<=^|\n[ \t]*\n)(?: {4}|\t)[ \t]*\S.*(?:(?:\n[ \t]*)*\n(?: {4}|\t)[ \t]*\S.*)*/g
const LIST_ITEM = /^(?:[-*+•·▪►◦]|\d+[.)])\s/

/** The last line that is not indented. In a list, text is indented and not code. */
function lastFullLine(text: string): string {
  let start = text.length
  do start = text.lastIndexOf('\n', start - 1)
  while (start > 0 && /\s/.test(text[start + 1] ?? ' '))
  return text.slice(start + 1, start + 9)
}

const RULE = /^[ \t]*(?:(?:-[ \t]*){3,}|(?:\*[ \t]*){3,}|(?:_[ \t]*){3,})$/gm
/** "[1]: https://example.com", and more of them on the next lines. */
const DEFINITIONS = /^ {0,3}\[[^\]\n]+\]:.*(?:\n {0,3}\[[^\]\n]+\]:.*)*/gm

/** Numbered ones to which no link refers, as in "[a page][1]", are a list of sources. It would vanish otherwise. */
function setDefinitionsAside(text: string, asides: Asides): string {
  const referred = new Set(Array.from(text.matchAll(/\](?=(\[\d+\]))/g), ([, label]) => label))
  return text.replace(DEFINITIONS, (lines) => {
    const labels = Array.from(lines.matchAll(/^ *(\[[^\]]+\]):/gm), ([, label = '']) => label)
    const isListOfSources = labels.every((label) => /^\[\d+\]$/.test(label) && !referred.has(label))
    if (!isListOfSources) return asides.take(lines, '```')
    return lines
      .replace(/^ *(?=\[)/gm, () => asides.take('\\', '', ''))
      .replaceAll('\n', () => asides.take('  \n', '', '\n'))
  })
}

/** A line right below a text that is longer than a rule makes a heading of it, but not of a heading, a point or a row. */
const UNDERLINED = /^(?!#{1,6} |[-*+•·▪►◦] |\d+[.)] |[>|])(\S.*)\n(?:(={3,})|-{4,})[ \t]*$/gm

/** Its cells are parted by lines, but it has none at its sides: "Name | Role", then "--- | ---". */
const OPEN_TABLE = /^(?![ \t]*[|>])(?=.*\|).*\n[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+(?:\n.*\|.*)*$/gm

function closeTable(table: string): string {
  return table.replace(/^.*$/gm, (row) => `|${row.trim().replace(/^\||\|$/g, '')}|`)
}

function setLinesAside(text: string, asides: Asides): string {
  return setDefinitionsAside(text, asides)
    .replace(OPEN_TABLE, closeTable)
    .replace(UNDERLINED, (_, heading: string, isFirst?: string) => `${isFirst ? '#' : '##'} ${heading}\n`)
    .replace(RULE, (rule) => asides.take(rule, '```'))
}

const BLOCK = `[ \\t]*(?:\`\`\`${Asides.START}|#{1,6} |[-*•·▪►◦] |\\d{1,2}[.)] |>|\\|.*\\|)`
const STARTS_WITH_BLOCK = new RegExp(`^${BLOCK}`)
const FIRST_BLOCK = new RegExp(`\\n(?=${BLOCK})|(?<![ \\t])[ \\t]*(?=\`\`\`${Asides.START})`)

/** A list, a table or code right below a line of text would become part of that line. */
function openBlocks(text: string): string {
  return text
    .replace(/\n[ \t]+(?=\n)/g, '\n')
    .replace(/^([ \t]*)(?:\+ |[-*+]\t)(?=\S)/gm, '$1- ')
    .split(/(\n{2,})/)
    .map((paragraph) => (STARTS_WITH_BLOCK.test(paragraph) ? paragraph : paragraph.replace(FIRST_BLOCK, '\n\n')))
    .join('')
}
