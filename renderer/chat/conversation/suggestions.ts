/** The follow-up questions that a model adds to its answer. */
import { repairBothForms } from '../../kit/markdown/repair-model-text.ts'

/** Models write the tag loosely, even with blanks between its letters. */
const TAG_NAME = `${[...'suggestion'].join('\\s*')}(?:\\s*s)?`
export const SUGGESTION_START = `<\\s*${TAG_NAME}\\s*>`
export const SUGGESTION_END = `<\\s*/\\s*${TAG_NAME}\\s*>`

const END_TAG = new RegExp(SUGGESTION_END, 'gi')
const SENTENCE_ENDS = /(?<=[?!])\s+(?=[A-Z0-9"'])/
const BEGINNINGS =
  /(?<!\s)\s+(?=(?:What|How|Why|Where|When|Who|Which|Can|Could|Should|Would|Do|Does|Did|Is|Are|Will|Tell|Show|Help|Create|Make|Find|List|Open|Run|Check|Summarize|Explain)\b)/

const ONLY_SUGGESTIONS = new RegExp(`^${SUGGESTION_START}(?![\\s\\S]*${SUGGESTION_END}\\s*\\S)`, 'i')

/** Also while they are being written, from the first letter of their tag on. */
export function isOnlySuggestions(text: string): boolean {
  return '<suggestions>'.startsWith(text) || ONLY_SUGGESTIONS.test(text)
}

const MAX_ITEMS = 3

/** What stands in a suggestions block: one on each line, or all on one. A model may repeat itself, so no more is read than is taken. */
export function extractSuggestionItems(raw: string): string[] {
  const lines = raw.replace(END_TAG, '\n').trim().split(/\n+/)
  const isOneLine = lines.length === 1 // on a line of its own, "Is there an Open Source one?" is whole
  return lines
    .values()
    .map(cleanSuggestionItem)
    .flatMap((line) => line.split(SENTENCE_ENDS))
    .flatMap((sentence) => (isOneLine ? sentence.split(BEGINNINGS) : [sentence]))
    .map(cleanSuggestionItem)
    .filter(Boolean)
    .take(MAX_ITEMS)
    .toArray()
}

/** Not those of "2*3*4". */
const EMPHASIS = /(?<![\w*])(\*{1,2})(?=\S)([^*\n]*[^*\s])\1(?![\w*])/g

/** A plain text, without the mark of its list, its quotes and its emphasis. */
function cleanSuggestionItem(text: string): string {
  const item = text
    .replace(EMPHASIS, '$2')
    .replace(/^[-•*\d.)\s]+/, '')
    .replace(/^["'“”]+/, '')
    .replace(/(?<!["'“”])["'“”]+$/, '') // without the look back, a long row of quotes would take seconds
  return repairBothForms(item.trim()).written
}
