/** Carries out what a model has called in one answer: first what only looks, then one action after the other. */
import { setTimeout as wait } from 'node:timers/promises'
import { oneLine } from '../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import type { CuaAction, CuaActionResult, CuaToolCall, ExecuteTieredAction } from '../actions/cua-action.ts'
import { findElementById } from '../actions/element-lookup.ts'
import { focusWindowTargetApp } from '../actions/window-tools.ts'
import type { DesktopWindows } from '../desktop/desktop.ts'
import type { AxBridge } from '../desktop/elements.ts'
import type { AutomationSafety } from '../safety/automation-safety.ts'
import type { CuaMessage } from './cua-session.ts'
import type { RunState } from './loop-state.ts'
import type { SubtaskSight } from './subtask-sight.ts'
import { CUA_OBSERVATION_TOOLS, runToolWithTimeout } from './tool-timeouts.ts'

const BETWEEN_ACTIONS_MS = 200
const ARGUMENTS_LOGGED = 80
const MANY_FAILURES = 3
/** What they type goes to whatever window is in front. */
const KEYBOARD_TOOLS = new Set(['press_key', 'type_text', 'computer_batch'])
const TOO_EARLY =
  'you must actually use tools (click_element, type_text, press_key) to complete the task first. Look at the accessibility tree and take action. Where there is only something to read, call request_screenshot first.'

type Dependencies = {
  executeTieredAction: ExecuteTieredAction
  bridge: AxBridge
  windows: Pick<DesktopWindows, 'listOpenWindows' | 'listVisibleWindows'>
  safety: Pick<AutomationSafety, 'checkAppAllowlist'>
  allowedApps: string[] | undefined
  signal: AbortSignal
  log: (message: string) => void
}

/**
 * Filled while the calls run and read by the caller afterwards. `error` and `end` may both be
 * absent, when everything worked and the model means to go on.
 */
export type StepOutcome = {
  actions: CuaAction[]
  /** The first that went wrong. */
  error?: string
  /** The model says that it has finished or can't go on. */
  end?: { isDone: boolean; text: string }
  /** For the next observation. */
  pictures: string[]
}

/** Of the subtask: calls that did something or looked, and worked; and how often the last one came in a row. */
type Progress = { successfulActions: number; lastCall: { key: string; count: number } }

/**
 * Serves one answer of the model. The outcome and the tool messages only grow, so a second
 * carryOut on the same object would return the first one's messages again.
 */
export class StepCalls {
  readonly outcome: StepOutcome = { actions: [], pictures: [] }
  readonly progress: Progress
  readonly #dependencies: Dependencies
  readonly #run: RunState
  readonly #sight: SubtaskSight
  readonly #answers: CuaMessage[] = []

  constructor(dependencies: Dependencies, run: RunState, sight: SubtaskSight, progress: Progress) {
    this.#dependencies = dependencies
    this.#run = run
    this.#sight = sight
    // A copy: the caller's progress stays as it was until it takes over `progress` from here for
    // the next step.
    this.progress = { ...progress }
  }

  /** Every call gets an answer, also when the user stops the run. */
  async carryOut(calls: CuaToolCall[]): Promise<CuaMessage[]> {
    const looks = calls.filter(({ name }) => CUA_OBSERVATION_TOOLS.has(name))
    if (looks.length > 0) await this.#look(looks)
    const actions = calls.filter(({ name }) => !CUA_OBSERVATION_TOOLS.has(name))
    for (const [at, call] of actions.entries()) {
      const later = actions.slice(at + 1)
      // Asked before every action. The calls not yet run are answered all the same, since services
      // expect a tool message for each call id in the history.
      if (this.#dependencies.signal.aborted) {
        this.#skip([call, ...later], 'Aborted by user.')
        break
      }
      // `remaining` counts this call, too: for the second of three actions, one is later and 2
      // remain.
      const skipped = await this.#act(call, { isFirst: at === 0, remaining: later.length + 1 })
      if (skipped) {
        this.#skip(later, skipped)
        break
      }
      // The pause lets the desktop react before the next action. It doesn't listen to the signal;
      // a stop during it is noticed at the top of the next round.
      if (later.length > 0) await wait(BETWEEN_ACTIONS_MS)
    }
    // A step may be only to read something. The model has seen it when it calls again.
    if (looks.length > 0 && !this.outcome.error) this.progress.successfulActions++
    // Answers to looks stand before those to actions, whatever the order of the calls. The call id
    // links each to its call.
    return this.#answers
  }

  /** At once, and before anything changes. */
  async #look(calls: CuaToolCall[]) {
    const { log } = this.#dependencies
    log(`[partition] Running ${calls.length} observation(s) in parallel`)
    // #execute turns a tool's error into a failed result, so one look that fails doesn't take the
    // others with it.
    const results = await Promise.all(
      calls.map((call): Promise<CuaActionResult> | CuaActionResult => {
        // Nothing is captured here. The flag makes the next look of SubtaskSight take a picture,
        // which then shows the screen after the actions of this answer.
        if (call.name !== 'request_screenshot') return this.#execute(call)
        this.#sight.wantsScreenshot = true
        const message = 'Screenshot will be included in next observation.'
        return { success: true, message, action: { type: 'wait', ms: 0 } }
      }),
    )
    // Promise.all keeps the order of its input, whichever look finishes first, so `at` finds the
    // call that belongs to a result.
    for (const [at, { success, message, action, picture }] of results.entries()) {
      this.outcome.actions.push(action)
      this.#answer(calls[at]!, message)
      if (picture) this.outcome.pictures.push(picture)
      // The first error stays. The actions of the same answer are still carried out after a failed
      // look.
      if (!success) this.outcome.error ??= message
    }
  }

  /** Answers what the calls after it are told when they must not run any more. */
  async #act(call: CuaToolCall, place: { isFirst: boolean; remaining: number }): Promise<string | null> {
    const { log, signal } = this.#dependencies
    const run = this.#run
    // Looks are credited only after the actions, so request_screenshot and done() in one answer
    // are rejected, while done() in the answer after it is accepted. The null lets the calls
    // behind a rejected done() run.
    if (call.name === 'done' && this.progress.successfulActions === 0) {
      log('[anti-lie] done() rejected: 0 actions taken in subtask')
      // Counts as a failure, which also makes SubtaskSight.lookAgain take a picture for the next
      // turn.
      run.consecutiveFailures++
      this.#answer(call, `REJECTED: You have not performed any actions yet. Do NOT call done() — ${TOO_EARLY}`)
      return null
    }
    if (call.name === 'done' || call.name === 'fail') {
      this.#end(call)
      return 'Skipped: the task has ended.'
    }
    // The first action is exempt, as the model chose it from the screen that it has just been
    // shown. A vanished element stops the batch without setting an error or counting a failure:
    // the model simply looks again.
    if (!place.isFirst && !(await this.#isStillThere(call.args.element_id))) {
      const id = call.args.element_id
      log(`Speculative batch: element ${id} invalid/disabled → aborting ${place.remaining} remaining`)
      this.#answer(call, `Aborted: element ${id} no longer available.`)
      return 'Skipped: prior action in batch failed validation.'
    }
    // Has to come before #audit and #execute: a refused call is neither logged as run nor counted
    // as a repeat, and no later call gets its turn.
    const refusal = await this.#findRefusal(call)
    if (refusal) {
      this.outcome.actions.push({ type: 'fail', reason: refusal })
      this.outcome.error ??= refusal
      this.#answer(call, refusal)
      return 'Skipped: app not in allowlist.'
    }
    this.#audit(call)
    // Counted before the result is known, so that an action that keeps failing is noticed as a
    // repeat as well.
    this.#countRepeats(call)
    // Only the first action is held against the window that the model saw. Later ones may follow a
    // window that the actions before them have opened. A null or false on the left side leads on
    // to #execute.
    const result = (place.isFirst && (await this.#refuseOtherWindow(call))) || (await this.#execute(call))
    const actions = result.batch ?? [result.action]
    this.outcome.actions.push(...actions)
    this.#answer(call, result.message)
    if (result.picture) this.outcome.pictures.push(result.picture)
    this.#judgeTree(call, result)
    // A batch that failed still counts when it has more than one action, since those before the
    // failing one may have changed something.
    if (result.success || actions.length > 1) this.progress.successfulActions++
    if (result.success) {
      run.consecutiveFailures = 0
      // Set for the rest of the run; nothing in this class takes it back.
      if (actions.some(({ type }) => type.startsWith('browser_'))) run.hasBrowserIntent = true
      // The click still counts as a success; the log alone tells of it.
      if (result.message.includes('[pixels unchanged]')) {
        const { x = '?', y = '?' } = result.action
        log(`[hook:pixel-check] ${call.name} at (${x},${y}) — click may have missed target`)
      }
      return null
    }
    // A tool that was cut short by the user's stop is no failure: neither the error nor the count
    // is touched.
    if (signal.aborted) return 'Aborted by user.'
    if (run.consecutiveFailures >= MANY_FAILURES) {
      const app = this.#sight.current.reading.appName ?? 'unknown'
      log(`[hook:failures] ${run.consecutiveFailures} consecutive failures on ${app} — may need model escalation`)
    }
    // Keeps an earlier error, such as that of a look in the same answer.
    this.outcome.error ??= result.message
    run.consecutiveFailures++
    return 'Skipped: prior action failed.'
  }

  #end({ id, name, args }: CuaToolCall) {
    const isDone = name === 'done'
    const told = isDone ? args.summary : args.reason
    const text = isText(told) && told ? told : isDone ? 'Done' : 'Failed'
    this.outcome.end = { isDone, text }
    this.outcome.actions.push({ type: isDone ? 'done' : 'fail', reason: text })
    this.#answer({ id }, text)
  }

  /** Of a later call in the answer: what was called before it may have taken its element away. */
  async #isStillThere(elementId: unknown): Promise<boolean> {
    const { bridge, signal } = this.#dependencies
    const { appPid, tree } = this.#sight.current.reading
    // Where there is no way to ask, the element is taken to be there and the tool itself finds
    // out. This holds for calls without an element, too.
    if (!isText(elementId) || this.#sight.isScreenshotOnly || appPid === null || !bridge.isAvailable()) return true
    // Digits alone are a number from the last observation; "12" is looked up as 12. Other ids, and
    // numbers not on the list, are searched for in the tree that was read.
    const numbered = /^\d+$/.test(elementId) ? this.#sight.numberedElements.get(Number(elementId)) : undefined
    const seen = numbered ?? findElementById(tree ?? [], elementId)
    try {
      const { success, state } = await bridge
        .until(signal)
        .getState(seen?.id ?? elementId, appPid, { role: seen?.role, title: seen?.name })
      // Only an explicit `false` counts as disabled. A state that says nothing of it lets the call
      // through.
      return success && state?.enabled !== false
    } catch {
      return true // it can't be told
    }
  }

  async #findRefusal({ name, args }: CuaToolCall): Promise<string | null> {
    const { safety, windows, allowedApps } = this.#dependencies
    // For focus_window it is the window to be brought forward that must be allowed, so its
    // application is worked out from the open windows. They are listed for this tool alone.
    const target = name === 'focus_window' ? focusWindowTargetApp(args, await windows.listOpenWindows()) : undefined
    const { allowed, reason } = await safety.checkAppAllowlist(allowedApps, name, undefined, target)
    return allowed ? null : reason || 'App not allowed'
  }

  /**
   * A question may have come up since the model has looked, such as whether to replace a file: an Enter would answer it. Where
   * the one that it saw has closed, the Enter would go into the user's text.
   */
  async #refuseOtherWindow({ name, args }: CuaToolCall): Promise<CuaActionResult | null> {
    // With an element id the input is aimed at that element and doesn't depend on which window is
    // in front.
    if (!KEYBOARD_TOOLS.has(name) || args.element_id) return null
    const { activeWindow: seen } = this.#sight.current
    const { activeWindow: front } = await this.#dependencies.windows.listVisibleWindows()
    if (!seen || !front || front.id === seen.id) return null
    // Another plain window of the same process passes. If the model saw window 5 of process 40,
    // window 6 of process 40 is fine, unless one of the two is modal; any window of process 41 is
    // refused.
    if (front.ownerPID === seen.ownerPID && !front.isModal && !seen.isModal) return null
    const window = oneLine(`${front.ownerName} — ${front.title || '[untitled]'}`)
    const reason = `Nothing was done: another window has come to the front (${window}). Look at it first.`
    return { success: false, message: reason, action: { type: 'fail', reason } }
  }

  async #execute(call: CuaToolCall): Promise<CuaActionResult> {
    const { executeTieredAction, allowedApps, signal } = this.#dependencies
    const { appPid, tree } = this.#sight.current.reading
    const { numberedElements } = this.#sight
    try {
      // The tool gets `limit`, not the run's own signal, so that the time limit can end it as well
      // as the user. The elements are those of the last look, which is what the model's ids refer
      // to.
      return await runToolWithTimeout(
        (limit) => executeTieredAction(call, { appPid, tree, numberedElements, allowedApps, signal: limit }),
        call,
        signal,
      )
    } catch (error) {
      const reason = errorMessage(error)
      return { success: false, message: `Tool ${call.name} failed: ${reason}`, action: { type: 'fail', reason } }
    }
  }

  #answer({ id }: Pick<CuaToolCall, 'id'>, content: string) {
    this.#answers.push({ role: 'tool', tool_call_id: id, content })
  }

  #skip(calls: CuaToolCall[], message: string) {
    for (const call of calls) this.#answer(call, message)
  }

  #audit({ name, args }: CuaToolCall) {
    const app = this.#sight.current.reading.appName ?? '?'
    // Masked first and cut to 80 characters afterwards. JSON.stringify hands nested values to
    // hideTexts, too, so texts within the entries of a batch are covered.
    const told = JSON.stringify(args, hideTexts).slice(0, ARGUMENTS_LOGGED)
    const reliability = this.#sight.treeReliability.toFixed(1)
    this.#dependencies.log(`[hook:audit] ${name}(${told}) app=${app} reliability=${reliability}`)
  }

  #countRepeats({ name, args }: CuaToolCall) {
    // The order of the keys matters: the same arguments written in another order count as a new
    // call.
    const key = `${name}|${JSON.stringify(args)}`
    const { lastCall } = this.progress
    // Any different call in between starts again at 1: click, click, scroll, click ends with a
    // count of 1.
    this.progress.lastCall = { key, count: lastCall.key === key ? lastCall.count + 1 : 1 }
  }

  /** How far the elements of this program can be trusted. */
  #judgeTree({ name, args }: CuaToolCall, { success, action }: CuaActionResult) {
    const isAimed = (name === 'click_element' || name === 'type_text') && args.element_id
    if (!isAimed || this.#sight.current.reading.appPid === null || !this.#dependencies.bridge.isAvailable()) return
    const { treeReliability } = this.#sight
    // Trust is lost twice as fast as it is won: from 1, a miss gives 0.8 and a hit after it 0.9. A
    // success by another tier than 1 counts as a miss, because the element didn't lead there by
    // itself. The result stays between 0 and 1.
    this.#sight.treeReliability =
      success && action.tier === 1 ? Math.min(1, treeReliability + 0.1) : Math.max(0, treeReliability - 0.2)
  }
}

/** What is typed may be a password. */
function hideTexts(name: string, value: unknown): unknown {
  // Numbers are masked as well, since a model may write a PIN without quotes: 1234 becomes "****".
  return name === 'text' && (isText(value) || isNumber(value)) ? '*'.repeat(String(value).length) : value
}
