/** Keeps what models did with the desktop and with browsers, step by step. */
import type {
  CuaRunResult,
  RunLabels,
  TraceRunner,
  TraceSource,
  TraceWindow,
} from '../../../window-bridge/automation-traces.ts'
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { DesktopScreen, DesktopWindows } from '../desktop/desktop.ts'
import { SessionAutomationTraceRecorder } from './trace-recorder.ts'
import type { CuaTraceStore } from './trace-store.ts'

/** Where a run found the desktop. */
export type AutomationPlace = {
  frontmostApp: string | null
  browserTabId: string | null
  displayId: string | number | null
  displayOrigin: { x: number; y: number } | null
  displaySize: { width: number; height: number } | null
  windowOwner: string | null
  windowTitle: string | null
  visibleWindows: TraceWindow[]
}

/** What a run was asked to do with the desktop or a browser. */
export type AutomationTraceRequest = Partial<AutomationPlace> & {
  source: TraceSource
  instruction: string
  model: string
  assistantMode: string
  requestId?: string
  ownerKind?: string
  agentId?: string
  agentName?: string
  tabId?: string
}

export type AutomationRunner = Extract<TraceRunner, 'claude_code' | 'codex' | 'gemini_cli'>

export interface AutomationRecording {
  record(event: NormalizedEvent): void
  /** While nothing of what was recorded was a step. */
  readonly isEmpty: boolean
  /** Once, at the end of the run. */
  save(result: string): EventOfType<'automation_trace'>
}

type Dependencies = {
  traceStore: CuaTraceStore
  desktop: {
    windows: Pick<DesktopWindows, 'listVisibleWindows'>
    screen: Pick<DesktopScreen, 'getTargetDisplay'>
  }
}

export class AutomationTraces {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Looks at the desktop now. The hints stand in for what cannot be seen. */
  async buildAutomationTraceContext(source: TraceSource, hints: Partial<AutomationPlace>): Promise<AutomationPlace> {
    const { windows, screen } = this.#dependencies.desktop
    const [{ activeWindow: active, visibleWindows }, display] = await Promise.all([
      windows.listVisibleWindows(),
      screen.getTargetDisplay().catch(() => null),
    ])
    const frontmostApp =
      active?.ownerName ?? hints.frontmostApp ?? (source === 'control_browser' ? 'Google Chrome' : null)
    return {
      frontmostApp,
      browserTabId: hints.browserTabId ?? null,
      displayId: display?.id ?? null,
      displayOrigin: display && { x: display.originX, y: display.originY },
      displaySize: display && { width: display.width, height: display.height },
      windowOwner: active?.ownerName ?? hints.windowOwner ?? frontmostApp,
      windowTitle: active?.title ?? hints.windowTitle ?? null,
      visibleWindows:
        visibleWindows.length > 0
          ? visibleWindows.map(({ ownerName, title }) => ({ ownerName, title }))
          : (hints.visibleWindows ?? []),
    }
  }

  /** Notes a run of a coding CLI from its events. */
  begin(request: AutomationTraceRequest, runner: AutomationRunner): AutomationRecording {
    const recorder = new SessionAutomationTraceRecorder(request)
    const { folder } = this
    return {
      record: (event) => recorder.record(event),
      get isEmpty() {
        return recorder.isEmpty
      },
      save: (answer) => {
        const result = recorder.buildResult(answer)
        const { source, instruction, model, assistantMode, requestId, ownerKind, agentId, agentName, tabId } = request
        const owner = { requestId, ownerKind, agentId, agentName, tabId }
        const labels = { source, runner, instruction, model, assistantMode, ...owner }
        const { id, path } = this.save(result, labels, folder)
        return { type: 'automation_trace', source, traceId: id, tracePath: path, summary: result.summary ?? '' }
      },
    }
  }

  /** Where a run that begins now is to be kept, whoever is signed in at its end. */
  get folder(): string {
    return this.#dependencies.traceStore.folder
  }

  /** Keeps a run that was noted by whoever did it. */
  save(run: CuaRunResult, labels: RunLabels, folder?: string): { id: string; path: string } {
    return this.#dependencies.traceStore.save(run, labels, folder)
  }
}
