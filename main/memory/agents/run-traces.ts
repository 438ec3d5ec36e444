/** What the texts of a run tell about it: addresses, files, questions and what a reviewer said. */
import { cleanLine, shorten } from './shortened.ts'

const ADDRESS = /https?:\/\/[^\s<>)\]}"'\\]+/g
const MAX_ADDRESS_LENGTH = 2_000 // others hold data
const ENDING_PUNCTUATION = '.,;:!?'

export function* findUrls(texts: Iterable<string>): Generator<string> {
  for (const text of texts) {
    for (const [match] of text.matchAll(ADDRESS)) {
      let end = match.length
      while (ENDING_PUNCTUATION.includes(match[end - 1]!)) end--
      const url = match.slice(0, end)
      if (isWebAddress(url)) yield url
    }
  }
}

export function isWebAddress(text: string): boolean {
  return text.length <= MAX_ADDRESS_LENGTH && /^https?:\/\/[^/]/.test(text)
}

const WORKSPACE = '/workspace/'
const PATH_END = /[\s"'<>\\]|\.(?:md|txt|json|csv|pdf|docx|xlsx)(?![A-Za-z0-9])/g
const BEFORE_PATH = /[\s(["'<]/
const MAX_PATH_LENGTH = 4_096

/** The absolute paths of documents in a workspace. Goes through a text once, however it is made. */
export function* findArtifactPaths(texts: Iterable<string>): Generator<string> {
  for (const text of texts) {
    let from = 0
    for (let folder = text.indexOf(WORKSPACE); folder !== -1; folder = text.indexOf(WORKSPACE, from)) {
      let start = folder
      while (start > Math.max(from, folder - MAX_PATH_LENGTH) && !BEFORE_PATH.test(text[start - 1]!)) start--
      PATH_END.lastIndex = folder + WORKSPACE.length
      const end = PATH_END.exec(text)
      from = end ? PATH_END.lastIndex : text.length
      const beginsThere = start === 0 || BEFORE_PATH.test(text[start - 1]!)
      if (end?.[0].startsWith('.') && beginsThere && text[start] === '/' && start < folder)
        yield text.slice(start, from)
    }
  }
}

const MAX_REMARK_LENGTH = 500
const REMARKS_IN_PROSE = 6

/** Up to the rejected text, which follows in the same message. Feedback may have several paragraphs. */
const REJECTION = /rejected by your reviewer with feedback:\s*((?:(?!\n\nWhat you handed in:)[^<]){1,900})/i

/** What a reviewer found, in the words of a review, of a ledger or of the agent's own report. */
export function findReviewFeedback(text: string): string[] {
  const lines = text.split('\n')
  const listed: string[] = []
  let isInList = false
  for (const line of lines) {
    if (isInList && line.startsWith('- ')) listed.push(line.slice(2))
    else isInList = line.trim() === 'Review feedback:'
  }
  const rejection = REJECTION.exec(text)?.[1] ?? ''
  const inProse = lines
    .map((line) => line.trim())
    .filter((line) => /^feedback:/i.test(line) || (/^-\s/.test(line) && /\breject(?:ion|ed)\b/i.test(line)))
  return [...listed, rejection, ...inProse.slice(0, REMARKS_IN_PROSE)].map((remark) =>
    shorten(cleanLine(remark), MAX_REMARK_LENGTH),
  )
}

const ASKS_THE_USER =
  /\b(?:what|which|who|where|when|clarify|confirm|company|client|project|target|thing|topic|preference|approve|approval)\b/i
const MAX_QUESTION_LENGTH = 500

/** The lines that end with a question to the user. Of a long one the end remains, where the question stands. */
export function* findOpenQuestions(text: string): Generator<string> {
  for (const line of text.split('\n')) {
    const question = line.includes('?') ? cleanLine(line) : ''
    if (question.endsWith('?') && ASKS_THE_USER.test(question)) yield question.slice(-MAX_QUESTION_LENGTH)
  }
}
