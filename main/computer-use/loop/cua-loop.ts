/** Plans a task and lets a model carry out its subtasks, one conversation after the other. */
import type { CuaRunResult } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import { describeToday } from '../../time-zone.ts'
import type { ExecuteTieredAction } from '../actions/cua-action.ts'
import type { DesktopApps, DesktopWindows } from '../desktop/desktop.ts'
import type { AccessibilityReader, AxBridge } from '../desktop/elements.ts'
import { summarizeTierReliability } from '../judgement/tier-reliability.ts'
import type { CreateTurnObserver } from '../observation/turn-observer.ts'
import type { AppPatternMemory } from '../patterns/app-pattern-memory.ts'
import { type AutomationSafety, describeCancelled } from '../safety/automation-safety.ts'
import { summarizeCuaMetrics } from '../traces/run-metrics.ts'
import type { CuaSessionOptions } from './cua-session.ts'
import { CuaSubtask } from './cua-subtask.ts'
import { LoopModels } from './loop-models.ts'
import type { LoopServices } from './loop-services.ts'
import { RunState } from './loop-state.ts'
import { CuaModel } from './model-answer.ts'
import { buildSessionContext, noteOpenApp } from './session-context.ts'
import { buildCuaSystemPrompt } from './system-prompt.ts'
import { planCuaSubtasks } from './task-planner.ts'

const USUAL_STEPS = 30
/** Whatever the model asks for that gives the task. */
const MAX_STEPS = 500
const CONTEXT_WINDOW_TOKENS = 128_000
const PATTERNS_TOLD = 20
const WHOLE_TASK = 'The whole task, of which only the step below is to be done now: '
const BROWSER_WORDS = /\b(?:browser|website|web|url|https?:\/\/|chrome|safari|firefox|edge|arc)\b|https?:\/\//i

export type LoopDependencies = {
  apps: DesktopApps
  windows: DesktopWindows
  reader: AccessibilityReader
  bridge: AxBridge
  safety: AutomationSafety
  executeTieredAction: ExecuteTieredAction
  createTurnObserver: CreateTurnObserver
  patterns: AppPatternMemory
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  providerManager: Pick<ProviderManager, 'getClient' | 'diagnoseUnavailable'>
  platform: NodeJS.Platform
  log: (message: string) => void
}

type Outcome = { success: boolean; summary: string; finalScreenshot?: string }

export async function runCuaLoop(
  dependencies: LoopDependencies,
  options: CuaSessionOptions,
  signal: AbortSignal,
): Promise<CuaRunResult & { finalScreenshot?: string }> {
  const run = new RunState()
  const finish = ({ finalScreenshot, ...outcome }: Outcome) => ({
    ...outcome,
    steps: run.steps,
    interactionTrace: run.trace,
    metrics: summarizeCuaMetrics(run.trace, run.steps),
    ...(finalScreenshot && { finalScreenshot }),
  })
  try {
    return finish(await carryOutPlan(dependencies, options, run, signal))
  } catch (error) {
    if (!signal.aborted) throw error
    return finish({ success: false, summary: describeCancelled(signal) })
  }
}

async function carryOutPlan(
  dependencies: LoopDependencies,
  options: CuaSessionOptions,
  run: RunState,
  signal: AbortSignal,
): Promise<Outcome> {
  const { apps, bridge, createTurnObserver, providerManager, completionTransport, patterns, platform, log } =
    dependencies
  const { instruction, goal, parentTask, modelAdapter } = options
  const maxSteps = Math.min(options.maxSteps ?? USUAL_STEPS, MAX_STEPS)
  const actionModel = modelAdapter ? options.model : providerManager.getClient(options.model)?.model
  if (!actionModel) return { success: false, summary: 'No AI provider available.' }
  const plannerModel = options.plannerModel || actionModel

  run.hasBrowserIntent = BROWSER_WORDS.test([instruction, goal, parentTask].join('\n'))
  const observer = await createTurnObserver({
    screenshotHandler: options.screenshotHandler,
    hasBrowserIntent: () => run.hasBrowserIntent,
  })
  const { width, height } = observer.screen
  const planner = plannerModel === actionModel ? '' : ` planner=${plannerModel}`
  log(`Starting: "${instruction}" model=${actionModel}${planner} maxSteps=${maxSteps} screen=${width}x${height}`)
  void bridge.initialize().catch((error) => {
    log(`AX bridge init failed (will use coordinates): ${errorMessage(error)}`)
  })

  const isMac = platform === 'darwin'
  const told = await noteOpenApp(instruction, apps, log)
  const subtasks = await planCuaSubtasks({ completionTransport, isMac, log }, told, plannerModel, signal)
  log(`Plan: ${subtasks.map((subtask, at) => `${at + 1}. ${subtask}`).join(' | ')}`)

  const services: LoopServices = {
    ...dependencies,
    observer,
    model: new CuaModel({ completionTransport, modelAdapter, log }),
    models: new LoopModels({ providerManager, log }, actionModel, plannerModel),
    allowedApps: options.allowedApps,
    isMac,
    signal,
    onScreenshot: options.onScreenshot,
    onStep: options.onStep,
  }
  const shared = {
    systemPrompt: `${buildCuaSystemPrompt(width, height, isMac)}\n\n${describeToday()}`,
    maxSteps,
    contextWindowTokens: options.contextWindowTokens ?? CONTEXT_WINDOW_TOKENS,
    compaction: { failures: 0 },
  }
  const context = [buildPatternMemoryMessage(dependencies), await buildSessionContext(apps, log)]
  for (const [at, subtask] of subtasks.entries()) {
    signal.throwIfAborted()
    log(`Subtask ${at + 1}/${subtasks.length}: ${subtask}`)
    const isStep = subtasks.length > 1
    const earlier = isStep ? [WHOLE_TASK + instruction, ...describeEarlierSteps(run), ''] : []
    const title = isStep ? `Step ${at + 1}/${subtasks.length}: ${subtask}` : `Task: ${subtask}`
    const conversation = new CuaSubtask(services, run, {
      ...shared,
      context: at === 0 ? context.filter((text) => text !== null) : [],
      header: [...describePurpose(options), ...earlier, title].join('\n'),
      task: isStep ? [...earlier, title].join('\n') : instruction,
    })
    try {
      const end = await conversation.carryOut()
      if (end.kind === 'out-of-steps') break
      const isLast = at === subtasks.length - 1
      const summary = summarize(end.text, end.kind === 'done' ? describeFailures(run) : describeEarlierSteps(run))
      const ended = end.kind === 'done' ? run.doneSubtasks : run.failedSubtasks
      ended.push(`"${subtask}": ${end.text}`)
      if (!isLast) continue
      if (end.kind === 'done') {
        summarizeTierReliability({ patterns, log }, conversation.appName, run.steps, run.history)
      }
      return { success: end.kind === 'done', summary, finalScreenshot: run.lastScreenshot }
    } finally {
      await observer.restoreHiddenApps()
    }
  }
  const summary = summarize(`Max steps (${maxSteps}) reached.`, describeEarlierSteps(run))
  return { success: false, summary, finalScreenshot: run.lastScreenshot }
}

function describePurpose({ goal, parentTask }: CuaSessionOptions): string[] {
  if (!goal && !parentTask) return []
  return [
    ...(goal ? [`Goal: ${goal}`] : []),
    ...(parentTask ? [`Parent task: ${parentTask}`] : []),
    'When stuck, consider the goal — there may be another path to achieve it.',
    '',
  ]
}

/** What one of them has read, such as a total, may be what the next is to type. */
function describeEarlierSteps(run: RunState): string[] {
  const { doneSubtasks } = run
  const done = doneSubtasks.length > 0 ? [`These earlier steps are done: ${doneSubtasks.join('; ')}`] : []
  return [...done, ...describeFailures(run)]
}

/** A later subtask, such as sending a mail, must not go on as if its attachment was there. */
function describeFailures({ failedSubtasks }: RunState): string[] {
  return failedSubtasks.length > 0 ? [`These earlier steps have failed: ${failedSubtasks.join('; ')}`] : []
}

/** In one paragraph, as the pages show it. Who asks for the rest of a task must know what there is of it. */
function summarize(end: string, earlier: string[]): string {
  if (earlier.length === 0) return end
  return [end, ...earlier].map((text) => text.replace(/[^.!?]$/, '$&.')).join(' ')
}

function buildPatternMemoryMessage({ patterns, log }: LoopDependencies): string | null {
  try {
    const lines = patterns.listPatternLines(PATTERNS_TOLD)
    if (lines.length === 0) return null
    const opening = ['<user-context>', 'Known patterns from previous tasks:']
    return [...opening, ...lines, '</user-context>', 'Acknowledge silently and proceed with the task.'].join('\n')
  } catch (error) {
    log(`[memory] Patterns not read: ${errorMessage(error)}`)
    return null
  }
}
