/** What an agent's last runs were about, as its next one is told. The texts may be those of web pages and mails. */
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { cutText } from '../../../cut-text.ts'
import { readLines } from '../../../files/read-lines.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { listSessionIds, locateSession, locateTranscript } from './transcript-files.ts'

const SHOWN_OF_TOOL_RESULT = 200
const SHOWN_OF_TEXT = 500
/** One run of thousands of tool calls would fill what the model can read, and no further run could begin. */
const MAX_LINES_OF_RUN = 100
/** What an agent was told to forget may stand in everything that came before. */
export const FORGETTING_TOOLS = ['forget', 'delete_memory']

/** Empty when there is nothing to tell. The newest run comes last. The one that has just begun would pass for one without a result. */
export async function formatRecentRuns(agentDir: string, limit = 5, begunId: string | null = null): Promise<string> {
  const newest = listSessionIds(agentDir, limit + 1)
  const sessionIds = newest
    .filter((id) => id !== begunId)
    .slice(0, limit)
    .reverse()
  const sessions = await Promise.all(
    sessionIds.map(async (id) => ({ id, run: await readSession(locateSession(agentDir, id)) })),
  )
  const runs = sessions.flatMap(({ id, run }) => (run ? [{ id, ...run }] : []))
  if (runs.length === 0) return newest.length > 0 && begunId ? '' : formatUnsortedRuns(agentDir, limit)
  const told = runs.slice(
    Math.max(
      0,
      runs.findLastIndex(({ hasForgotten }) => hasForgotten),
    ),
  )
  return told.map(({ id, lines }, index) => [headLine(index + 1, id), ...lines].join('\n')).join('\n')
}

/** null for a file without any record. A run in which the agent has forgotten something begins there. */
async function readSession(path: string): Promise<{ lines: string[]; hasForgotten: boolean } | null> {
  const lines: string[] = []
  let hasForgotten = false
  let isEmpty = true
  try {
    for await (const line of readLines(path)) {
      const record = parseRecord(line)
      if (!record) continue
      isEmpty = false
      if (isForgetting(record)) {
        hasForgotten = true
        lines.length = 0
      }
      // What the user was answered in a chat stands there twice.
      lines.push(...formatRecord(record).filter((text) => text !== lines.at(-1)))
      if (lines.length > MAX_LINES_OF_RUN) lines.splice(1, 1) // the first one is what the user asked for
    }
  } catch {
    return null // it was removed meanwhile, or is no file
  }
  return isEmpty ? null : { lines, hasForgotten }
}

/** For an agent from before each run had a file. A run begins with what the user says. */
function formatUnsortedRuns(agentDir: string, limit: number): string {
  const newestFirst: { lines: string[]; runStart?: string }[] = []
  let runCount = 0
  let known = 0 // up to the start of the earliest run that is told
  try {
    for (const line of readLinesFromEnd(locateTranscript(agentDir))) {
      const record = parseRecord(line)
      if (!record) continue
      const startsRun = record.role === 'user'
      if (startsRun && runCount === limit) {
        newestFirst.length = known
        break
      }
      newestFirst.push({ lines: formatRecord(record), runStart: startsRun ? String(record.timestamp) : undefined })
      if (!startsRun) continue
      runCount++
      known = newestFirst.length
    }
  } catch {
    return ''
  }
  let number = 0
  return newestFirst
    .reverse()
    .flatMap(({ lines, runStart }) => (runStart === undefined ? lines : [headLine(++number, runStart), ...lines]))
    .join('\n')
}

function headLine(number: number, name: string): string {
  return `\n--- Run ${number} (${name}) ---`
}

function formatRecord({ role, toolName, content }: Record<string, unknown>): string[] {
  const text = isText(content) ? content : ''
  if (role === 'system' || (role === 'assistant' && !text)) return [] // it has only called a tool
  if (role === 'tool') return [`[Tool: ${toolName || 'unknown'}] ${cutText(text, SHOWN_OF_TOOL_RESULT)}`]
  return [`${role === 'user' ? 'Task' : 'Response'}: ${cutText(text, SHOWN_OF_TEXT)}`]
}

export function isForgetting({ role, toolName, content }: Record<string, unknown>): boolean {
  return role === 'tool' && FORGETTING_TOOLS.includes(String(toolName)) && !String(content).startsWith('Error: ')
}

function parseRecord(line: string): Record<string, unknown> | null {
  try {
    const record: unknown = JSON.parse(line)
    return isRecord(record) ? record : null
  } catch {
    return null
  }
}
