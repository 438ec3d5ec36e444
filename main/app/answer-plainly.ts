import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { plainFailure } from '../plain-failure.ts'

const REASONS = ['error', 'detail', 'message']

/** The answer to a page's request: it may throw, or say in a record why nothing came of it. */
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
