/**
 * Turns what is new in the transcript of one agent into a short note of the user's memories. The transcript is only read.
 * Beside it stand how far that went and a lock, whose time says when it last succeeded.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { MemoryService } from '../memory-service.ts'
import { redactMemorySecrets } from '../notes/redact-secrets.ts'
import { WorkLock } from '../work-lock.ts'
import { parseDistillReply } from './distill-reply.ts'
import { DISTILLER_PROMPT } from './distiller-prompt.ts'
import type { DistillModelClient } from './model-client.ts'
import { readTranscriptSince, type TranscriptBatch } from './transcript-batch.ts'

const COOLDOWN_MS = 600_000
const MIN_LINES = 3
const MIN_CHARACTERS = 200

export type DistillResult =
  | { status: 'distilled'; key: string }
  | { status: 'skipped-gate' | 'skipped-lock' | 'skipped-empty' }
  | { status: 'failed'; error: string }

type Dependencies = {
  agentId: string
  agentDir: string
  model: DistillModelClient
  /** Asked once there is something to learn. */
  findMemories: () => MemoryService
  now: () => number
}

export class TranscriptDistiller {
  readonly #dependencies: Dependencies
  readonly #transcript: string
  readonly #cursor: string
  readonly #lock: WorkLock
  /** What led to nothing would do so again, and may have been paid for: it waits until the transcript has another size. */
  #fruitlessSize: number | null = null
  /** Beyond the cursor when a whole batch led to nothing: no new line would ever change that batch. */
  #resumeAt = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const { agentDir } = dependencies
    this.#transcript = join(agentDir, 'transcript.jsonl')
    this.#cursor = join(agentDir, '.distill-cursor')
    this.#lock = new WorkLock(join(agentDir, '.distill-lock'))
  }

  async distill({ bypassCooldown = false } = {}): Promise<DistillResult> {
    const size = statSync(this.#transcript, { throwIfNoEntry: false })?.size
    const sinceLast = Math.abs(this.#dependencies.now() - this.#lock.readLastDoneAt()) // the clock may have been wrong
    const isTooEarly = !bypassCooldown && sinceLast < COOLDOWN_MS
    if (!size || size === this.#fruitlessSize || isTooEarly) return { status: 'skipped-gate' }
    if (!this.#lock.tryAcquire()) return { status: 'skipped-lock' }

    let result: DistillResult
    try {
      result = await this.#distillNews(size)
    } catch (error) {
      result = { status: 'failed', error: errorMessage(error) }
    }
    if (result.status === 'distilled') this.#lock.release()
    else this.#lock.rollBack()
    return result
  }

  async #distillNews(size: number): Promise<DistillResult> {
    const start = Math.max(this.#readCursor(), this.#resumeAt)
    const batch = await readTranscriptSince(this.#transcript, start > size ? 0 : start)
    if (!isWorthReading(batch)) {
      this.#fruitlessSize = size
      return { status: 'skipped-gate' }
    }

    const memories = this.#dependencies.findMemories()
    const text = withoutClosingTag('conversation', redactMemorySecrets(batch.text))
    const prompt = `${DISTILLER_PROMPT}<conversation>\n${text}\n</conversation>\n\nJSON output:\n`
    let reply: string
    try {
      reply = await this.#dependencies.model.complete(prompt, memories.closing)
    } catch (error) {
      return { status: 'failed', error: `llm: ${errorMessage(error)}` }
    }
    const note = parseDistillReply(reply)
    if (!note) {
      this.#fruitlessSize = size
      if (batch.isFull) this.#resumeAt = batch.cursorEnd
      return { status: 'skipped-empty' }
    }
    return this.#write(memories, `${note.title}\n\n${note.summary}`, batch.cursorEnd)
  }

  #write(memories: MemoryService, value: string, cursorEnd: number): DistillResult {
    const { agentId, now } = this.#dependencies
    // Of an agent that was deleted meanwhile, nothing is to remain.
    if (!existsSync(this.#transcript)) return { status: 'failed', error: 'the transcript is gone' }
    const key = `conversation:${agentId}:${new Date(now()).toISOString()}`
    try {
      const tags = ['distill', 'conversation', `agent:${agentId}`]
      memories.set('user', 'user', key, value, { createdBy: 'distiller', tags })
    } catch (error) {
      return { status: 'failed', error: `memory: ${errorMessage(error)}` }
    }
    writeFileAtomically(this.#cursor, String(cursorEnd))
    this.#resumeAt = 0
    return { status: 'distilled', key }
  }

  #readCursor(): number {
    try {
      const text = readFileSync(this.#cursor, 'utf8').trim()
      return /^\d{1,15}$/.test(text) ? Number(text) : 0
    } catch {
      return 0
    }
  }
}

function isWorthReading({ text, lineCount, contentLength, isFull }: TranscriptBatch): boolean {
  return text !== '' && (isFull || (lineCount >= MIN_LINES && contentLength >= MIN_CHARACTERS))
}
