import type { DesktopController } from '../../../computer-use/dispatcher/desktop-controller.ts'
import { toPictureContent } from '../../../computer-use/dispatcher/picture-content.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { toolErrorResult, toolTextResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

type Dependencies = { desktopController: Pick<DesktopController, 'getComputerUseDispatcher'> }

/** Hands a whole task over. It goes with the run, also while it still waits for those of others. */
export function createComputerTool({ desktopController }: Dependencies) {
  return {
    async control_computer({ task, return_screenshot, timeout_seconds }, { run }) {
      const dispatcher = desktopController.getComputerUseDispatcher()
      if (!dispatcher) {
        return toolErrorResult(
          'Tarvio desktop controller is unavailable. Use direct desktop tools or ask the user to enable the desktop controller.',
        )
      }
      const { success, result, errors, finalScreenshot } = await dispatcher.dispatch(textOf(task), {
        returnScreenshot: !!return_screenshot,
        timeoutMs: Number(timeout_seconds) * 1_000 || undefined,
        signal: run.signal,
      })
      if (!success) {
        if (errors.length === 0) return toolErrorResult('control_computer failed')
        // What was done by then must not be done again.
        return toolErrorResult([errors.join('; '), result].filter(Boolean).join('\n\n'))
      }
      const { content } = toolTextResult(result)
      return { content: [...content, ...(finalScreenshot ? [toPictureContent(finalScreenshot)] : [])] }
    },
  } satisfies AgentToolExecutors
}
