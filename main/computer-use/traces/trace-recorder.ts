/** Turns what a coding CLI reports of a run into steps. */
import { appFamilyOf } from '../../../window-bridge/app-family.ts'
import type {
  CuaRunResult,
  InteractionTraceEntry,
  TraceAction,
  TraceStep,
} from '../../../window-bridge/automation-traces.ts'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { AutomationTraceRequest } from './automation-traces.ts'
import { classifyCuaFailure } from './failure-kinds.ts'
import { summarizeCuaMetrics } from './run-metrics.ts'
import { describeRunWorkspace, type RunWorkspace } from './run-workspace.ts'

const RESULT_SHOWN = 500
/**
 * Limits what goes into `windowStackHash`; the entry's `visibleWindows` holds the full list.
 */
const WINDOWS_NAMED = 5
/**
 * Stands in for the app and the window owner when a browser run's request doesn't name them.
 */
const USUAL_BROWSER = 'Google Chrome'
/**
 * Compared with the whole tool name in lower case. When such a tool succeeds, its step is a
 * success but not verified, since it has changed nothing that could be confirmed.
 */
const READING_TOOLS = [
  'read',
  'ls',
  'glob',
  'grep',
  'search',
  'webfetch',
  'browser_read',
  'browser_elements',
  'list_displays',
  'list_windows',
  'request_screenshot',
  'cursor_position',
  'zoom_region',
]

/** Their texts may be passwords: nobody tells in which field they end. */
const TYPING_TOOL = /(^|_)(type|fill|batch)$/
/** Also in the results of several steps, which come as JSON. */
const TYPED_TEXT = /Typed \\*".{0,1000}?"(?:\.\.\.)?(?= (?:into|—) )/gs

type PendingTool = { toolName: string; toolId: string; inputPreview?: string }
type Outcome = { success: boolean; verified: boolean; error?: string; failureKind?: string }

export class SessionAutomationTraceRecorder {
  readonly #request: AutomationTraceRequest
  readonly #workspace: RunWorkspace
  /** By the place of their call in the answer. */
  readonly #pending = new Map<number, PendingTool>()
  /**
   * `#add` puts one item into both lists, so the entry and the step at the same place belong
   * together and share their number.
   */
  readonly #steps: TraceStep[] = []
  readonly #entries: InteractionTraceEntry[] = []
  /**
   * The answer so far, used as the summary when `buildResult` is given a blank one.
   */
  #text = ''
  #error: string | undefined

  constructor(request: AutomationTraceRequest) {
    this.#request = request
    const { windowOwner, windowTitle, visibleWindows } = request
    const [front] = visibleWindows ?? []
    // Owner and title fall back separately: first to what the request names, then to the first
    // visible window, then to null.
    const active = { ownerName: windowOwner ?? front?.ownerName ?? null, title: windowTitle ?? front?.title ?? null }
    this.#workspace = describeRunWorkspace(active, visibleWindows ?? [])
  }

  /** While there is no step to keep. */
  get isEmpty(): boolean {
    // Calls that are still open count as soon as there is an error, because `buildResult` will
    // turn them into failed steps.
    return this.#steps.length === 0 && (this.#error === undefined || this.#pending.size === 0)
  }

  record(event: NormalizedEvent): void {
    switch (event.type) {
      case 'text_chunk':
        this.#text += event.text
        break
      case 'tool_call':
        this.#pending.set(event.index, { toolName: event.toolName, toolId: event.toolId })
        break
      case 'tool_call_update': {
        // An update names the tool by its id and not by its index, hence the search. Each update
        // replaces the preview, so the last one stays.
        const tool = this.#pending.values().find(({ toolId }) => toolId === event.toolId)
        if (tool) tool.inputPreview = event.partialInput
        break
      }
      case 'tool_call_complete': {
        const tool = this.#pending.get(event.index)
        // Taken out at once, so a second completion with this index makes no further step and the
        // index can be used again. A completion without a known call is ignored.
        this.#pending.delete(event.index)
        if (!tool) break
        const readOnly = READING_TOOLS.includes(tool.toolName.toLowerCase())
        // The typed text goes first and the cut comes second. The other way round, the cut could
        // take away the closing quote that the pattern needs and leave the beginning of the text.
        // `Typed "abc" into x` becomes `Typed into x`.
        const resultPreview = (event.result ?? '').replace(TYPED_TEXT, 'Typed').slice(0, RESULT_SHOWN)
        const action = { ...actionOf(tool), resultPreview, readOnly }
        // A command may end so because nothing was found.
        if (event.hasFailed && tool.toolName !== 'Bash')
          this.#addFailure(action, resultPreview || 'The tool has failed.')
        else this.#add(action, { success: true, verified: !readOnly })
        break
      }
      case 'error':
        // A later error replaces an earlier one. Steps already added keep their outcome, but the
        // run as a whole is then no success.
        this.#error = event.message
        break
    }
  }

  /** Once, at the end of the run. `summary` is its answer or its error. */
  buildResult(summary: string): CuaRunResult {
    const error = this.#error
    // What was still open is told as failed with the run's error. Without an error, open calls are
    // dropped and leave no step.
    if (error !== undefined) for (const tool of this.#pending.values()) this.#addFailure(actionOf(tool), error)
    this.#pending.clear()
    // Blank texts are passed over: the given summary, then the collected answer, then the error.
    // If none has words, the key `summary` is left out.
    const told = summary.trim() || this.#text.trim() || error
    return {
      success: error === undefined,
      ...(told && { summary: told }),
      steps: this.#steps,
      interactionTrace: this.#entries,
      metrics: summarizeCuaMetrics(this.#entries, this.#steps),
    }
  }

  #addFailure(action: TraceAction, error: string) {
    const failureKind = classifyCuaFailure(error, this.#request.source)
    this.#add(action, { success: false, verified: false, error, ...(failureKind && { failureKind }) })
  }

  #add(action: TraceAction, { success, verified, error, failureKind }: Outcome) {
    const stepNumber = this.#steps.length + 1
    this.#steps.push({ stepNumber, actions: [action], success, verified, ...(error && { error }) })
    const { source, frontmostApp, windowOwner, windowTitle, visibleWindows = [], ...place } = this.#request
    const browser = source === 'control_browser' ? USUAL_BROWSER : null
    const { primary, modal, attention, summary, taskSummary } = this.#workspace
    // The window facts are those from the beginning of the run and the same in each entry; number,
    // time, action and outcome are what differs.
    this.#entries.push({
      stepNumber,
      timestamp: Date.now(),
      mode: browser ? 'browser' : 'desktop',
      frontmostApp: frontmostApp ?? browser,
      appFamily: appFamilyOf(windowOwner ?? frontmostApp ?? browser),
      browserTabId: place.browserTabId ?? null,
      displayId: place.displayId ?? null,
      displayOrigin: place.displayOrigin ?? null,
      displaySize: place.displaySize ?? null,
      windowOwner: windowOwner ?? browser,
      windowTitle: windowTitle ?? null,
      ...(visibleWindows.length > 0 && { windowStackHash: JSON.stringify(visibleWindows.slice(0, WINDOWS_NAMED)) }),
      visibleWindows,
      workspaceSummary: summary,
      workspaceTaskSummary: taskSummary,
      workspaceTransitionKind: 'initial',
      primaryWindow: primary,
      modalWindow: modal,
      attentionWindow: attention,
      taskOriginWindow: null,
      taskFlowKind: 'local',
      actions: [action],
      verified,
      changedSignals: verified ? ['tool_result'] : [],
      ...(failureKind && { failureKind }),
    })
  }
}

function actionOf({ toolName, toolId, inputPreview }: PendingTool): TraceAction {
  // 'Take Screenshot' becomes 'take_screenshot'. The pattern for typing tools is tested on this
  // form, so capitals and spaces in the name don't matter.
  const type = toolName.trim().toLowerCase().replace(/\s+/g, '_')
  // For a typing tool the key is left out altogether, so the input doesn't reach the saved file.
  const isShown = inputPreview !== undefined && !TYPING_TOOL.test(type)
  return { type, toolName, toolId, ...(isShown && { inputPreview }) }
}
