/**
 * What the user and an agent have last said to each other. The page shows it above a new message, which may answer what the
 * agent has asked days ago: after a restart its model knows nothing of that.
 */
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { cutText } from '../../../cut-text.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { withoutMessageHeads } from '../../../model-text/quoted.ts'
import { parseJson } from '../../../parse-json.ts'
import { isForgetting } from './recent-runs.ts'
import { locateTranscript } from './transcript-files.ts'

const SHOWN_MESSAGES = 10
const SHOWN_OF_MESSAGE = 1_000
/** An agent may have worked day and night since, and the rest of the app waits meanwhile. */
const MAX_READ_LENGTH = 2_000_000
/** Most lines are neither, and long. */
const MAY_MATTER = /"displayMode":"chat"|"toolName":"(forget|delete_memory)"/

/** The newest message comes last. It is the one that the run answers, and left out, as is what the agent knows already. */
export function formatRecentChat(agentDir: string, isKnown: (text: string) => boolean): string {
  const newestFirst: string[] = []
  let readLength = 0
  for (const line of readLinesFromEnd(locateTranscript(agentDir))) {
    readLength += line.length
    if (newestFirst.length > SHOWN_MESSAGES || readLength > MAX_READ_LENGTH) break
    const record = MAY_MATTER.test(line) ? parseJson(line) : null
    if (!isRecord(record)) continue
    if (isForgetting(record)) break // it may have been said before
    if (record.displayMode !== 'chat') continue
    const { timestamp, role, content } = record
    if (!isText(content) || !content.trim()) continue
    const speaker = role === 'user' ? 'the user' : 'you'
    newestFirst.push(
      isKnown(content) ? '' : `[${timestamp}] ${speaker}: ${withoutMessageHeads(cutText(content, SHOWN_OF_MESSAGE))}`,
    )
  }
  return newestFirst.slice(1).filter(Boolean).reverse().join('\n')
}
