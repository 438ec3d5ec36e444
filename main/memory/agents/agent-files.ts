/** What an agent's folder tells about its runs, also about those from before there were ledgers. */
import { readdirSync, type Stats, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import { isNumber, isRecord, isText, isTime } from '../../../window-bridge/shapes.ts'
import { readTextEnd, readTextStart } from '../../files/read-text-part.ts'
import { parseJson } from '../../parse-json.ts'
import { isWebAddress } from './run-traces.ts'
import { cleanLine } from './shortened.ts'

const DOCUMENTS = ['.md', '.txt', '.json', '.csv', '.pdf', '.docx', '.xlsx']
const TEXT_FILES = ['.md', '.txt', '.json', '.csv']
const CHARACTERS_OF_FILE = 20_000
/** Some thousand actions. */
const CHARACTERS_OF_RECORDINGS = 500_000

export type RecordedAction = { time: number; action: string; urls: string[] }

/** What the agent did last in its browser, in the order of time. */
export function readRecordedActions(agentDir: string): RecordedAction[] {
  const index = readTextEnd(join(agentDir, 'browser-recordings', 'index.jsonl'), CHARACTERS_OF_RECORDINGS)
  return parseLines(index)
    .flatMap(({ ts, action, pageUrl, params }) => {
      if (!isNumber(ts)) return []
      const urls = [pageUrl, isRecord(params) && params.url].filter(isText).filter(isWebAddress)
      return { time: ts, action: isText(action) ? action : 'unknown', urls }
    })
    .sort((a, b) => a.time - b.time)
}

/** The paths of the documents that lie open in the agent's workspace, the newest first. */
export function listWorkspaceFiles(agentDir: string): string[] {
  const folder = join(agentDir, 'workspace')
  return namesIn(folder)
    .filter((name) => DOCUMENTS.includes(extname(name).toLowerCase()))
    .map((name) => ({ path: join(folder, name), stats: statsOf(join(folder, name)) }))
    .filter((file): file is { path: string; stats: Stats } => file.stats?.isFile() ?? false)
    .sort((a, b) => b.stats.mtimeMs - a.stats.mtimeMs)
    .map(({ path }) => path)
}

/** How the text files among them begin; each is read when it is asked for. */
export function* readTextFiles(paths: string[]): Generator<string> {
  for (const path of paths) {
    if (TEXT_FILES.includes(extname(path).toLowerCase())) yield readTextStart(path, CHARACTERS_OF_FILE)
  }
}

export type TranscriptEntry = { time: string; role: string; source: string; requestedBy: string; content: string }

/** The text is the end of the file as it is; its first line may be cut in two. */
export function readTranscriptEnd(agentDir: string, length: number): { text: string; entries: TranscriptEntry[] } {
  const text = readTextEnd(join(agentDir, 'transcript.jsonl'), length)
  const entries = parseLines(text).flatMap(({ timestamp, role, source, requestedBy, content }) => {
    if (!isText(content) || !content.trim()) return []
    const [word, origin, requester] = [role, source, requestedBy].map((value) =>
      isText(value) ? cleanLine(value) : '',
    )
    return { time: readTime(timestamp), role: word || 'entry', source: origin!, requestedBy: requester!, content }
  })
  return { text, entries }
}

function readTime(timestamp: unknown): string {
  if (isText(timestamp)) return Number.isNaN(Date.parse(timestamp)) ? 'unknown-time' : timestamp
  return isTime(timestamp) ? new Date(timestamp).toISOString() : 'unknown-time'
}

/** The lines that hold a JSON object. */
function parseLines(text: string): Record<string, unknown>[] {
  return text.split('\n').map(parseJson).filter(isRecord)
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
