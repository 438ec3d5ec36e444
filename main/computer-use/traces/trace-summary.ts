/** What the lists and the figures tell of a run. */
import { appFamilyOf } from '../../../window-bridge/app-family.ts'
import type {
  CuaRunRecord,
  CuaRunSummary,
  InteractionTraceEntry,
  TraceRunner,
} from '../../../window-bridge/automation-traces.ts'
import { type CuaTraceJourney, deriveCuaTraceJourney } from '../../../window-bridge/trace-journey.ts'
import { countFailureKinds } from './run-metrics.ts'

/**
 * Counted in characters of the instruction; the record itself keeps the whole text.
 */
const PREVIEW_LENGTH = 140

/** What is kept of each record's file. */
export type RunFacts = { summary: CuaRunSummary; failureKinds: Record<string, number> }

/**
 * The order decides. A known model name outweighs the source, so a 'claude' model with the source
 * `control_browser` gives 'claude_code'. The source counts only when no earlier name fits; what is
 * left is 'native_cua'.
 */
export function inferRunner({ model, source }: Partial<Pick<CuaRunRecord, 'model' | 'source'>>): TraceRunner {
  const name = (model ?? '').toLowerCase()
  if (name.includes('claude')) return 'claude_code'
  if (name.includes('codex')) return 'codex'
  if (name.includes('gemini')) return 'gemini_cli'
  if (/chrome-extension|tarvio-extension/.test(name)) return 'chrome_extension'
  return name.includes('browser-use') || source === 'control_browser' ? 'browser_use' : 'native_cua'
}

/**
 * Goes by where the run ended: the window owner of the last entry, or else its frontmost app.
 * Without entries `appFamilyOf` is given undefined.
 */
export function inferRunAppFamily({ interactionTrace }: Pick<CuaRunRecord, 'interactionTrace'>) {
  const last = interactionTrace.at(-1)
  return appFamilyOf(last?.windowOwner ?? last?.frontmostApp)
}

/** The last that tells where the work came from. */
function lastFlowEntry({ interactionTrace }: CuaRunRecord): InteractionTraceEntry | undefined {
  // This may be an earlier entry than the last of the run, so it can still tell the origin when
  // the last entry is silent about it.
  return interactionTrace.findLast(({ taskFlowKind, taskOriginWindow }) => taskFlowKind || taskOriginWindow?.ownerName)
}

export function describeRun(record: CuaRunRecord): RunFacts {
  const { interactionTrace, metrics, steps } = record
  // Most window facts below are taken from this entry and show how the run ended. In a run without
  // entries they are null, and the count of visible windows is 0.
  const last = interactionTrace.at(-1)
  // Fills in the origin and the flow kind where the last entry has none.
  const flow = lastFlowEntry(record)
  const journey = deriveCuaTraceJourney(interactionTrace)
  const family = describeRunRelationship(record, journey, flow)
  const { id, createdAt, source, runner, appFamily, success, path } = record
  const { ownerKind, agentId, agentName, summary, model, assistantMode } = record
  // Stored failure kinds are taken as they are; for a record without them they are counted from
  // the entries. A missing verification rate stays undefined here, so that `averageRate` can leave
  // the run out instead of counting it as 0.
  return {
    failureKinds: metrics?.failureKinds ?? countFailureKinds(interactionTrace),
    summary: {
      ...{ id, createdAt, source, runner, appFamily, ownerKind, agentId, agentName, success, summary },
      instructionPreview: (record.instruction ?? '').slice(0, PREVIEW_LENGTH),
      ...{ path, model, assistantMode },
      stepCount: steps.length,
      verificationRate: metrics?.verificationRate,
      recoveryEvents: metrics?.recoveryEvents,
      frontmostApp: last?.frontmostApp ?? null,
      displayId: last?.displayId ?? null,
      windowOwner: last?.windowOwner ?? null,
      windowTitle: last?.windowTitle ?? null,
      visibleWindowCount: last?.visibleWindows?.length ?? 0,
      workspaceSummary: last?.workspaceSummary ?? null,
      workspaceTaskSummary: last?.workspaceTaskSummary ?? null,
      workspaceTransitionKind: last?.workspaceTransitionKind ?? null,
      attentionWindow: last?.attentionWindow ?? null,
      taskOriginWindow: last?.taskOriginWindow ?? flow?.taskOriginWindow ?? null,
      taskFlowKind: last?.taskFlowKind ?? flow?.taskFlowKind ?? null,
      workflowKey: family.key,
      workflowLabel: family.label,
      workspaceJourneySummary: journey.summary,
      workspaceJourneyHopCount: journey.hopCount,
      handoffCount: journey.handoffCount,
      returnedToOrigin: journey.returnedToOrigin,
      stalledInHandoff: journey.stalledInHandoff,
      offOriginSegmentCount: journey.offOriginSegmentCount,
      maxOffOriginSpan: journey.maxOffOriginSpan,
      returnLoopCount: journey.returnLoopCount,
      workspaceGraphKind: journey.graphKind,
      workspaceGraphSummary: journey.graphSummary,
      workspaceUniqueAppCount: journey.uniqueAppCount,
      workspaceUniqueWindowCount: journey.uniqueWindowCount,
      workspaceUniqueBrowserTabCount: journey.uniqueBrowserTabCount,
      workspaceBackgroundApps: journey.backgroundApps,
    },
  }
}

/** Runs that did the same kind of thing have the same key. */
function describeRunRelationship(
  { source, runner, appFamily, interactionTrace }: CuaRunRecord,
  { handoffCount, graphKind }: CuaTraceJourney,
  flowEntry: InteractionTraceEntry | undefined,
): { key: string; label: string } {
  // The window that had the attention comes before the window owner and the frontmost app. With
  // `||` an empty name is passed over like a missing one.
  const appOf = (entry: InteractionTraceEntry | undefined) =>
    entry?.attentionWindow?.ownerName || entry?.windowOwner || entry?.frontmostApp
  // A flow kind that was recorded wins. Without one, a single handoff in the journey makes the run
  // a 'handoff'.
  const flow = flowEntry?.taskFlowKind ?? (handoffCount > 0 ? 'handoff' : 'local')
  // The start is the recorded origin, or else the app of the first entry. The app family is the
  // last resort, so runs without entries get a key too.
  const from = flowEntry?.taskOriginWindow?.ownerName || appOf(interactionTrace[0]) || appFamily
  const to = appOf(interactionTrace.at(-1)) || from
  // The key also holds source and runner, which the label omits, so runs with different keys can
  // share a label, and the analytics count by label. A local run that stays in 'Notes', with
  // family 'editor' and graph kind 'same_app_split', is labelled 'Notes · editor · same app
  // split'.
  return {
    key: [source, runner, appFamily, flow, `${from}->${to}`, graphKind].join('|'),
    label: [
      from === to ? from : `${from} -> ${to}`,
      flow === 'handoff' ? 'handoff' : appFamily,
      graphKind.replaceAll('_', ' '),
    ].join(' · '),
  }
}
