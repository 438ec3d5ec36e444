import { join } from 'node:path'
import type { AgentBrowser, DevTools } from '../../desktop-shell.ts'
import { OffscreenPage } from '../../offscreen-page.ts'
import { BrowserProcess } from '../browser-process.ts'
import type { DevToolsConnection } from '../devtools-connection.ts'
import { FrameCapture } from './frame-capture.ts'

const FLAGS = [
  '--headless=new',
  '--no-startup-window',
  '--disable-gpu',
  '--mute-audio',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  // Pages of the browser's own that nobody sees here, and questions: they would take every click into the page that asks.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,FedCm,WebIdentityDigitalCredentials',
  '--disable-blink-features=GetDisplayMedia',
]

type Options = {
  folder: string
  /** Resolves when no earlier process uses the folder any more. */
  folderFree: Promise<unknown>
  findBrowser: () => string | null
  userAgent: string
  nextPageId: () => number
}
type TargetInfo = { targetId: string; type: string; openerId?: string }

/** Starts with its first page, and again with the next one should the process ever die. */
export class PartitionBrowser {
  readonly #options: Options
  readonly #pages = new Map<string, OffscreenPage>()
  readonly #sessions = new Map<string, DevTools>()
  #running: Promise<BrowserProcess> | null = null
  #folderFree: Promise<unknown>
  #closed = false

  constructor(options: Options) {
    this.#options = options
    this.#folderFree = options.folderFree
  }

  async newPage(options: Parameters<AgentBrowser['newPage']>[0]): Promise<OffscreenPage> {
    if (this.#closed) throw new Error('The browser is closed')
    this.#running ??= this.#start()
    const { connection } = await this.#running
    // Tabs that share a window stop painting.
    const { targetId } = await connection.browser.send('Target.createTarget', { url: 'about:blank', newWindow: true })
    const session = this.#sessions.get(targetId)
    if (!session) throw new Error('The browser closed the page at once')
    const page = this.#createPage(connection, session, targetId)
    await page.setUp(options)
    return page
  }

  #createPage(connection: DevToolsConnection, session: DevTools, targetId: string): OffscreenPage {
    const page = new OffscreenPage({
      id: this.#options.nextPageId(),
      session,
      openSession: (id) => connection.session(id),
      closeTarget: () => connection.browser.send('Target.closeTarget', { targetId }),
      createFrames: (pictures) => new FrameCapture(pictures),
    })
    this.#pages.set(targetId, page)
    return page
  }

  /** Resolves when the data is saved and the folder is free. */
  async close(): Promise<void> {
    this.#closed = true
    const running = await this.#running?.catch(() => null)
    await running?.close()
    await this.#folderFree
  }

  async #start(): Promise<BrowserProcess> {
    try {
      await this.#folderFree
      const executable = this.#options.findBrowser()
      if (!executable) throw new Error('No Chromium or Chrome is installed')
      const { folder, userAgent } = this.#options
      const process = new BrowserProcess({
        executable,
        userDataFolder: folder,
        // Chromium would keep copies of the pages elsewhere, where they outlived the folder.
        flags: [...FLAGS, `--user-agent=${userAgent}`, `--disk-cache-dir=${join(folder, 'cache')}`],
      })
      this.#folderFree = process.ended
      process.connection.closed.then(() => this.#forgetProcess())
      await this.#attachToTargets(process)
      return process
    } catch (error) {
      this.#running = null
      throw error
    }
  }

  async #attachToTargets(process: BrowserProcess) {
    const { connection } = process
    const { browser } = connection
    browser.on(
      'Target.attachedToTarget',
      ({ sessionId, targetInfo }: { sessionId: string; targetInfo: TargetInfo }) => {
        const session = connection.session(sessionId)
        const { targetId, type, openerId } = targetInfo
        const opener = this.#pages.get(openerId ?? '')
        if (opener) opener.announceWindow(this.#createPage(connection, session, targetId))
        else if (type === 'page') this.#sessions.set(targetId, session)
        // Every new target waits for this, workers too. It fails only when the target has gone meanwhile.
        session.send('Runtime.runIfWaitingForDebugger').catch(() => {})
        // The page that has opened it is gone, so nobody would ever see it.
        if (openerId && !opener) browser.send('Target.closeTarget', { targetId }).catch(() => {})
      },
    )
    browser.on('Target.detachedFromTarget', ({ targetId }: { targetId: string }) => this.#forgetPage(targetId))
    const everyTarget = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }
    await browser.send('Target.setAutoAttach', everyTarget).catch(async () => {
      await process.version
      throw new Error(`The browser did not start: ${process.errorOutput.trim()}`)
    })
    // Every page could fill the user's folder for downloads, and nobody would see it.
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny' })
  }

  #forgetPage(targetId: string) {
    const page = this.#pages.get(targetId)
    this.#pages.delete(targetId)
    this.#sessions.delete(targetId)
    page?.markClosed()
  }

  #forgetProcess() {
    this.#running = null
    for (const [targetId, page] of this.#pages) {
      if (!this.#closed) page.markCrashed('the browser ended')
      this.#forgetPage(targetId)
    }
  }
}
