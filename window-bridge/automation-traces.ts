/** Records of runs in which a model drove the desktop or a browser. */
import type { AppFamily } from './app-family.ts'

/**
 * Both parts can be null on their own, so a window may be known by its owner and still have no
 * title.
 */
export type TraceWindow = { ownerName: string | null; title: string | null }
export type TaskFlow = 'handoff' | 'local'

/** What one step did, and where. */
export type InteractionTraceEntry = {
  stepNumber: number
  timestamp: number
  mode: 'browser' | 'desktop'
  frontmostApp: string | null
  appFamily: AppFamily
  /**
   * Absent, null and a value are three different cases here. An id may also be the number 0, so a
   * plain truthiness test would take a valid id for a missing one.
   */
  browserTabId?: string | number | null
  displayId?: string | number | null
  displayOrigin?: { x: number; y: number } | null
  displaySize?: { width: number; height: number } | null
  windowOwner: string | null
  windowTitle: string | null
  windowStackHash?: string
  visibleWindows?: TraceWindow[]
  workspaceSummary?: string | null
  workspaceTaskSummary?: string | null
  workspaceTransitionKind?: string | null
  primaryWindow?: TraceWindow | null
  modalWindow?: TraceWindow | null
  attentionWindow?: TraceWindow | null
  taskOriginWindow?: TraceWindow | null
  taskFlowKind?: TaskFlow | null
  actions: TraceAction[]
  /** The step has visibly changed something. */
  verified: boolean
  changedSignals: string[]
  /**
   * A free string rather than a union, like the keys of `failureKinds` in the metrics, so a
   * misspelt kind passes the type check.
   */
  failureKind?: string
}

/**
 * Only `type` is known. Every other field is `unknown` and has to be narrowed before it is used.
 */
export type TraceAction = { type: string; [field: string]: unknown }
/**
 * A run carries these beside its `InteractionTraceEntry` list. Match the two by `stepNumber`, not
 * by array position, since no type ties their lengths or order together.
 */
export type TraceStep = {
  stepNumber: number
  actions: TraceAction[]
  success: boolean
  /**
   * Separate from `success`: a step can succeed and still be unverified, or carry no verdict at
   * all.
   */
  verified?: boolean
  error?: string
}

export type CuaRunMetrics = {
  totalSteps: number
  successfulSteps: number
  failedSteps: number
  verifiedSteps: number
  unverifiedSteps: number
  browserModeSteps: number
  desktopModeSteps: number
  recoveryEvents: number
  /** From 0 to 1. */
  verificationRate: number
  /**
   * Looking up a kind that has no key gives undefined at run time, although the type says number.
   * Add to a count with `?? 0`, or the sum becomes NaN.
   */
  failureKinds: Record<string, number>
}

export type TraceSource = 'control_screen' | 'control_browser'
export type TraceRunner =
  'native_cua' | 'claude_code' | 'codex' | 'gemini_cli' | 'chrome_extension' | 'agent_browser' | 'browser_use'

/** Who ran it, and for what. */
export type RunLabels = {
  source?: TraceSource
  runner?: TraceRunner
  ownerKind?: string
  agentId?: string
  agentName?: string
  tabId?: string
  requestId?: string
  assistantMode?: string
  /**
   * The one label that must be given; a run without an agent, tab or model is still valid.
   */
  instruction: string
  goal?: string
  parentTask?: string
  model?: string
  plannerModel?: string
  maxSteps?: number
}

export type CuaRunResult = {
  success: boolean
  summary?: string
  steps: TraceStep[]
  interactionTrace: InteractionTraceEntry[]
  metrics: CuaRunMetrics
}

export type CuaRunRecord = RunLabels &
  CuaRunResult & {
    id: string
    createdAt: number
    /**
     * Optional in `RunLabels`, but the intersection makes it required, as with `runner` below.
     * Labels alone are therefore not enough to build a record.
     */
    source: TraceSource
    runner: TraceRunner
    appFamily: AppFamily
    /** Of its file. */
    path: string
  }

/**
 * `CuaTraceAnalytics` names its run counters by hand, so a kind added here gets no counter there
 * by itself.
 */
export type WorkspaceGraphKind =
  'single_window' | 'same_browser_tabs' | 'same_app_split' | 'cross_app_handoff' | 'background_drift'

/** A line of a list of runs. */
export type CuaRunSummary = Pick<
  CuaRunRecord,
  | 'id'
  | 'createdAt'
  | 'source'
  | 'runner'
  | 'appFamily'
  | 'ownerKind'
  | 'agentId'
  | 'agentName'
  | 'success'
  | 'summary'
  | 'path'
  | 'model'
  | 'assistantMode'
> & {
  /**
   * Stands in place of the full `instruction`, which is left out of the summary along with the
   * steps and the trace. Fetch the record by `id` to get them.
   */
  instructionPreview: string
  stepCount: number
  /**
   * Optional here though the metrics require it. Treat absence as unknown, not as a rate of 0.
   */
  verificationRate?: number
  recoveryEvents?: number
  /**
   * From here on, unknown values are null and the keys must be present, unlike the trace entries,
   * where many of the same fields may be absent.
   */
  frontmostApp: string | null
  displayId: string | number | null
  windowOwner: string | null
  windowTitle: string | null
  visibleWindowCount: number
  workspaceSummary: string | null
  workspaceTaskSummary: string | null
  workspaceTransitionKind: string | null
  attentionWindow: TraceWindow | null
  taskOriginWindow: TraceWindow | null
  taskFlowKind: TaskFlow | null
  workflowKey: string
  workflowLabel: string
  workspaceJourneySummary: string | null
  workspaceJourneyHopCount: number
  handoffCount: number
  returnedToOrigin: boolean
  stalledInHandoff: boolean
  offOriginSegmentCount: number
  maxOffOriginSpan: number
  returnLoopCount: number
  workspaceGraphKind: WorkspaceGraphKind
  workspaceGraphSummary: string | null
  workspaceUniqueAppCount: number
  workspaceUniqueWindowCount: number
  workspaceUniqueBrowserTabCount: number
  workspaceBackgroundApps: string[]
}

export type TopCount = { label: string; count: number }
/**
 * To combine runners, weight their rates by `runs`: 10 runs at a success rate of 0.9 and 30 at 0.5
 * make 24 of 40, which is 0.6 and not 0.7.
 */
export type RunnerTotals = {
  runner: TraceRunner
  runs: number
  successRate: number
  avgVerificationRate: number
  recoveryEvents: number
}
/** What an agent has done with the desktop and with browsers. */
export type AgentAutomationSummary = Pick<
  CuaTraceAnalytics,
  | 'totalRuns'
  | 'avgVerificationRate'
  | 'handoffRuns'
  | 'stalledHandoffRuns'
  | 'sameBrowserTabRuns'
  | 'sameAppSplitRuns'
  | 'backgroundDriftRuns'
  | 'returnLoopRuns'
  | 'deepBackgroundRuns'
> & {
  /**
   * Not among the picked fields, because the analytics hold only `successfulRuns` and `totalRuns`.
   * Deriving it needs a case for no runs, as 0 / 0 is NaN.
   */
  successRate: number
  recoveryEvents: number
  topFailureKind?: string
}
/**
 * `AgentAutomationSummary` picks fields from here by name and travels in every agent row that has
 * one, so renaming a picked field reaches the agent list too.
 */
export type CuaTraceAnalytics = {
  totalRuns: number
  successfulRuns: number
  avgVerificationRate: number
  totalRecoveryEvents: number
  multiHopRuns: number
  handoffRuns: number
  returnedToOriginRuns: number
  stalledHandoffRuns: number
  sameBrowserTabRuns: number
  sameAppSplitRuns: number
  backgroundDriftRuns: number
  returnLoopRuns: number
  deepBackgroundRuns: number
  topWorkflowFamilies: TopCount[]
  topFailureKinds: TopCount[]
  topAppFamilies: TopCount[]
  topRunners: TopCount[]
  runnerBreakdown: RunnerTotals[]
  topAgents: TopCount[]
  topHotspots: TopCount[]
  topWorkspaceGraphs: TopCount[]
}

/**
 * Each `limit` may be omitted. A single record can come back as null, so a page must be ready for
 * an id from a list that no longer leads to a run.
 */
export type AutomationTraceRequests = {
  'dori:list-cua-traces': (limit?: number) => CuaRunSummary[]
  'dori:get-agent-cua-traces': (agentId: string, limit?: number) => CuaRunSummary[]
  'dori:get-agent-cua-trace-analytics': (agentId: string, limit?: number) => CuaTraceAnalytics
  'dori:get-cua-trace': (id: string) => CuaRunRecord | null
  'dori:get-cua-trace-analytics': (limit?: number) => CuaTraceAnalytics
}
