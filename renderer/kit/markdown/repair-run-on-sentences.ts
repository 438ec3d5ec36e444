import { type CodeMarks, shieldCode, unshieldCode } from './shielded-code.ts'

const CODE_MARKS: CodeMarks = { fence: '\0RunOnFence', inline: '\0RunOnCode' }

/** Puts the missing space between sentences that run into each other. Views call it through `repairModelText`. */
export function repairRunOnSentences(text: string): string {
  const shielded = shieldCode(text, CODE_MARKS)
  return unshieldCode({ ...shielded, text: shielded.text.replace(/[.!?:](?=[A-Z0-9"'(])/g, '$& ') }, CODE_MARKS)
}
