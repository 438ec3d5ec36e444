/**
 * Turns what is new in the transcript of one agent into a short note of the user's memories. The transcript is only read.
 * Beside it stand how far that went and a lock, whose time says when it last succeeded.
 */
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import type { MemoryService } from '../memory-service.ts'
import { WorkLock } from '../work-lock.ts'
import { type DistilledNote, parseDistillReply } from './distill-reply.ts'
import { DISTILLER_PROMPT } from './distiller-prompt.ts'
import type { DistillModelClient } from './model-client.ts'
import { readTranscriptSince, type TranscriptBatch } from './transcript-batch.ts'
import { TranscriptCursor } from './transcript-cursor.ts'

const COOLDOWN_MS = 600_000
const MIN_LINES = 3
const MIN_CHARACTERS = 200
/**
 * Longer text that led to nothing is not offered again with what follows: of an agent that looks for work day and night and
 * finds none, all would be paid for again at each look.
 */
const MAX_REREAD_CHARACTERS = 4_000

export type DistillResult =
  | { status: 'distilled'; key: string }
  | { status: 'skipped-gate' | 'skipped-lock' | 'skipped-empty' }
  | { status: 'failed'; error: string }

type Conversation = {
  agentId: string
  agentDir: string
  model: DistillModelClient
  /** Asked once there is something to learn. */
  findMemories: () => MemoryService
  now: () => number
  bypassCooldown: boolean
}

export async function distillConversation(conversation: Conversation): Promise<DistillResult> {
  const { agentDir, now, bypassCooldown } = conversation
  const lock = new WorkLock(join(agentDir, '.distill-lock'))
  const sinceLast = Math.abs(now() - lock.readLastDoneAt()) // the clock may have been wrong
  if (sinceLast < COOLDOWN_MS && !bypassCooldown) return { status: 'skipped-gate' }
  const { size } = statSync(transcriptOf(agentDir))
  const start = new TranscriptCursor(agentDir).findStart(size)
  if (start === null) return { status: 'skipped-gate' }
  if (!lock.tryAcquire()) return { status: 'skipped-lock' }

  let result: DistillResult
  try {
    result = await distillNews(conversation, start, size)
  } catch (error) {
    result = { status: 'failed', error: errorMessage(error) }
  }
  if (result.status === 'distilled') lock.release()
  else lock.rollBack()
  return result
}

async function distillNews(conversation: Conversation, start: number, size: number): Promise<DistillResult> {
  const { agentDir, model, findMemories } = conversation
  const cursor = new TranscriptCursor(agentDir)
  const batch = await readTranscriptSince(transcriptOf(agentDir), start)
  if (!isWorthReading(batch)) {
    cursor.wait(size, start)
    return { status: 'skipped-gate' }
  }

  const memories = findMemories()
  memories.assertUsable('user', 'user')
  let reply: string
  try {
    reply = await model.complete(writePrompt(batch.text), memories.closing)
  } catch (error) {
    return { status: 'failed', error: `llm: ${errorMessage(error)}` }
  }
  // Of an agent that was deleted meanwhile, nothing is to remain.
  if (!existsSync(transcriptOf(agentDir))) return { status: 'failed', error: 'the transcript is gone' }
  const note = parseDistillReply(reply)
  if (!note) {
    // No new line would ever change a full batch, so the next look passes over it.
    const isOver = batch.isFull || batch.text.length > MAX_REREAD_CHARACTERS
    cursor.wait(size, isOver ? batch.cursorEnd : start)
    return { status: 'skipped-empty' }
  }
  try {
    const key = storeNote(memories, note, conversation)
    cursor.advance(batch.cursorEnd)
    return { status: 'distilled', key }
  } catch (error) {
    return { status: 'failed', error: `memory: ${errorMessage(error)}` }
  }
}

function transcriptOf(agentDir: string): string {
  return join(agentDir, 'transcript.jsonl')
}

function isWorthReading({ text, lineCount, contentLength, isFull }: TranscriptBatch): boolean {
  return text !== '' && (isFull || (lineCount >= MIN_LINES && contentLength >= MIN_CHARACTERS))
}

function writePrompt(transcript: string): string {
  const text = withoutClosingTag('conversation', redactMemorySecrets(transcript))
  return `${DISTILLER_PROMPT}<conversation>\n${text}\n</conversation>\n\nJSON output:\n`
}

/** Answers the key of the note. */
function storeNote(memories: MemoryService, { title, summary }: DistilledNote, { agentId, now }: Conversation): string {
  const key = `conversation:${agentId}:${new Date(now()).toISOString()}`
  const tags = ['distill', 'conversation', `agent:${agentId}`]
  memories.set('user', 'user', key, `${title}\n\n${summary}`, { createdBy: 'distiller', tags })
  return key
}
