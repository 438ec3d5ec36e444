/** Reads the records of runs. Older ones lack some fields, and a file may have been edited: what is of another kind is left out. */
import { basename } from 'node:path'
import { appFamilyOf } from '../../../window-bridge/app-family.ts'
import type {
  CuaRunMetrics,
  CuaRunRecord,
  InteractionTraceEntry,
  RunLabels,
  TraceAction,
  TraceStep,
  TraceWindow,
} from '../../../window-bridge/automation-traces.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { inferRunAppFamily, inferRunner } from './trace-summary.ts'

/**
 * Fields of a record that must be text. One that is not listed here, such as `maxSteps`, passes
 * through `readRecord` as it was stored, unless it is read by name there.
 */
const RECORD_TEXTS = [
  ...['source', 'runner', 'appFamily', 'agentId', 'agentName', 'tabId', 'requestId', 'assistantMode'],
  ...['goal', 'parentTask', 'model', 'plannerModel', 'summary'],
]
const ENTRY_TEXTS = [
  ...['frontmostApp', 'appFamily', 'windowOwner', 'windowTitle', 'workspaceSummary', 'workspaceTaskSummary'],
  ...['workspaceTransitionKind', 'taskFlowKind', 'failureKind'],
]
const ENTRY_WINDOWS = ['primaryWindow', 'modalWindow', 'attentionWindow', 'taskOriginWindow']

type Stored = Record<string, unknown>

/** null for a file that is no record. */
export function readRecord(path: string): CuaRunRecord | null {
  const file = readJsonFile(path)
  // The stored id has to be there as a sign that this is a record, but its value is then replaced
  // by the file's name.
  if (!file.ok || !isRecord(file.value) || !isText(file.value.id) || !isNumber(file.value.createdAt)) return null
  // The picked texts come last, so a value of another kind is overwritten with undefined and the
  // `??` defaults below take effect: `"summary":{}` becomes no summary.
  const stored = { ...file.value, ...pick(file.value, RECORD_TEXTS, textOf) } as Stored & Partial<CuaRunRecord>
  // Read before the rest, since the app family may have to be inferred from the last entry.
  const interactionTrace = recordsIn(stored.interactionTrace).map(readEntry)
  return {
    ...stored,
    // Both hold also for a file that was moved or copied.
    id: basename(path, '.json'),
    path,
    createdAt: file.value.createdAt,
    source: stored.source ?? 'control_screen',
    runner: stored.runner ?? inferRunner(stored),
    appFamily: stored.appFamily ?? inferRunAppFamily({ interactionTrace }),
    ownerKind: ownerKindOf(stored),
    instruction: textOf(stored.instruction) ?? '',
    success: stored.success === true,
    steps: recordsIn(stored.steps).map(readStep),
    interactionTrace,
    metrics: readMetrics(stored.metrics) as CuaRunMetrics,
  }
}

/**
 * An agent outweighs a tab: with both `agentId` and `tabId` the owner is 'agent'. Empty ids count
 * as none. The store uses this too, when it saves a run whose labels name no owner kind.
 */
export function ownerKindOf({ ownerKind, agentId, agentName, tabId }: Partial<RunLabels>): string | undefined {
  if (ownerKind === 'agent' || agentId || agentName) return 'agent'
  return ownerKind === 'tab' || tabId ? 'tab' : undefined
}

function readEntry(stored: Stored, at: number): InteractionTraceEntry {
  const entry = {
    ...stored,
    ...pick(stored, ENTRY_TEXTS, textOf),
    ...pick(stored, ENTRY_WINDOWS, windowOf),
  } as Stored & Partial<InteractionTraceEntry>
  // A missing step number is made from the place among the entries that are objects: in `[7, {}]`
  // the object gets 1, not 2. `visibleWindows` stays undefined when no list was stored, which is
  // kept apart from an empty list.
  return {
    ...(entry as InteractionTraceEntry),
    stepNumber: numberOf(stored.stepNumber) ?? at + 1,
    appFamily: entry.appFamily ?? appFamilyOf(entry.windowOwner ?? entry.frontmostApp),
    visibleWindows: Array.isArray(stored.visibleWindows)
      ? recordsIn(stored.visibleWindows).map((window) => windowOf(window)!)
      : undefined,
    actions: readActions(stored.actions),
    changedSignals: Array.isArray(stored.changedSignals) ? stored.changedSignals.filter(isText) : [],
  }
}

function readStep(stored: Stored, at: number): TraceStep {
  return {
    ...stored,
    stepNumber: numberOf(stored.stepNumber) ?? at + 1,
    success: stored.success === true,
    error: textOf(stored.error),
    actions: readActions(stored.actions),
  }
}

/**
 * Anything but a list gives no actions. An action without a readable type stays, as 'unknown',
 * with its other fields.
 */
function readActions(stored: unknown): TraceAction[] {
  return recordsIn(stored).map((action) => ({ ...action, type: textOf(action.type) ?? 'unknown' }))
}

/**
 * `failureKinds` is an object, so the pick of numbers would turn it into undefined; it is read
 * apart and put in last. If it is missing it stays undefined, and `describeRun` then counts the
 * failures from the entries.
 */
function readMetrics(stored: unknown): Partial<CuaRunMetrics> {
  if (!isRecord(stored)) return {}
  const kinds = isRecord(stored.failureKinds)
    ? pick(stored.failureKinds, Object.keys(stored.failureKinds), numberOf)
    : undefined
  return { ...pick(stored, Object.keys(stored), numberOf), failureKinds: kinds as Record<string, number> }
}

/**
 * An object counts as a window even if neither name can be read: `{"title":{}}` gives null for
 * both.
 */
function windowOf(value: unknown): TraceWindow | undefined {
  return isRecord(value)
    ? { ownerName: textOf(value.ownerName) ?? null, title: textOf(value.title) ?? null }
    : undefined
}

const textOf = (value: unknown) => (isText(value) ? value : undefined)
const numberOf = (value: unknown) => (isNumber(value) ? value : undefined)
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])

/**
 * Gives a key for each name, also where the value is undefined. The spreads above need that to
 * overwrite what was stored.
 */
function pick(stored: Stored, names: string[], read: (value: unknown) => unknown): Stored {
  return Object.fromEntries(names.map((name) => [name, read(stored[name])]))
}
