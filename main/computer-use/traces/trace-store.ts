/** The runs of the mounted account, each in a file. A record never changes, so what the lists tell of it is worked out once. */
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { appFamilyOf } from '../../../window-bridge/app-family.ts'
import type {
  CuaRunRecord,
  CuaRunResult,
  CuaRunSummary,
  CuaTraceAnalytics,
  RunLabels,
} from '../../../window-bridge/automation-traces.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { computeTraceAnalytics } from './trace-analytics.ts'
import { describeRun, inferRunAppFamily, inferRunner, type RunFacts } from './trace-summary.ts'

const ENDING = '.json'

type Dependencies = { locateFolder: () => string; now: () => number; log: (message: string) => void }
/** Without facts: it could not be read. */
type KnownFile = { stamp: string; facts: RunFacts | undefined }

export class CuaTraceStore {
  readonly #dependencies: Dependencies
  /** By path. */
  #known = new Map<string, KnownFile>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  save(result: CuaRunResult, labels: RunLabels): { id: string; path: string } {
    const createdAt = this.#dependencies.now()
    const random = Array.from(randomBytes(6), (byte) => (byte % 36).toString(36)).join('')
    const id = `cua-${createdAt}-${random}`
    const path = join(this.#dependencies.locateFolder(), id + ENDING)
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
      steps: result.steps,
      interactionTrace: result.interactionTrace,
      metrics: result.metrics,
    }
    writeFileAtomically(path, JSON.stringify(record, null, 2), 0o600)
    return { id, path }
  }

  read(id: string): CuaRunRecord | null {
    return isFileName(id) ? readRecord(join(this.#dependencies.locateFolder(), id + ENDING)) : null
  }

  /** Newest first. */
  list(limit = 50): CuaRunSummary[] {
    return newestOf(this.#allFacts(), limit)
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

  /** Whether a file is one of the account's records. */
  holds(path: string): boolean {
    return readableNames(this.#dependencies.locateFolder()).some(
      (name) => join(this.#dependencies.locateFolder(), name) === path,
    )
  }

  #factsOf(agentId: string): RunFacts[] {
    return this.#allFacts().filter(({ summary }) => summary.agentId === agentId)
  }

  #allFacts(): RunFacts[] {
    const folder = this.#dependencies.locateFolder()
    const known = new Map<string, KnownFile>()
    for (const name of readableNames(folder)) {
      const path = join(folder, name)
      const file = statSync(path, { throwIfNoEntry: false })
      if (!file) continue
      const stamp = `${file.size} ${file.mtimeMs}`
      const earlier = this.#known.get(path)
      known.set(path, earlier?.stamp === stamp ? earlier : { stamp, facts: this.#describe(path) })
    }
    this.#known = known
    return Array.from(known.values()).flatMap(({ facts }) => facts ?? [])
  }

  #describe(path: string): RunFacts | undefined {
    const record = readRecord(path)
    if (record) return describeRun(record)
    this.#dependencies.log(`[traces] ${path} cannot be read and is left out`)
  }
}

function readableNames(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(ENDING)) : []
}

function newestOf(facts: RunFacts[], limit: number): CuaRunSummary[] {
  const summaries = facts.map(({ summary }) => summary)
  return summaries.sort((one, other) => other.createdAt - one.createdAt).slice(0, limit)
}

function ownerKindOf({ ownerKind, agentId, agentName, tabId }: Partial<RunLabels>): string | undefined {
  if (ownerKind === 'agent' || agentId || agentName) return 'agent'
  return ownerKind === 'tab' || tabId ? 'tab' : undefined
}

/** Older records lack some fields, and a file may have been edited. */
function readRecord(path: string): CuaRunRecord | null {
  const file = readJsonFile(path)
  if (!file.ok || !isRecord(file.value) || !isText(file.value.id) || !isNumber(file.value.createdAt)) return null
  const stored = file.value as CuaRunRecord & Record<string, unknown>
  const entries = listOfRecords(stored.interactionTrace) as CuaRunRecord['interactionTrace']
  const interactionTrace = entries.map(({ visibleWindows, ...entry }) => ({
    ...entry,
    appFamily: entry.appFamily ?? appFamilyOf(entry.windowOwner ?? entry.frontmostApp),
    ...(Array.isArray(visibleWindows) && { visibleWindows }),
    actions: listOfRecords(entry.actions) as CuaRunRecord['interactionTrace'][number]['actions'],
    changedSignals: Array.isArray(entry.changedSignals) ? entry.changedSignals.filter(isText) : [],
  }))
  const steps = listOfRecords(stored.steps).map((step) => ({ ...step, actions: listOfRecords(step.actions) }))
  return {
    ...stored,
    source: stored.source ?? 'control_screen',
    runner: stored.runner ?? inferRunner(stored),
    appFamily: stored.appFamily ?? inferRunAppFamily({ interactionTrace }),
    ownerKind: ownerKindOf(stored),
    agentId: isText(stored.agentId) ? stored.agentId : undefined,
    agentName: isText(stored.agentName) ? stored.agentName : undefined,
    path: stored.path ?? path,
    steps: steps as CuaRunRecord['steps'],
    interactionTrace,
  }
}

function listOfRecords(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
