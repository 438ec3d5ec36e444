/** Gemini tells what it is about to do before it answers. What the user gets is the answer. */
const STOPPED_AFTER_PLANNING =
  'Stopped after planning without taking action — try rephrasing or pick a different model.'

const APOSTROPHE = `(?:\\s*['‘’ʼ])?\\s*`
const LEAD_WORD = '(?:(?:first|next|then|now|finally|so|but|however|wait|actually|hmm|ok|okay)(?:\\s*[,.])?\\s+)?'
const ANNOUNCEMENTS = [
  `i${APOSTROPHE}ll`,
  'i\\s+will',
  `i${APOSTROPHE}m\\s+going\\s+to`,
  'i\\s+am\\s+going\\s+to',
  'let\\s+me',
  `let${APOSTROPHE}s`,
  'i\\s+want\\s+to',
  'i\\s+need\\s+to',
  'i\\s+plan\\s+to',
  'i\\s+should',
  'maybe\\s+i',
]
const NARRATIONS = [
  ...ANNOUNCEMENTS,
  `i${APOSTROPHE}ve`,
  'i\\s+have',
  `i${APOSTROPHE}m`,
  'i\\s+can',
  'i\\s+cannot',
  `i\\s+haven${APOSTROPHE}t`,
  `i\\s+don${APOSTROPHE}t`,
  'wait',
  'actually',
  'hmm',
]
const opening = (forms: string[]) => new RegExp(`^${LEAD_WORD}(?:${forms.join('|')})\\b`, 'i')
const ANNOUNCEMENT = opening(ANNOUNCEMENTS)
const NARRATION = opening(NARRATIONS)
const SENTENCE_END = /(?<![.!?])[.!?]+(?=$|\s+[A-Z'"‘’]|[^\S\n]*\n[^\S\n]*\n)/

export function splitPlanFromAnswer(text: string): { plan: string; answer: string } {
  // "I've found two:" and the list below it are no sentence that could be left out.
  const { sentences, rest } = takeSentences(text, NARRATION, (sentence) => !sentence.includes('\n'))
  return { plan: sentences.join(' '), answer: rest }
}

/** What to answer from the blocks that the model wrote between its calls of tools, and what it told on the way. */
export function answerFrom(blocks: string[], hasCalledTool: boolean): { finalAnswer: string; narration: string } {
  const last = blocks.at(-1) ?? ''
  if (last && !hasCalledTool && takeSentences(last, ANNOUNCEMENT).rest === '') {
    return { finalAnswer: STOPPED_AFTER_PLANNING, narration: blocks.join('\n\n') }
  }
  const earlier = blocks.slice(0, -1).join('\n\n')
  const { plan, answer } = splitPlanFromAnswer(last)
  return answer
    ? { finalAnswer: answer.trim(), narration: [earlier, plan].filter(Boolean).join('\n\n') }
    : { finalAnswer: last, narration: earlier }
}

/** The sentences at the start that begin in this way. */
function takeSentences(
  text: string,
  beginning: RegExp,
  mayTake = (_sentence: string) => true,
): { sentences: string[]; rest: string } {
  const sentences: string[] = []
  let rest = text.trimStart()
  while (beginning.test(rest)) {
    const end = SENTENCE_END.exec(rest)
    const length = end ? end.index + end[0].length : rest.length
    const sentence = rest.slice(0, length).trim()
    if (!mayTake(sentence)) break
    sentences.push(sentence)
    rest = rest.slice(length).trimStart()
  }
  return { sentences, rest }
}
