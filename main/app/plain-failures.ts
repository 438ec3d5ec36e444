/** Says in a user's words why a disk or the network has failed. The log keeps what the system said. */
import { basename } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { finalName } from '../files/write-file-atomically.ts'

const PLAIN_TEXTS: [RegExp, string][] = [
  [/\b(?:ENOSPC|EDQUOT): [^,\n]+(?:, \w+(?: '[^\n]*')?)?|\bdatabase or disk is full/g, 'The disk is full'],
  [/\bfetch failed: (?=\S)|\bcurl: \(\d+\) /g, ''],
  [/\bfetch failed\b|\b(?:connect|getaddrinfo|read|write) E[A-Z_]+(?: [\w.:[\]-]+)?/g, 'No connection'],
]
/** Such as "EACCES: permission denied, open '/home/ada/notes.txt'". */
const FILE_FAILURE = /\bE[A-Z]{2,}: (\w)([^,\n]*), \w+(?: '([^\n]*)')?/g
const REASONS = ['error', 'detail', 'message']

export function plainFailure(text: string): string {
  const plain = PLAIN_TEXTS.reduce((written, [pattern, words]) => written.replace(pattern, words), text)
  return plain.replace(FILE_FAILURE, (_whole, first: string, rest: string, path?: string) => {
    const reason = first.toUpperCase() + rest
    return path ? `${reason}: "${finalName(basename(path))}"` : reason
  })
}

/** For the answer to a request: it may throw, or say in a record why nothing came of it. */
export async function answerPlainly(channel: string, answer: () => unknown): Promise<unknown> {
  const tell = (text: string) => {
    const plain = plainFailure(text)
    if (plain !== text) console.error(`[window] '${channel}' failed: ${text}`)
    return plain
  }
  try {
    const reply = await answer()
    if (!isRecord(reply) || !(reply['ok'] === false || reply['success'] === false || 'error' in reply)) return reply
    const reasons = Object.entries(reply).filter(([name, value]) => REASONS.includes(name) && isText(value))
    return { ...reply, ...Object.fromEntries(reasons.map(([name, text]) => [name, tell(text as string)])) }
  } catch (error) {
    const text = errorMessage(error)
    const plain = tell(text)
    throw plain === text ? error : new Error(plain, { cause: error })
  }
}
