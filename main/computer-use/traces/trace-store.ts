/** The runs of the mounted account, each in a file. A record never changes, so what the lists tell of it is worked out once. */
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type {
  AgentAutomationSummary,
  CuaRunRecord,
  CuaRunResult,
  CuaRunSummary,
  CuaTraceAnalytics,
  RunLabels,
  TraceStep,
} from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { ownerKindOf, readRecord } from './stored-records.ts'
import { computeTraceAnalytics, summarizeAutomation } from './trace-analytics.ts'
import { describeRun, inferRunAppFamily, inferRunner, type RunFacts } from './trace-summary.ts'

const ENDING = '.json'
const SLICE_MS = 20

type Dependencies = { locateFolder: () => string; now: () => number; log: (message: string) => void }
/** `stamp`: the time of the folder whose runs are summed up. */
type AutomationTotals = { folder: string; stamp: string; summaries: ReadonlyMap<string, AgentAutomationSummary> }
/** Without facts: it could not be read. */
type KnownFile = { stamp: string; facts: RunFacts | undefined }

export class CuaTraceStore {
  readonly #dependencies: Dependencies
  /** By path. */
  readonly #known = new Map<string, KnownFile>()
  #byAgent: AutomationTotals = { folder: '', stamp: '', summaries: new Map() }

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Of the account that is signed in now. When a run ends that was begun here, it may be another one. */
  get folder(): string {
    return this.#dependencies.locateFolder()
  }

  save(result: CuaRunResult, labels: RunLabels, folder = this.folder): { id: string; path: string } {
    const createdAt = this.#dependencies.now()
    const random = Array.from(randomBytes(6), (byte) => (byte % 36).toString(36)).join('')
    const id = `cua-${createdAt}-${random}`
    const path = join(folder, id + ENDING)
    const record: CuaRunRecord = {
      id,
      createdAt,
      source: labels.source ?? 'control_screen',
      runner: labels.runner ?? inferRunner(labels),
      appFamily: inferRunAppFamily(result),
      ownerKind: labels.ownerKind ?? ownerKindOf(labels),
      agentId: labels.agentId,
      agentName: labels.agentName,
      path,
      tabId: labels.tabId,
      requestId: labels.requestId,
      assistantMode: labels.assistantMode,
      instruction: labels.instruction,
      goal: labels.goal,
      parentTask: labels.parentTask,
      model: labels.model,
      plannerModel: labels.plannerModel,
      maxSteps: labels.maxSteps,
      success: result.success,
      summary: result.summary,
      steps: result.steps.map(withoutPicture),
      interactionTrace: result.interactionTrace,
      metrics: result.metrics,
    }
    writeFileAtomically(path, JSON.stringify(record, null, 2), 0o600)
    this.#byAgent.stamp = '' // the folder's time may be the same as before
    return { id, path }
  }

  read(id: string): CuaRunRecord | null {
    return isFileName(id) ? readRecord(join(this.folder, id + ENDING)) : null
  }

  /** Newest first. Names tell when a run was, so of thousands only the newest are opened. */
  list(limit = 50): CuaRunSummary[] {
    const files = readableNames(this.folder).map((name) => ({ name, time: timeInName(name) }))
    const facts = this.#factsIn(files.filter(({ time }) => time === 0).map(({ name }) => name))
    const enough = facts.length + limit
    for (const { name } of files.filter(({ time }) => time > 0).sort((one, other) => other.time - one.time)) {
      if (facts.length >= enough) break
      facts.push(...this.#factsIn([name]))
    }
    return newestOf(facts, limit)
  }

  listByAgent(agentId: string, limit = 25): CuaRunSummary[] {
    return agentId ? newestOf(this.#factsOf(agentId), limit) : []
  }

  analytics(limit = 5): CuaTraceAnalytics {
    return computeTraceAnalytics(this.#allFacts(), limit)
  }

  analyticsByAgent(agentId: string, limit = 5): CuaTraceAnalytics {
    return computeTraceAnalytics(agentId ? this.#factsOf(agentId) : [], limit)
  }

  /** Asked for with every change of an agent, so the answer stays the same until there is another run. */
  automationSummaryByAgent(): ReadonlyMap<string, AgentAutomationSummary> {
    const { folder } = this
    const { log } = this.#dependencies
    const stamp = String(statSync(folder, { throwIfNoEntry: false })?.mtimeMs)
    const known = this.#byAgent
    if (known.folder !== folder || known.stamp !== stamp) {
      this.#byAgent = { folder, stamp, summaries: known.folder === folder ? known.summaries : new Map() }
      this.#sumUp(this.#byAgent).catch((error) => log(`[traces] not summed up: ${errorMessage(error)}`))
    }
    return this.#byAgent.summaries
  }

  /** At once, unless thousands of runs are to be read: then the app goes on meanwhile. */
  async #sumUp(target: AutomationTotals) {
    const facts: RunFacts[] = []
    let sliceEnd = performance.now() + SLICE_MS
    for (const name of readableNames(target.folder)) {
      facts.push(...this.#factsIn([name]))
      if (performance.now() < sliceEnd) continue
      await nextTurn()
      if (this.#byAgent !== target) return
      sliceEnd = performance.now() + SLICE_MS
    }
    target.summaries = summarizeAutomation(facts)
  }

  /** Whether a file is one of the account's records. */
  holds(path: string): boolean {
    return readableNames(this.folder).some((name) => join(this.folder, name) === path)
  }

  #factsOf(agentId: string): RunFacts[] {
    return this.#allFacts().filter(({ summary }) => summary.agentId === agentId)
  }

  #allFacts(): RunFacts[] {
    return this.#factsIn(readableNames(this.folder))
  }

  #factsIn(names: string[]): RunFacts[] {
    return names.flatMap((name) => {
      const path = join(this.folder, name)
      const file = statSync(path, { throwIfNoEntry: false })
      if (!file) return []
      const stamp = `${file.size} ${file.mtimeMs}`
      let known = this.#known.get(path)
      if (known?.stamp !== stamp) {
        known = { stamp, facts: this.#describe(path) }
        this.#known.set(path, known)
      }
      return known.facts ?? []
    })
  }

  #describe(path: string): RunFacts | undefined {
    const record = readRecord(path)
    if (record) return describeRun(record)
    this.#dependencies.log(`[traces] ${path} cannot be read and is left out`)
  }
}

/** What was on the user's screen is nobody's business later. */
function withoutPicture({ screenshot: _, ...step }: TraceStep & { screenshot?: string }): TraceStep {
  return step
}

function readableNames(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(ENDING)) : []
}

/** In milliseconds; 0 for a file that somebody has named otherwise. */
function timeInName(name: string): number {
  return Number(/^cua-(\d+)-/.exec(name)?.[1] ?? 0)
}

function newestOf(facts: RunFacts[], limit: number): CuaRunSummary[] {
  const summaries = facts.map(({ summary }) => summary)
  return summaries.sort((one, other) => other.createdAt - one.createdAt).slice(0, limit)
}
