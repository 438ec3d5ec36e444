/** The pages' requests about the windows of other programs, which a prompt can take along. */
import type { Done } from '../../window-bridge/providers.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { WindowTexts } from '../cli/window-texts/window-texts.ts'
import type { DesktopWindows } from '../computer-use/desktop/desktop.ts'
import type { ScreenCaptures } from './overlay/screen-captures.ts'
import type { AnswerRequest } from './page-calls.ts'

const CAPTURE_WIDTH = 800

type Dependencies = {
  desktop: { windows: Pick<DesktopWindows, 'listWindows' | 'focusProcessByPid'> }
  windowTexts: Pick<WindowTexts, 'extractAccessibilityTree'>
  screenCaptures: Pick<ScreenCaptures, 'captureWindowThumbnail'>
}

export function answerWindowRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { desktop, windowTexts, screenCaptures } = dependencies
  /** Pages ask every few seconds, so what cannot be listed is no news for the log. */
  const listWindows = async () => {
    try {
      return await desktop.windows.listWindows(process.pid)
    } catch {
      return []
    }
  }
  const readText = async (ownerName: string, ownerPID: number) => {
    try {
      return await windowTexts.extractAccessibilityTree(ownerName, ownerPID)
    } catch {
      return '[Accessibility unavailable]'
    }
  }

  answer('dori:list-windows', listWindows)
  answer('dori:get-active-window', async () => (await listWindows())[0] ?? null)
  answer('dori:get-window-thumbnail', (windowId) => screenCaptures.captureWindowThumbnail(windowId))
  answer('dori:capture-window-context', async (windowId, ownerName, ownerPID) => {
    const [screenshot, a11yTree] = await Promise.all([
      screenCaptures.captureWindowThumbnail(windowId, CAPTURE_WIDTH),
      readText(ownerName, ownerPID),
    ])
    return { screenshot, a11yTree }
  })
  answer('dori:focus-window', async (ownerPID): Promise<Done> => {
    try {
      await desktop.windows.focusProcessByPid(ownerPID)
      return { success: true }
    } catch (error) {
      return { success: false, error: errorMessage(error) }
    }
  })
}
