/*
 * Passes a task in words to the desktop controller and turns its result into text and a picture
 * that the model can read. A missing task or controller is answered with an `error` before
 * anything is dispatched. The signal of the turn goes along with the task.
 */
import { isNumber } from '../../../window-bridge/shapes.ts'
import type { DesktopController } from '../../computer-use/dispatcher/desktop-controller.ts'
import { toPictureContent } from '../../computer-use/dispatcher/picture-content.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const TASK_TIMEOUT_SECONDS = 120

type Dependencies = { desktopController: Pick<DesktopController, 'getComputerUseDispatcher'> }

/** Hands a whole task over. It goes with the turn, also while it still waits for those of others. */
export function createComputerTool({ desktopController }: Dependencies) {
  return {
    async control_computer({ task: given, return_screenshot, timeout_seconds }, { signal }) {
      const task = textOf(given).trim()
      if (!task) return { error: 'Missing task.' }
      // Asked for at each call, not once at creation, so a controller that appears or goes away
      // later is noticed.
      const dispatcher = desktopController.getComputerUseDispatcher()
      if (!dispatcher) {
        return {
          error: 'Tarvio desktop controller is unavailable. Use control_screen for direct native desktop automation.',
        }
      }
      // At least one second: 0.2 becomes 1 and is passed on as 1000 ms. Without a number it is 120
      // seconds.
      const seconds = isNumber(timeout_seconds) ? Math.max(timeout_seconds, 1) : TASK_TIMEOUT_SECONDS
      const { success, result, errors, durationMs, taskId, finalScreenshot } = await dispatcher.dispatch(task, {
        returnScreenshot: !!return_screenshot,
        timeoutMs: seconds * 1_000,
        signal,
      })
      // Without errors the second entry is `false` and drops out, as does an empty result.
      // "Copied." with the error "one" gives "Copied.", an empty line, "Errors:" and "- one".
      const told = [result, errors.length > 0 && ['Errors:', ...errors.map((error) => `- ${error}`)].join('\n')]
      const text = told.filter(Boolean).join('\n\n') || '(no output)'
      // The text comes first in `content`, and the picture follows only if the task returned one.
      return {
        ...{ success, result, errors, duration_ms: durationMs, task_id: taskId },
        content: [{ type: 'text', text }, ...(finalScreenshot ? [toPictureContent(finalScreenshot)] : [])],
      }
    },
  } satisfies ToolExecutors
}
