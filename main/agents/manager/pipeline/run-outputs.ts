/** What the output of a run amounts to, for those who decide what becomes of it. */
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { parseJson } from '../../../parse-json.ts'
import type { RunSource } from '../../runtime/run-source.ts'

const MAX_NO_UPDATE_LENGTH = 500
const MAX_CLI_ERROR_LENGTH = 600
const SEARCHED_LINES = 20

const SOURCE_WORDS: Partial<Record<RunSource, string>> = {
  cron: 'scheduled',
  catch_up: 'catch-up',
  heartbeat: 'heartbeat',
  file_watch: 'file-watch',
  webhook: 'webhook',
  agent_message: 'agent-message',
  a2a: 'agent-to-agent',
  direct: 'manual',
  parallel_dispatch: 'parallel-dispatch',
}

export function describeRunSource(source: RunSource): string {
  return (Object.hasOwn(SOURCE_WORDS, source) && SOURCE_WORDS[source]) || source
}

const WAITS = String.raw`\bwaiting (?:on|for) (?:the user|user input)\b`
const NO_UPDATES = [
  /^nothing new to (?:action|report|do)\b/,
  new RegExp(String.raw`\ball pending items?(?: are)? ${WAITS}`),
  new RegExp(String.raw`${WAITS}.*\b(?:ending silently|nothing new|no update)\b`),
  /^\(?(?:scheduled|catch-up|heartbeat|webhook|file watch) run completed without output\.?\)?\.?$/,
]

/** The agent only says that there was nothing to do. */
export function looksLikeNoUpdateRunOutput(output: string): boolean {
  const text = output.trim().toLowerCase().replace(/\s+/g, ' ')
  return text !== '' && text.length <= MAX_NO_UPDATE_LENGTH && NO_UPDATES.some((pattern) => pattern.test(text))
}

const CLI_ERROR =
  /^(?:codex|claude code|gemini)\s+(?:couldn't reach|lost its connection|hit a rate limit|isn't authenticated|finished without producing|ran into an issue)/i

/** A coding CLI has failed, and this is what the user was told of it. */
export function looksLikeHumanizedCliError(output: string): boolean {
  const text = output.trim()
  return text.length <= MAX_CLI_ERROR_LENGTH && CLI_ERROR.test(text)
}

/** The longest of the last things that the agent has said in its latest run. */
export function pickBestAssistantText(
  agentDir: string,
  fallback: string,
  isTrivial: (text: string) => boolean,
): string {
  try {
    const texts = readLastTexts(findLatestTranscript(join(agentDir, 'transcripts')))
    const worthy = texts.filter((text) => text && !isTrivial(text))
    return worthy.reduce((best, text) => (text.length > best.length ? text : best), '') || fallback
  } catch {
    return fallback // no run has left anything
  }
}

function findLatestTranscript(folder: string): string {
  const paths = readdirSync(folder).flatMap((name) => (name.endsWith('.jsonl') ? [join(folder, name)] : []))
  const ages = new Map(paths.map((path) => [path, statSync(path).mtimeMs]))
  return paths.reduce((latest, path) => (ages.get(path)! > ages.get(latest)! ? path : latest))
}

/** The earliest first. */
function readLastTexts(path: string): string[] {
  const texts: string[] = []
  let count = 0
  for (const line of readLinesFromEnd(path)) {
    if (line.trim() === '') continue
    if (++count > SEARCHED_LINES) break
    const record = parseJson(line)
    if (isRecord(record) && record.role === 'assistant' && isText(record.content)) texts.unshift(record.content.trim())
  }
  return texts
}
