/**
 * The windows that show the app's page, and the calls of these pages. Electron's own list of windows is longer: the agents'
 * browser pages and the sign-in pop-ups are windows too, and must never reach the app's services.
 */
import { app, ipcMain, protocol, session, type WebContents } from 'electron'
import { settle } from '../../window-bridge/result.ts'
import type { AppWindow, PageCalls, PageFile, WindowHost, WindowOptions } from '../desktop-shell.ts'
import { ElectronWindow } from './electron-window.ts'
import { FILE_CHANNEL, MESSAGE_CHANNEL, REQUEST_CHANNEL } from './page-channels.ts'
import { toPlainData } from './plain-data.ts'

const ATTACHMENT_SCHEME = 'tarvio-attachment'

export class AppWindows implements WindowHost {
  readonly floatingOverlays = true
  readonly #open = new Map<WebContents, ElectronWindow>()
  readonly #allClosedListeners: (() => void)[] = []

  constructor() {
    // Not a standard scheme: those are read like http, where the colon of an owner such as "draft:<id>" is invalid.
    const privileges = { secure: true, supportFetchAPI: true, stream: true }
    protocol.registerSchemesAsPrivileged([{ scheme: ATTACHMENT_SCHEME, privileges }])
    app.whenReady().then(() => this.#keepPermissionsForAppPages())
  }

  expect() {} // Electron runs already, and a window of it is there at once

  open(options: WindowOptions): AppWindow {
    const window = new ElectronWindow(options)
    const { page } = window
    this.#open.set(page, window)
    window.on('closed', () => {
      this.#open.delete(page)
      if (this.#open.size === 0) for (const run of this.#allClosedListeners) run()
    })
    return window
  }

  all(): AppWindow[] {
    return [...this.#open.values()]
  }

  onAllClosed(run: () => void) {
    this.#allClosedListeners.push(run)
  }

  serve(calls: PageCalls) {
    ipcMain.handle(REQUEST_CHANNEL, async ({ sender }, channel: string, args: unknown[]) => {
      const window = this.#open.get(sender)
      if (!window) return { ok: false, error: 'Only pages of the app are answered' }
      // Answered as a record, because Electron would put words of its own before the message of an error.
      return toPlainData(await settle(calls.request(window, channel, toPlainData(args) as unknown[])))
    })
    ipcMain.on(MESSAGE_CHANNEL, ({ sender }, channel: string, args: unknown[]) => {
      const window = this.#open.get(sender)
      if (window) calls.message(window, channel, toPlainData(args) as unknown[])
    })
  }

  serveAttachments(run: (url: string) => Promise<PageFile>) {
    protocol.handle(ATTACHMENT_SCHEME, async ({ url }) => {
      const { status, type, body } = await run(url)
      return new Response(body, { status, headers: { 'content-type': type } })
    })
  }

  onFileGiven(run: (path: string) => void) {
    ipcMain.on(FILE_CHANNEL, ({ sender }, path: string) => {
      if (this.#open.has(sender)) run(path)
    })
  }

  /** Electron grants every page everything. Frames inside the app's page and sign-in pop-ups show pages of others. */
  #keepPermissionsForAppPages() {
    const isAppPage = (page: WebContents | null, { isMainFrame }: { isMainFrame: boolean }) =>
      isMainFrame && page !== null && this.#open.has(page)
    session.defaultSession.setPermissionRequestHandler((page, _permission, answer, details) =>
      answer(isAppPage(page, details)),
    )
    session.defaultSession.setPermissionCheckHandler((page, _permission, _origin, details) => isAppPage(page, details))
  }
}
