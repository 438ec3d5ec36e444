import { stripMentionsTrailer } from '../../chat/conversation/mentions.ts'
import { cutText } from '../../cut-text.ts'
import { DEFAULT_TAB_TITLE } from '../session-tab.ts'

const MAX_LENGTH = 34
/** Looking for the end of a sentence through thousands of dots would take seconds. */
const MAX_READ_LENGTH = 200

/** "please can you make me a landing page for my bakery. It should be blue" is titled "landing page for my bakery". */
export function deriveTabTitle(prompt: string): string {
  const subject = stripMentionsTrailer(prompt)
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^(?:please )?(?:can|could|would) you /i, '')
    .replace(/^help me (?:to )?/i, '')
    .replace(/^(?:make|build|create) me /i, '')
    .replace(/^(?:make|build|create) /i, '')
    .replace(/^(?:a|an|the) /i, '')
    .trim()
  const sentence = /^[.!?\s]*.+?(?=\s*[.!?]+(?:\s|$)|$)/.exec(subject.slice(0, MAX_READ_LENGTH))?.[0] ?? ''
  const title = sentence.length > MAX_LENGTH ? `${cutText(sentence, MAX_LENGTH - 3).trimEnd()}...` : sentence
  return title || DEFAULT_TAB_TITLE
}
