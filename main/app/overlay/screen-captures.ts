/** Pictures of the screen and of other programs' windows for the chat. */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { pushToWindow } from '../page-pushes.ts'
import type { OverlayWindow } from './overlay-window.ts'

const SELECTION_MS = 30_000
/** How long the hidden overlay may still be on the screen. */
const HIDING_MS = 120

export type Screenshot = {
  id: string
  type: 'image'
  name: string
  path: string
  mimeType: 'image/png' | 'image/jpeg'
  dataUrl: string
  size: number
}

type Dependencies = {
  overlay: Pick<OverlayWindow, 'mainWindow' | 'ghostMode' | 'logSpacesState'>
  /** A JPEG data URL of the screen without the app's own windows. */
  captureScreenshot: () => Promise<string>
  /** A data URL of the window alone. */
  captureWindow: (id: number, width: number) => Promise<string>
  runTool: (program: string, args: string[], options: { timeout: number }) => Promise<unknown>
  platform: NodeJS.Platform
  logMain: (message: string) => void
}

export class ScreenCaptures {
  readonly #dependencies: Dependencies
  #screenshots = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * null without an overlay, when the user cancels the selection and when a model gets no picture. Only macOS lets the user
   * select a part of the screen; elsewhere they get all of it, or the reason why not.
   */
  async captureScreenForChat(interactive: boolean): Promise<Screenshot | null> {
    const { overlay, platform, logMain } = this.#dependencies
    if (!overlay.mainWindow) return null
    if (interactive && platform === 'darwin') return this.#captureSelection()
    const start = Date.now()
    try {
      const screenshot = await this.#captureWholeScreen()
      logMain(`[see_screen] daemon capture took ${Date.now() - start}ms`)
      return screenshot
    } catch (error) {
      logMain(`[see_screen] daemon capture failed after ${Date.now() - start}ms: ${errorMessage(error)}`)
      if (interactive) throw error
      return null
    }
  }

  async captureWindowThumbnail(windowId: number, width = 280): Promise<string | null> {
    const { captureWindow, logMain } = this.#dependencies
    if (!Number.isSafeInteger(windowId)) return null
    try {
      return await captureWindow(windowId, width)
    } catch (error) {
      logMain(`[thumbnail] window ${windowId} not captured: ${errorMessage(error)}`)
      return null
    }
  }

  async #captureWholeScreen(): Promise<Screenshot> {
    const dataUrl = await this.#dependencies.captureScreenshot()
    const picture = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64')
    const path = join(tmpdir(), `tarvio-screenshot-${randomUUID()}.jpg`)
    await writeFile(path, picture, { mode: 0o600, flag: 'wx' }) // others use that folder too
    return this.#describe('image/jpeg', path, picture, dataUrl)
  }

  async #captureSelection(): Promise<Screenshot | null> {
    const { overlay, runTool, logMain } = this.#dependencies
    const window = overlay.mainWindow!
    const { ghostMode } = overlay
    try {
      if (ghostMode) {
        window.hide()
        await wait(HIDING_MS)
      } else {
        window.setCaptureProtection(true) // keeps the overlay out of the picture
      }
      const path = join(tmpdir(), `tarvio-screenshot-${Date.now()}.png`)
      await runTool('/usr/sbin/screencapture', ['-i', path], { timeout: SELECTION_MS })
      if (!existsSync(path)) return null // cancelled
      const picture = await readFile(path)
      return this.#describe('image/png', path, picture, toDataUrl('image/png', picture))
    } catch (error) {
      logMain(`[screenshot] capture failed: ${errorMessage(error)}`)
      return null
    } finally {
      if (!window.gone) {
        if (ghostMode) window.show()
        window.setCaptureProtection(overlay.ghostMode) // it may have been switched meanwhile
        pushToWindow(window, 'tarvio:window-shown')
      }
      overlay.logSpacesState('screenshot finish')
    }
  }

  #describe(mimeType: Screenshot['mimeType'], path: string, picture: Buffer, dataUrl: string): Screenshot {
    const name = `screenshot ${++this.#screenshots}.${mimeType === 'image/png' ? 'png' : 'jpg'}`
    return { id: randomUUID(), type: 'image', name, path, mimeType, dataUrl, size: picture.length }
  }
}

function toDataUrl(mimeType: string, picture: Buffer): string {
  return `data:${mimeType};base64,${picture.toString('base64')}`
}
