import { readTextStart } from './read-text-part.ts'

const MARK = '\uFEFF'

/**
 * Excel reads a list in UTF-8 without this mark as an older text, and shows "MÃ¼ller". Programs write commas, people in Excel
 * semicolons; and what had the mark keeps it, which models are not shown.
 */
export function withMarkForExcel(path: string, text: string): string {
  if (!/\.csv$/i.test(path) || !/[^\0-\x7f]/.test(text) || text.startsWith(MARK)) return text
  return /^[^\n]*;/.test(text) || readTextStart(path, 1) === MARK ? `${MARK}${text}` : text
}
