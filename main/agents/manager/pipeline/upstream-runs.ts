/** Finished runs, as an agent that was woken by one of them may look at it. */
import { join } from 'node:path'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import { isExternalContext } from '../../../engine/index.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { parseJson } from '../../../parse-json.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { RunLedgerEntry } from './run-ledger.ts'

const SEARCHED_RUNS = 200

type TranscriptLine = { role: 'user' | 'assistant' | 'tool'; text: string; toolName?: string }

export type UpstreamRunRecord = {
  runId: string
  agentId: string
  agentName: string
  startedAt: number
  endedAt: number
  status: 'succeeded' | 'failed'
  finalReply: string | null
  transcript: TranscriptLine[]
}

export class UpstreamRuns {
  readonly #agents: LoadedAgents

  constructor(agents: LoadedAgents) {
    this.#agents = agents
  }

  getMostRecentCompletedRun(agentId: string): UpstreamRunRecord | null {
    const agent = this.#agents.get(agentId)
    const entry = agent?.ledger.list().findLast(({ status }) => ['completed', 'failed', 'blocked'].includes(status))
    return agent && entry ? adaptLedgerToUpstreamRecord(agent, entry) : null
  }

  /** `upstreamAgentId` is whose run it most likely is: the others are only searched when it isn't there. */
  getRun(runId: string, upstreamAgentId?: string): UpstreamRunRecord | null {
    const likely = upstreamAgentId ? this.#agents.get(upstreamAgentId) : undefined
    return (likely && findRun(likely, runId)) ?? this.#searchAll(runId)
  }

  #searchAll(runId: string): UpstreamRunRecord | null {
    for (const agent of this.#agents) {
      const run = findRun(agent, runId)
      if (run) return run
    }
    return null
  }

  /** Where the agent's latest work came from, so that an answer gets back to there. */
  getMostRecentExternalContext(agentId: string): ExternalContext | null {
    const agent = this.#agents.get(agentId)
    if (!agent) return null
    const entry = agent.ledger.list().findLast(({ externalContext }) => isExternalContext(externalContext))
    return entry?.externalContext ?? agent.runtime?.getCurrentRunExternalContext() ?? null
  }
}

function findRun(agent: LoadedAgent, runId: string): UpstreamRunRecord | null {
  const entry = agent.ledger.list(SEARCHED_RUNS).find((run) => run.runId === runId)
  return entry ? adaptLedgerToUpstreamRecord(agent, entry) : null
}

function adaptLedgerToUpstreamRecord({ config, agentDir }: LoadedAgent, entry: RunLedgerEntry): UpstreamRunRecord {
  const startedAt = entry.startedAt ?? entry.enqueuedAt
  const transcript = readTranscript(agentDir, startedAt, entry.finishedAt)
  const lastReply = transcript.findLast(({ role }) => role === 'assistant')?.text
  return {
    runId: entry.runId,
    agentId: config.id,
    agentName: config.name,
    startedAt,
    endedAt: entry.finishedAt,
    status: entry.status === 'completed' ? 'succeeded' : 'failed',
    finalReply: lastReply || entry.outputPreview || null,
    transcript,
  }
}

/** What was written in a span of time. Lines are in the order of their time, so the search ends before it. */
function readTranscript(agentDir: string, from: number, until: number): TranscriptLine[] {
  const lines: TranscriptLine[] = []
  try {
    for (const text of readLinesFromEnd(join(agentDir, 'transcript.jsonl'))) {
      const line = parseJson(text)
      if (!isRecord(line)) continue
      const time = typeof line.timestamp === 'string' ? Date.parse(line.timestamp) : Number(line.timestamp)
      if (time < from) break
      const { role, content, toolName } = line
      if (!(time <= until) || !isText(content)) continue
      if (role !== 'user' && role !== 'assistant' && role !== 'tool') continue
      lines.push({ role, text: content, ...(isText(toolName) && { toolName }) })
    }
  } catch {
    return [] // no transcript yet
  }
  return lines.reverse()
}
