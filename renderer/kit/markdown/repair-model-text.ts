import { Asides } from './asides.ts'
import { setBlocksAside } from './blocks-set-aside.ts'
import { partBoldFromLetters } from './bold-marks.ts'
import { normalizeLlmOutput } from './normalize-llm-output.ts'
import { repairRunOnSentences } from './repair-run-on-sentences.ts'
import { setWordsAside } from './words-set-aside.ts'

/**
 * Turns a model's text into the markdown that is drawn, read aloud and copied. Every view that shows such text calls this.
 *
 * The repairs know neither a web address from run-on sentences nor a list from a torn paragraph. So what only looks damaged
 * is set aside first, and no repair touches it.
 */
export function repairModelText(text: string): string {
  const asides = new Asides()
  const shielded = setWordsAside(setBlocksAside(text.replace(/[\uFDD0\uFDD1]/g, ''), asides), asides)
  return asides.putBack(partBoldFromLetters(repairRunOnSentences(normalizeLlmOutput(shielded))))
}
