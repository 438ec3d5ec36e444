/**
 * Carries out the tool calls of a model that works with the desktop: over the accessibility service where it can (tier 1),
 * else with pointer and keys (tier 3).
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { type ActionArguments, plainTextOf } from './action-arguments.ts'
import { type ActionDependencies, ActionRun, failed, NO_ACTION, succeeded } from './action-run.ts'
import * as browserTools from './browser-tools.ts'
import { clickElement } from './click-element.ts'
import type { CuaAction, CuaActionContext, CuaActionResult, CuaToolCall, ExecuteTieredAction } from './cua-action.ts'
import * as pointerTools from './pointer-tools.ts'
import { pressKey } from './press-key.ts'
import { typeText } from './type-text.ts'
import { focusWindow, focusWindowTargetApp, listDisplays, listWindows, selectDisplay } from './window-tools.ts'

/**
 * Pause between two entries of a batch, which gives the desktop time to react to the one before.
 */
const BATCH_DELAY_MS = 150

/**
 * The shape every tool shares, so that single calls and batch entries can be dispatched alike. A
 * tool reports an expected failure as a result and may reject for others.
 */
type Tool = (run: ActionRun, args: ActionArguments) => Promise<CuaActionResult>

const TOOLS: Record<string, Tool> = {
  list_displays: listDisplays,
  select_display: selectDisplay,
  list_windows: listWindows,
  focus_window: focusWindow,
  click_element: clickElement,
  type_text: typeText,
  press_key: pressKey,
  scroll: pointerTools.scroll,
  click_coordinate: pointerTools.clickCoordinate,
  drag: pointerTools.drag,
  zoom_region: pointerTools.zoomRegion,
  triple_click: pointerTools.tripleClick,
  middle_click: pointerTools.middleClick,
  cursor_position: pointerTools.cursorPosition,
  browser_open: browserTools.browserOpen,
  browser_navigate: browserTools.browserNavigate,
  browser_click: browserTools.browserClick,
  browser_type: browserTools.browserType,
  browser_scroll: browserTools.browserScroll,
  browser_read: browserTools.browserRead,
  browser_elements: browserTools.browserElements,
  // These three come here only within a batch.
  async request_screenshot({ desktop }) {
    const picture = await desktop.screen.captureScreenshot()
    return { ...succeeded('Screenshot will be included in next observation.', NO_ACTION), picture }
  },
  async done(_, { summary }) {
    // A missing or blank summary still yields a reason, so the message is never empty.
    const reason = plainTextOf(summary) || 'Done'
    return succeeded(reason, { type: 'done', reason })
  },
  async fail(_, args) {
    const reason = plainTextOf(args['reason']) || 'Failed'
    return failed(reason, { type: 'fail', reason })
  },
}

/**
 * Keeps only its dependencies between calls; tree, allowed programs and signal arrive with each
 * context. A batch sends its entries back through executeTieredAction one by one.
 */
export class TieredExecutor {
  readonly #desktop: ActionDependencies

  constructor(desktop: ActionDependencies) {
    this.#desktop = desktop
  }

  /** Rejects once the signal is aborted, for a point outside every display, and when the desktop can't be reached. */
  readonly executeTieredAction: ExecuteTieredAction = async (call, context) => {
    // Batch entries pass here too, so a stop takes effect before the next entry begins.
    context.signal.throwIfAborted()
    const run = new ActionRun(this.#desktop, context)
    if (call.name === 'computer_batch') return this.#runBatch(call, run)
    // The name comes from the model. Without the check for an own key, a name such as "toString"
    // would find a function inherited from Object.
    const tool = Object.hasOwn(TOOLS, call.name) ? TOOLS[call.name] : undefined
    return tool ? tool(run, call.args) : failed(`Unknown tool: ${call.name}`, NO_ACTION)
  }

  /**
   * Each entry gets an ActionRun of its own, while the one passed in here supplies the pauses and
   * the total time.
   */
  async #runBatch(call: CuaToolCall, run: ActionRun): Promise<CuaActionResult> {
    const entries = call.args['actions']
    if (!Array.isArray(entries) || entries.length === 0) {
      return failed('computer_batch requires a non-empty actions array', NO_ACTION)
    }
    const lines: string[] = []
    const batch: CuaAction[] = []
    let success = true
    let picture: string | undefined
    for (const [index, entry] of entries.entries()) {
      if (index > 0) await run.pause(BATCH_DELAY_MS)
      // An entry of the wrong shape becomes a call with an empty name, which matches no tool and
      // so ends the batch as a failed entry.
      const name = isRecord(entry) ? plainTextOf(entry['tool']) : ''
      const args = isRecord(entry) && isRecord(entry['args']) ? entry['args'] : {}
      const result = await this.#runEntry({ id: `${call.id}_batch_${index}`, name, args }, run.context)
      // A later picture replaces an earlier one, and entries without a picture leave it in place.
      picture = result.picture ?? picture
      batch.push(result.action)
      lines.push(`${index + 1}. ${name}: ${result.message}`)
      success = result.success
      if (success) continue
      // If the second of three entries fails, index is 1 and 3 - 1 - 1 leaves one skipped.
      lines.push(`(remaining ${entries.length - index - 1} actions skipped)`)
      break
    }
    const message = `Batch (${entries.length} actions, ${run.tierMs}ms):\n${lines.join('\n')}`
    // The loop stops at the first failure, so success is that of the last entry that ran and is
    // true only if all of them succeeded.
    return { success, message, action: NO_ACTION, batch, ...(picture && { picture }) }
  }

  /** An error is one entry's: without the lines before it, the model would do those again. */
  async #runEntry(call: CuaToolCall, context: CuaActionContext): Promise<CuaActionResult> {
    try {
      const reason = await this.#findObstacle(call, context)
      return reason ? failed(reason, { type: 'fail', reason }) : await this.executeTieredAction(call, context)
    } catch (error) {
      // A stop must leave the batch as a rejection; turned into a failed entry, it would look like
      // an ordinary result.
      context.signal.throwIfAborted()
      const reason = errorMessage(error)
      return failed(`Tool ${call.name} failed: ${reason}`, { type: 'fail', reason })
    }
  }

  /**
   * Answers why an entry may not run, or null. The windows are listed anew for each focus_window,
   * because entries before it may have changed them.
   */
  async #findObstacle({ name, args }: CuaToolCall, { allowedApps }: CuaActionContext): Promise<string | null> {
    const { safety, windows } = this.#desktop
    // A missing list and an empty one both mean that no limit is set.
    if (!allowedApps?.length) return null
    const targetApp = name === 'focus_window' ? focusWindowTargetApp(args, await windows.listOpenWindows()) : undefined
    const { allowed, reason } = await safety.checkAppAllowlist(allowedApps, name, undefined, targetApp)
    // The fallback text matters: #runEntry takes an empty reason for no obstacle and would run the
    // entry.
    return allowed ? null : reason || 'App not allowed'
  }
}
