/** What the user has talked about before, with whichever agent, for the agent that answers them now. */
import type { MemoryEntry } from '../../../window-bridge/memory.ts'
import { cutText } from '../../cut-text.ts'
import { toLocalDay } from '../../local-day.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import type { MemorySearchResult } from '../memory-search.ts'
import type { MemoryService } from '../memory-service.ts'
import type { AgentDescription } from './agent-description.ts'

const MIN_MESSAGE_LENGTH = 20
/** Of a pasted document the rest would only take time. */
const MAX_QUERY_LENGTH = 20_000
const MAX_KEY_LENGTH = 500
const MAX_HITS = 10
const MAX_NOTES = 5
const MAX_TOKENS = 1_500
const CHARACTERS_PER_TOKEN = 4
const CUT_MARK = '…[truncated]'
/** For a note of this moment; a month takes two thirds of it away. */
const RECENCY_BOOST = 0.15
const RECENCY_DAYS = 30
const DAY_MS = 86_400_000

type RetrievalGate =
  { ok: true } | { ok: false; reason: 'skip-env' | 'skip-not-user-chat' | 'skip-opt-out' | 'skip-short' }

export type RetrievalResult = {
  /** For the prompt; empty when there is nothing to tell. */
  block: string
  /** `ids` are the keys of the notes in the block. */
  metrics: { gateResult: RetrievalGate; count: number; tokens: number; ms: number; ids: string[] }
}

type Options = {
  userMessage: string
  /** Runs that nobody waits for in a chat are told nothing. */
  isUserChatReply: boolean
  agentId: string
  agentConfig: AgentDescription
  memoryService: MemoryService
  env: NodeJS.ProcessEnv
  log: (message: string) => void
}

/** Rejects when the search fails. */
export async function retrieveUserMemory(options: Options): Promise<RetrievalResult> {
  const { userMessage, agentId, memoryService, log } = options
  const gateResult = checkGate(options)
  if (!gateResult.ok) {
    log(`retriever: gate=${gateResult.reason} agent=${agentId}`)
    return { block: '', metrics: { gateResult, count: 0, tokens: 0, ms: 0, ids: [] } }
  }
  const startedAt = performance.now()
  const inUser = { scope: 'user', scopeId: 'user' } as const
  const hits = await memoryService.search(cutText(userMessage, MAX_QUERY_LENGTH), {
    ...inUser,
    tags: ['distill'],
    semantic: true,
    limit: MAX_HITS,
  })
  const notes = fitIntoBudget(rankByRecency(hits, memoryService.now()))
  memoryService.scheduleRecall(notes, userMessage)
  const block = buildBlock(notes)
  const ids = notes.map(({ key }) => key)
  const tokens = estimateTokens(block)
  const ms = Math.round(performance.now() - startedAt)
  const asked = cutText(redactMemorySecrets(userMessage.slice(0, 500)), 50).replace(/[\r\n]/g, ' ')
  log(
    `retriever: gate=pass agent=${agentId} q="${asked}" count=${ids.length} tokens=${tokens} ms=${ms} ids=[${ids.join(',')}]`,
  )
  return { block, metrics: { gateResult, count: ids.length, tokens, ms, ids } }
}

function checkGate({ env, isUserChatReply, agentConfig, userMessage }: Options): RetrievalGate {
  if (env.TARVIO_MEMORY_RETRIEVAL_ENABLED === 'false') return { ok: false, reason: 'skip-env' }
  if (!isUserChatReply) return { ok: false, reason: 'skip-not-user-chat' }
  if (agentConfig.retrieveUserMemory === false) return { ok: false, reason: 'skip-opt-out' }
  if (userMessage.trim().length < MIN_MESSAGE_LENGTH) return { ok: false, reason: 'skip-short' }
  return { ok: true }
}

function rankByRecency(hits: MemorySearchResult[], now: number): MemoryEntry[] {
  return hits
    .map(({ entry, rank }) => {
      const days = (now - entry.createdAt) / DAY_MS
      return { entry, score: -rank + RECENCY_BOOST * Math.exp(-days / RECENCY_DAYS) }
    })
    .sort((a, b) => b.score - a.score)
    .map(({ entry }) => entry)
}

/** A note that is too long for the rest is passed over, but the best one is cut rather than left out. */
function fitIntoBudget(entries: MemoryEntry[]): MemoryEntry[] {
  const [best] = entries
  if (best && estimateTokens(best.value) > MAX_TOKENS) {
    const length = MAX_TOKENS * CHARACTERS_PER_TOKEN - CUT_MARK.length
    return [{ ...best, value: cutText(best.value, length).trimEnd() + CUT_MARK }]
  }
  const kept: MemoryEntry[] = []
  let tokens = 0
  for (const entry of entries) {
    const more = estimateTokens(entry.value)
    if (tokens + more > MAX_TOKENS) continue
    tokens += more
    kept.push(entry)
    if (kept.length === MAX_NOTES) break
  }
  return kept
}

function buildBlock(notes: MemoryEntry[]): string {
  if (notes.length === 0) return ''
  return `## Prior context from this user
The user has discussed these topics in past conversations. You may reference them naturally if relevant.

${notes.map(writeNote).join('\n\n')}`
}

function writeNote({ key, value, updatedAt }: MemoryEntry): string {
  return `### ${cutText(key, MAX_KEY_LENGTH)} (${toLocalDay(new Date(updatedAt))})\n${value}`
}

function estimateTokens(text: string): number {
  return Math.ceil(text.length / CHARACTERS_PER_TOKEN)
}
