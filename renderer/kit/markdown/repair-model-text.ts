import { Asides } from './asides.ts'
import { setBlocksAside } from './blocks-set-aside.ts'
import { partBoldFromLetters } from './bold-marks.ts'
import { setLineBreaksAside } from './line-breaks-set-aside.ts'
import { normalizeLlmOutput } from './normalize-llm-output.ts'
import { repairRunOnSentences } from './repair-run-on-sentences.ts'
import { setWordsAside } from './words-set-aside.ts'

/**
 * Turns a model's text into the markdown that is drawn. Every view that shows such text calls this. Those that draw no formulas
 * get them as they are written.
 */
export function repairModelText(text: string, { formulas = true } = {}): string {
  return repairBothForms(text, formulas).drawn
}

/**
 * `written` is the same text for those who copy it or hear it, without the marks that only drawing needs.
 *
 * The repairs know neither a web address from run-on sentences nor a list from a torn paragraph. So what only looks damaged
 * is set aside first, and no repair touches it.
 */
export function repairBothForms(text: string, formulas = true): { drawn: string; written: string } {
  const asides = new Asides()
  const blocks = setBlocksAside(text.replace(/[\uFDD0\uFDD1]/g, ''), asides, formulas)
  const shielded = setWordsAside(setLineBreaksAside(blocks, asides), asides)
  const repaired = repairRunOnSentences(normalizeLlmOutput(shielded))
  // A mark without a partner gets backslashes from the repairs.
  const unescaped = text.includes('\\*\\*') ? repaired : repaired.replaceAll('\\*\\*', '**')
  return {
    drawn: asides.putBack(partBoldFromLetters(repaired), 'drawn'),
    written: asides.putBack(unescaped, 'written'),
  }
}
