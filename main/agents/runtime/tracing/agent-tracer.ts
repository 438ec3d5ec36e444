/**
 * Leaves a trace of every agent run, in the form and with the names of OpenTelemetry: the run is a span with events, and work
 * that it starts in the background has spans below it. Each span is a line in the file of the day on which it ended.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { appendLine } from '../../../files/append-line.ts'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import type { TraceAttributes, TraceSpan } from './trace-span.ts'

const MAX_FILE_AGE_MS = 7 * 24 * 3_600_000
const FILE_NAME = /^traces-(\d{4}-\d\d-\d\d)\.jsonl$/

type TraceRecord = {
  traceId: string
  spanId: string
  /** Absent for a run. */
  parentSpanId?: string
  name: string
  startTime: number
  endTime: number
  durationMs: number
  attributes: TraceAttributes
  events: { name: string; time: number; attributes: TraceAttributes }[]
  status: 'OK' | 'ERROR'
}

type Dependencies = {
  /** Stays the same: a run that ends after a switch of accounts writes where it began. */
  logsDir: string
  now: () => number
  log: (message: string) => void
}

export class AgentTracer {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#cleanupOldFiles()
  }

  startRun(
    agentId: string,
    agentName: string,
    model: string,
    adapterType: AgentAdapterType = 'openai_inprocess',
  ): TraceSpan {
    const span = this.#startSpan('agent_run', randomBytes(16).toString('hex'))
    span.setAttributes({
      'gen_ai.system': genAiSystemFor(adapterType),
      'gen_ai.operation.name': 'chat',
      'gen_ai.request.model': model,
      'tarvio.agent.name': agentName,
      'tarvio.agent.id': agentId,
      'tarvio.adapter.type': adapterType,
    })
    return span
  }

  #startSpan(name: string, traceId: string, parentSpanId?: string): TraceSpan {
    const { now } = this.#dependencies
    const spanId = randomBytes(8).toString('hex')
    const startTime = now()
    const attributes: TraceAttributes = {}
    const events: TraceRecord['events'] = []
    let hasEnded = false
    return {
      traceId,
      spanId,
      addEvent: (event, details) => events.push({ name: event, time: now(), attributes: flat(details) }),
      setAttributes: (more) => Object.assign(attributes, flat(more)),
      end: (status) => {
        if (hasEnded) return
        hasEnded = true
        const endTime = now()
        const times = { startTime, endTime, durationMs: endTime - startTime }
        this.#write({ traceId, spanId, parentSpanId, name, ...times, attributes, events, status })
      },
      createChildSpan: (child) => this.#startSpan(child, traceId, spanId),
    }
  }

  /** A run is not undone when its trace can't be written. */
  #write(record: TraceRecord) {
    const { logsDir, now, log } = this.#dependencies
    try {
      mkdirSync(logsDir, { recursive: true })
      appendLine(join(logsDir, `traces-${new Date(now()).toISOString().slice(0, 10)}.jsonl`), JSON.stringify(record))
    } catch (error) {
      log(`the trace of ${record.name} was not written: ${errorMessage(error)}`)
    }
  }

  #cleanupOldFiles() {
    const { logsDir, now, log } = this.#dependencies
    try {
      mkdirSync(logsDir, { recursive: true })
      for (const name of readdirSync(logsDir)) {
        const day = Date.parse(FILE_NAME.exec(name)?.[1] ?? '')
        if (day < now() - MAX_FILE_AGE_MS) rmSync(join(logsDir, name), { force: true })
      }
    } catch (error) {
      log(`old traces were not removed: ${errorMessage(error)}`)
    }
  }
}

function genAiSystemFor(adapterType: AgentAdapterType): string {
  if (adapterType === 'claude_local') return 'anthropic'
  return adapterType === 'gemini_local' ? 'google' : 'openai'
}

function flat(attributes: TraceAttributes): TraceAttributes {
  return Object.fromEntries(
    Object.entries(attributes).filter(([, value]) => ['string', 'number', 'boolean'].includes(typeof value)),
  )
}
