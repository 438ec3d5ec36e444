import { setTimeout as wait } from 'node:timers/promises'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import type { DesktopApps } from '../../computer-use/desktop/desktop.ts'
import type { ToolArguments, ToolTurn } from '../builtin-tool.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

/** An application that takes longer to open is on its way. */
const OPENING_TIMEOUT_MS = 3_000

type Dependencies = {
  system: Pick<SystemHost, 'openAddress' | 'notify'>
  /** The display with the overlay, without the app's own windows; null when there is no picture. */
  captureScreen: () => Promise<{ dataUrl: string; path: string } | null>
  /** Rejects with a sentence where there is none that can be seen. */
  openDesktop: () => Promise<void>
  apps: Pick<DesktopApps, 'openApp'>
}

export function createDesktopTools({ system, captureScreen, openDesktop, apps }: Dependencies) {
  return {
    async see_screen(_args?: ToolArguments, turn?: Pick<ToolTurn, 'externalContext'>) {
      const picture = await captureScreen()
      if (picture) {
        return {
          screen_observation: 'Screenshot attached as image.',
          ...(turn?.externalContext && { file: picture.path }), // a phone shows only what is sent there
          __screenshot_dataUrl: picture.dataUrl,
        }
      }
      const error = 'Screen capture was unavailable or cancelled.'
      const desktop = await settle(openDesktop())
      return desktop.ok ? { error } : { error, hint: desktop.error }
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

    async open_app(args) {
      const app = textOf(args['name'])
      const opening = settle(apps.openApp(app))
      const outcome = await Promise.race([opening, wait(OPENING_TIMEOUT_MS, undefined, { ref: false })])
      return outcome?.ok === false ? { success: false, error: outcome.error } : { success: true, app }
    },

    async send_notification({ title, message }) {
      const isShown = system.notify({ title: textOf(title), body: textOf(message) })
      return isShown ? { success: true } : { success: false, error: 'The notification could not be shown.' }
    },
  } satisfies ToolExecutors
}
