/** What an agent's transcript holds beyond a place in it, as a model is to read it. */
import { createReadStream } from 'node:fs'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { withoutSpeakers } from '../../model-text/quoted.ts'
import { parseJson } from '../../parse-json.ts'

const MAX_TEXT_LENGTH = 100_000
/** Of a result of a tool, which often is a whole web page: a model would be paid to read them all, and what was said would drown. */
const MAX_RESULT_LENGTH = 1_000
/** A longer line is passed over: the app would stand still while it is parsed. */
const MAX_LINE_BYTES = 8_000_000
const LINE_BREAK = 0x0a

export type TranscriptBatch = {
  text: string
  lineCount: number
  /** In characters, of what was said. */
  contentLength: number
  /** Where the next batch begins. */
  cursorEnd: number
  /** There is more than one batch can hold. */
  isFull: boolean
}

/** Takes whole lines, and cuts only one that is too long by itself. */
export async function readTranscriptSince(path: string, offset: number): Promise<TranscriptBatch> {
  const texts: string[] = []
  const batch = { lineCount: 0, contentLength: 0, cursorEnd: offset, isFull: false }
  let room = MAX_TEXT_LENGTH
  let last = ''
  for await (const line of readLines(path, offset)) {
    const record = parseRecord(line.bytes)
    if (!record && !line.isWhole) break // somebody may still be writing it
    const said = record ? writeRecord(record) : ''
    const text = said === last ? '' : said // an answer stands there as the model gave it, and once more as the user saw it
    if (text.length > room && texts.length > 0) {
      batch.isFull = true
      break
    }
    if (text) {
      last = text
      texts.push(cutText(text, room))
      room -= text.length + 1
    }
    batch.cursorEnd = line.end
    if (!record) continue
    batch.lineCount++
    batch.contentLength += contentOf(record).length
  }
  return { ...batch, text: texts.join('\n') }
}

type Line = { bytes: Buffer; end: number; isWhole: boolean }

async function* readLines(path: string, start: number): AsyncGenerator<Line> {
  let parts: Buffer[] = []
  let length = 0
  let end = start
  const keep = (part: Buffer) => {
    length += part.length
    end += part.length
    if (length <= MAX_LINE_BYTES) parts.push(part)
    else parts = []
  }
  const takeLine = (isWhole: boolean): Line => {
    const line = { bytes: Buffer.concat(parts), end, isWhole }
    parts = []
    length = 0
    return line
  }
  for await (const chunk of createReadStream(path, { start }) as AsyncIterable<Buffer>) {
    let from = 0
    for (let at = chunk.indexOf(LINE_BREAK); at !== -1; at = chunk.indexOf(LINE_BREAK, from)) {
      keep(chunk.subarray(from, at + 1))
      yield takeLine(true)
      from = at + 1
    }
    keep(chunk.subarray(from))
  }
  if (length > 0) yield takeLine(false)
}

type TranscriptRecord = Record<string, unknown>

function parseRecord(line: Buffer): TranscriptRecord | null {
  const record = parseJson(line.toString())
  return isRecord(record) ? record : null
}

/** Empty when there is nothing to read in it. */
function writeRecord(record: TranscriptRecord): string {
  const role = isText(record.role) ? record.role.toLowerCase() : ''
  const content = cutText(contentOf(record).trim(), role === 'tool' ? MAX_RESULT_LENGTH : MAX_TEXT_LENGTH)
  if (!content || !role) return ''
  const toolName = isText(record.toolName) ? record.toolName.trim() : ''
  return `${role === 'tool' ? `tool(${toolName || 'unknown'})` : role}: ${withoutSpeakers(content)}`
}

function contentOf({ content }: TranscriptRecord): string {
  return isText(content) ? content : ''
}
