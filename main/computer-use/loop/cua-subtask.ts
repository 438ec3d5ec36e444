/** One subtask is one conversation: the model sees the screen, acts, and sees what has become of it. */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import type { CuaToolCall } from '../actions/cua-action.ts'
import { getPostActionDelay } from '../desktop/post-action-delays.ts'
import { buildSituationAdvice } from '../judgement/situation-advice.ts'
import { type CuaFailureKind, classifyStepOutcome } from '../judgement/step-outcome.ts'
import { isSeenInPictures, verifyStateChange } from '../judgement/verify-state-change.ts'
import { buildInteractionTraceEntry, summarizeRecentTrace } from '../traces/loop-trace.ts'
import { type CompactionState, compactCuaContext } from './context-compaction.ts'
import type { CuaMessage, CuaMessagePart, CuaStepRecord } from './cua-session.ts'
import { selectCuaTools } from './cua-tools.ts'
import type { LoopServices } from './loop-services.ts'
import type { RunState } from './loop-state.ts'
import { adviseOnDialog, describeRepeats, isTaskEnd, NO_TOOL_CALLED, TALKED_WITHOUT_ACTING } from './loop-texts.ts'
import type { CuaAnswer } from './model-answer.ts'
import { StepCalls, type StepOutcome } from './step-calls.ts'
import { describeStep, describeStepForLog } from './step-line.ts'
import { type Sight, SubtaskSight } from './subtask-sight.ts'

/** A program may take so long to close a dialog. A model that hears of a failure would press Enter again, somewhere else. */
const SLOW_OUTCOME_MS = 500
const MIN_SETTLING_MS = 100
const ENTRIES_TOLD = 5
const MIN_REPEATS_TOLD = 3
const MAX_FAILURES_WITHOUT_CALLS = 3
const MAX_STUCK = 5
const STUCK_REASON = 'UI unchanged after persistent retries.'
const UNRELIABLE = 0.3
const API_ERROR = 'API error: '

export type SubtaskEnd = { kind: 'done' | 'failed'; text: string } | { kind: 'out-of-steps' }

export type SubtaskOptions = {
  systemPrompt: string
  /** What the model knows before it sees the screen. */
  context: string[]
  /** Stands above the first screen. */
  header: string
  /** Is told again when the conversation has to be shortened. */
  task: string
  /** These are of the whole run. */
  maxSteps: number
  contextWindowTokens: number
  compaction: CompactionState
}

export class CuaSubtask {
  readonly #services: LoopServices
  readonly #options: SubtaskOptions
  readonly #run: RunState
  readonly #sight: SubtaskSight
  readonly #messages: CuaMessage[]
  /** Calls that did something, and worked. */
  #successfulActions = 0
  #lastCall = { key: '', count: 0 }

  constructor(services: LoopServices, run: RunState, options: SubtaskOptions) {
    this.#services = services
    this.#options = options
    this.#run = run
    this.#sight = new SubtaskSight(services, run)
    this.#messages = [{ role: 'system', content: options.systemPrompt }]
    for (const content of options.context) this.#messages.push({ role: 'user', content })
  }

  /** Throws the signal's reason when the user stops it. */
  async carryOut(): Promise<SubtaskEnd> {
    const { header, maxSteps } = this.#options
    await this.#sight.lookFirst()
    this.#tell(await this.#sight.describe({ header }))
    while (this.#run.stepNumber < maxSteps) {
      this.#run.stepNumber++
      this.#services.signal.throwIfAborted()
      const end = await this.#takeTurn()
      if (end) return end
    }
    return { kind: 'out-of-steps' }
  }

  /** Undefined while the subtask goes on. */
  async #takeTurn(): Promise<SubtaskEnd | undefined> {
    const { signal } = this.#services
    const answer = await this.#askModel()
    if (!answer) return
    const { message, calls, text } = answer
    this.#messages.push(message)
    const before = this.#sight.current
    const outcome = calls.length > 0 ? await this.#carryOut(calls) : this.#readWords(text)
    if (!outcome) return
    this.#note(outcome)
    const step = this.#record(outcome)
    if (outcome.end) {
      this.#services.onStep?.(step)
      return { kind: outcome.end.isDone ? 'done' : 'failed', text: outcome.end.text }
    }
    const settlingMs = getPostActionDelay(outcome.actions.at(-1)?.type ?? 'click')
    await wait(Math.max(MIN_SETTLING_MS, settlingMs), undefined, { signal })
    const hasChosenWindow = step.actions.some(
      ({ type, tier }) => type === 'browser_open' || (type === 'focus_window' && tier !== undefined),
    )
    const needsPicture = isSeenInPictures(step.actions)
    const hasEscalated = await this.#sight.lookAgain({ hasChosenWindow, needsPicture })
    if (!this.#verify(before, step).verified || this.#isInMotion(before, step)) {
      await wait(SLOW_OUTCOME_MS, undefined, { signal })
      await this.#sight.lookOnceMore()
    }
    return this.#judge(before, step, { pictures: outcome.pictures, hasEscalated })
  }

  async #askModel(): Promise<CuaAnswer | null> {
    const { model, models, signal, log, onStep } = this.#services
    const run = this.#run
    const { isScreenshotOnly, current } = this.#sight
    const tools = selectCuaTools(isScreenshotOnly, current.observation, run.hasBrowserIntent)
    try {
      const chosen = models.choose(run.consecutiveFailures)
      const answer = await model.answer({ model: chosen, messages: this.#messages, tools, signal })
      if (!answer) run.consecutiveFailures++
      return answer
    } catch (error) {
      signal.throwIfAborted()
      const message = errorMessage(error)
      log(`Step ${run.stepNumber} API error: ${message}`)
      run.consecutiveFailures++
      const step: CuaStepRecord = { stepNumber: run.stepNumber, actions: [], success: false, error: message }
      run.steps.push(step)
      onStep?.(step)
      const last = this.#messages.at(-1)?.content
      if (isText(last) && last.startsWith(API_ERROR)) this.#messages.pop() // they would pile up
      this.#tell({ text: `${API_ERROR}${message}. Retry.` })
      await models.waitForService(signal)
      return null
    }
  }

  async #carryOut(calls: CuaToolCall[]): Promise<StepOutcome> {
    const stepCalls = new StepCalls(this.#services, this.#run, this.#sight, {
      successfulActions: this.#successfulActions,
      lastCall: this.#lastCall,
    })
    const answers = await stepCalls.carryOut(calls)
    this.#messages.push(...answers)
    this.#services.signal.throwIfAborted()
    const { successfulActions, lastCall } = stepCalls.progress
    this.#successfulActions = successfulActions
    this.#lastCall = lastCall
    return stepCalls.outcome
  }

  /** Of a model that only talks. Some say so that they have finished. */
  #readWords(text: string): StepOutcome | undefined {
    const { log } = this.#services
    const run = this.#run
    const said = text.slice(0, 100)
    log(`Step ${run.stepNumber}: no tool_calls, got text: ${said}`)
    run.consecutiveFailures++
    if (isTaskEnd(text)) {
      if (this.#successfulActions > 0) {
        log(`Step ${run.stepNumber}: model said "${said}" as text — treating as done()`)
        return { actions: [{ type: 'done', reason: said }], end: { isDone: true, text: said }, pictures: [] }
      }
      log('[anti-lie] Text-done rejected: 0 actions taken in subtask (actionCount=0)')
      this.#tell({ text: TALKED_WITHOUT_ACTING })
      return
    }
    if (run.consecutiveFailures < MAX_FAILURES_WITHOUT_CALLS) {
      this.#tell({ text: NO_TOOL_CALLED })
      return
    }
    log(`Step ${run.stepNumber}: ${run.consecutiveFailures} consecutive text-only responses — breaking subtask`)
    const reason = 'Model stopped calling tools'
    return { actions: [{ type: 'fail', reason }], end: { isDone: false, text: reason }, pictures: [] }
  }

  #note({ actions, error }: StepOutcome) {
    const { log } = this.#services
    const { history, stepNumber } = this.#run
    log(`Step ${stepNumber}: ${describeStepForLog(actions)}${error ? ` ERR: ${error}` : ''}`)
    history.push(`${stepNumber}. ${describeStep(actions)}${error ? ' [FAILED]' : ''}`)
  }

  /** Only of what has no effect: tab and scroll are called often. */
  #warnOfRepeats() {
    const { key, count } = this.#lastCall
    if (count < MIN_REPEATS_TOLD) return
    const toolName = key.slice(0, key.indexOf('|'))
    this.#services.log(`[repeat] Same action repeated ${count}x: ${toolName}`) // its arguments may hold a password
    this.#tell({ text: describeRepeats(count, toolName) })
  }

  #record({ actions, error, end }: StepOutcome): CuaStepRecord {
    const { screenshot } = this.#sight.current
    const step: CuaStepRecord = {
      stepNumber: this.#run.stepNumber,
      actions,
      ...(screenshot && { screenshot }),
      success: error === undefined && end?.isDone !== false,
      ...(error !== undefined && { error }),
    }
    this.#run.steps.push(step)
    return step
  }

  /** With a dialog that is still there after its answer, or of which only the elements or the windows tell yet. */
  #isInMotion(before: Sight, { actions }: CuaStepRecord): boolean {
    const { reading, activeWindow } = this.#sight.current
    // They may have a different name for the same program.
    const hasOtherElements = reading.appName !== before.reading.appName
    const hasOtherWindow = activeWindow?.ownerName !== before.activeWindow?.ownerName
    if (hasOtherElements !== hasOtherWindow) return true
    const isAnswer = ['click', 'key'].includes(actions.at(-1)?.type ?? '')
    return isAnswer && activeWindow?.isModal === true
  }

  #verify({ observation: before }: Sight, { actions }: CuaStepRecord) {
    return verifyStateChange({ before, after: this.#sight.current.observation, actions })
  }

  /** Has the step changed anything, and what is the model to do next? */
  async #judge(
    sightBefore: Sight,
    step: CuaStepRecord,
    { pictures, hasEscalated }: { pictures: string[]; hasEscalated: boolean },
  ): Promise<SubtaskEnd | undefined> {
    const { onStep, models, log } = this.#services
    const run = this.#run
    const { observation: before } = sightBefore
    const { observation: after, reading } = this.#sight.current
    const { actions } = step
    const verification = this.#verify(sightBefore, step)
    step.verified = verification.verified
    if (verification.changedSignals.length > 0) this.#lastCall = { key: '', count: 0 }
    else this.#warnOfRepeats()
    let failure: { kind: CuaFailureKind; note: string } | undefined
    if (!step.success || !verification.verified) {
      const outcome = classifyStepOutcome({ before, after, actions, verification, stepError: step.error })
      const advice = buildSituationAdvice(outcome, after)
      failure = { kind: outcome.kind, note: `${outcome.summary} ${advice.message}`.trim() }
      if (step.success) run.consecutiveFailures++
      step.success = false
      step.error ??= failure.note
      if (advice.forceScreenshot) this.#sight.wantsScreenshot = true
      if (advice.switchToScreenshotOnlyMode) this.#sight.seeOnlyPictures('via recovery policy')
    }
    const { stepNumber } = run
    run.addToTrace(
      buildInteractionTraceEntry({ stepNumber, before, actions, verification, failureKind: failure?.kind }),
    )

    const isCopying = verification.confidence === 'low' && actions.some(({ type }) => type === 'key_combo')
    // A program without elements can still be seen to move.
    const picture = !reading.llmText || isSeenInPictures(actions) ? after.fingerprint.screenshotHash : null
    const isReading = pictures.length > 0 // of parts of the screen
    const isStuck = !isCopying && !isReading && run.isStuck(`${reading.llmText}${picture ?? ''}`)
    if (isStuck) {
      log(`STUCK: tree unchanged 3 steps (stuckCount=${run.stuckCount})`)
      if (run.stuckCount >= MAX_STUCK) return this.#giveUp()
      const { treeReliability, isScreenshotOnly } = this.#sight
      if (!isScreenshotOnly && treeReliability < UNRELIABLE && run.stuckCount >= 2) {
        const numbers = `treeReliability: ${treeReliability.toFixed(1)}, stuckCount: ${run.stuckCount}`
        this.#sight.seeOnlyPictures(`(${numbers})`)
      }
      if (!hasEscalated) models.escalate('Stuck-escalation')
    }
    await this.#showScreen({ isStuck, recoveryNote: failure?.note, pictures })
    onStep?.(step)
    const { contextWindowTokens, task, compaction } = this.#options
    compactCuaContext(this.#messages, run.history, contextWindowTokens, task, compaction, log)
    return undefined
  }

  #giveUp(): SubtaskEnd {
    const step: CuaStepRecord = {
      stepNumber: this.#run.stepNumber,
      actions: [{ type: 'fail', reason: STUCK_REASON }],
      success: false,
      error: `Stuck: ${MAX_STUCK} consecutive stuck detections`,
    }
    this.#run.steps.push(step)
    this.#services.onStep?.(step)
    return { kind: 'failed', text: `Stuck: ${STUCK_REASON}` }
  }

  async #showScreen(turn: { isStuck: boolean; recoveryNote: string | undefined; pictures: string[] }) {
    const { isStuck, recoveryNote, pictures } = turn
    const sight = this.#sight
    const { stuckCount, trace } = this.#run
    if (isStuck) await sight.ensurePicture({ isReported: false })
    else if (sight.isScreenshotOnly && !sight.current.screenshot) await sight.ensurePicture({ isReported: true })
    const { text, picture } = await sight.describe({
      header: isStuck ? sight.describeStuck() : undefined,
      traceSummary: recoveryNote || stuckCount > 0 ? summarizeRecentTrace(trace, ENTRIES_TOLD) : undefined,
      recoveryNote,
    })
    const advice = isStuck && !sight.isScreenshotOnly ? adviseOnDialog(sight.current.reading) : ''
    this.#tell({ text: text + advice, picture }, pictures)
  }

  #tell({ text, picture = null }: { text: string; picture?: string | null }, more: string[] = []) {
    const pictures = this.#services.model.takesPictures ? [...(picture ? [picture] : []), ...more] : []
    const shown = pictures.map((url): CuaMessagePart => ({ type: 'image_url', image_url: { url, detail: 'low' } }))
    this.#messages.push({ role: 'user', content: shown.length > 0 ? [{ type: 'text', text }, ...shown] : text })
  }

  /** The program in which it has ended. */
  get appName(): string {
    return this.#sight.current.reading.appName ?? 'unknown'
  }
}
