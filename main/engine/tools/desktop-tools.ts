import { setTimeout as wait } from 'node:timers/promises'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

/** An application that takes longer to open is on its way. */
const OPENING_TIMEOUT_MS = 3_000
const MAX_START_MS = 60_000

type Dependencies = {
  system: Pick<SystemHost, 'openAddress' | 'notify'>
  /** The display with the overlay, without the app's own windows; null when there is no picture. */
  captureScreen: () => Promise<{ dataUrl: string } | null>
  programs: Pick<LocalPrograms, 'run'>
  platform: NodeJS.Platform
}

export function createDesktopTools({ system, captureScreen, programs, platform }: Dependencies) {
  const isMac = platform === 'darwin'
  return {
    async see_screen() {
      const picture = await captureScreen()
      if (picture) {
        return { screen_observation: 'Screenshot attached as image.', __screenshot_dataUrl: picture.dataUrl }
      }
      const error = 'Screen capture was unavailable or cancelled.'
      return isMac ? { error } : { error, hint: 'Tarvio can see the screen on macOS only.' }
    },

    async open_url(args) {
      const url = textOf(args['url'])
      try {
        await system.openAddress(url)
        return { success: true, url }
      } catch (error) {
        return { success: false, error: errorMessage(error) }
      }
    },

    /** Only a Mac has a command for it. Elsewhere the model isn't offered the tool. */
    open_app: isMac
      ? async (args) => {
          const app = textOf(args['name'])
          const opening = programs.run('open', ['-a', app], MAX_START_MS)
          const outcome = await Promise.race([opening, wait(OPENING_TIMEOUT_MS, undefined, { ref: false })])
          return outcome?.ok === false ? { success: false, error: outcome.error } : { success: true, app }
        }
      : undefined,

    async send_notification({ title, message }) {
      const isShown = system.notify({ title: textOf(title), body: textOf(message) })
      return isShown ? { success: true } : { success: false, error: 'The notification could not be shown.' }
    },
  } satisfies ToolExecutors
}
