import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentBrowser, AgentPage, AgentPageEvents, DevTools, Off } from './desktop-shell.ts'

/** Answered by the browser itself; every other call to a crashed page waits until it is loaded again. */
const ANSWERED_AFTER_CRASH = [
  'Fetch.enable',
  'Fetch.continueRequest',
  'Fetch.continueWithAuth',
  'Fetch.failRequest',
  'Page.navigate',
  'Page.reload',
  'Page.getNavigationHistory',
  'Page.navigateToHistoryEntry',
]
const CAPTURE = 'Page.captureScreenshot'
/** Some that are begun during a navigation are never answered. */
const MAX_CAPTURE_MS = 3_000
const SWAP_RETRY_MS = 10
const MAX_SWAP_MS = 2_000

type Dependencies = {
  id: number
  session: DevTools
  openSession: AgentPage['openSession']
  closeTarget: () => Promise<void>
  createFrames: (page: { takePicture: () => Promise<string>; show: (jpeg: Buffer) => void }) => Frames
}
/** Shows what the page looks like, at most as often as the rate says. */
export interface Frames {
  setRate(framesPerSecond: number): void
  close(): void
}

/** A page that nobody sees, driven over the DevTools protocol; the same in every desktop host. */
export class OffscreenPage implements AgentPage {
  readonly id: number
  readonly devtools: DevTools
  readonly openSession: AgentPage['openSession']
  readonly #session: DevTools
  readonly #closeTarget: () => Promise<void>
  readonly #events = new EventEmitter<AgentPageEvents>().setMaxListeners(0)
  readonly #frames: Frames
  #state: 'alive' | 'crashed' | 'gone' = 'alive'
  #size = { width: 0, height: 0 }
  #lastCapture: Promise<unknown> = Promise.resolve()

  constructor({ id, session, openSession, closeTarget, createFrames }: Dependencies) {
    this.id = id
    this.openSession = openSession
    this.#session = session
    this.#closeTarget = closeTarget
    this.devtools = {
      send: (method, params) => (method === CAPTURE ? this.#capture(params) : this.#send(method, params)),
      on: session.on,
    }
    this.#frames = createFrames({
      takePicture: () => this.#takePicture({ format: 'jpeg', quality: 75, optimizeForSpeed: true }),
      show: (jpeg) => this.#events.emit('frame', jpeg),
    })
  }

  async setUp({ width, height, framesPerSecond }: Parameters<AgentBrowser['newPage']>[0]) {
    this.#size = { width, height }
    await Promise.all([
      this.#send('Page.enable'),
      this.#setSize(),
      this.#send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    ])
    this.#session.on('Inspector.targetCrashed', () => this.markCrashed('crashed'))
    this.#session.on('Page.frameNavigated', ({ frame }: { frame: { parentId?: string } }) => {
      if (this.#state === 'crashed') this.#state = 'alive'
      // A picture of the page before that was lost leaves this one shifted: clicks would go past its frames of other sites.
      if (!frame.parentId) this.#setSize().catch(() => {}) // it has gone
    })
    this.#forgetBlankPage()
    this.#frames.setRate(framesPerSecond)
  }

  get gone(): boolean {
    return this.#state === 'gone'
  }

  setFrameRate(framesPerSecond: number) {
    if (!this.gone) this.#frames.setRate(framesPerSecond)
  }

  async capture(): Promise<Buffer> {
    return Buffer.from(await this.#takePicture({ format: 'png' }), 'base64')
  }

  close() {
    // Fails when the page or its browser has just gone by itself.
    if (!this.gone) this.#closeTarget().catch(() => {})
  }

  on<K extends keyof AgentPageEvents>(event: K, run: (...args: AgentPageEvents[K]) => void): Off {
    const listeners = this.#events as EventEmitter
    listeners.on(event, run)
    return () => listeners.off(event, run)
  }

  announcePopup(url: string) {
    this.#events.emit('popup', url)
  }

  /** As large as this page. */
  announceWindow(page: OffscreenPage) {
    page.setUp({ ...this.#size, framesPerSecond: 0 }).catch(() => {}) // it was closed at once
    this.#events.emit('window', page)
  }

  markCrashed(reason: string) {
    if (this.#state !== 'alive') return
    this.#state = 'crashed'
    this.#events.emit('crashed', reason)
  }

  markClosed() {
    if (this.gone) return
    this.#state = 'gone'
    this.#frames.close()
    this.#events.emit('closed')
  }

  async #takePicture(options: object): Promise<string> {
    return (await this.#capture(options)).data
  }

  #setSize() {
    return this.#send('Emulation.setDeviceMetricsOverride', { ...this.#size, deviceScaleFactor: 1, mobile: false })
  }

  /** One after the other: while a smaller picture is taken, the page itself is smaller, and would stay so. */
  async #capture(options?: object) {
    const earlier = this.#lastCapture
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#lastCapture = promise
    await earlier
    const timer = setTimeout(resolve, MAX_CAPTURE_MS).unref()
    return this.#send(CAPTURE, options).finally(() => {
      clearTimeout(timer)
      resolve()
    })
  }

  async #send(method: string, params?: object) {
    const giveUpAt = performance.now() + MAX_SWAP_MS
    while (true) {
      if (this.#state === 'crashed' && !ANSWERED_AFTER_CRASH.includes(method))
        throw new Error(`${method}: the page crashed`)
      try {
        return await this.#session.send(method, params)
      } catch (error) {
        if (!isBetweenRenderers(error) || performance.now() > giveUpAt) throw error
        await wait(SWAP_RETRY_MS)
      }
    }
  }

  /** Or "back" would lead from the first real page to the blank one that the tab was opened with. */
  #forgetBlankPage() {
    const off = this.#session.on('Page.frameNavigated', ({ frame }: { frame: { parentId?: string; url: string } }) => {
      if (frame.parentId || frame.url === 'about:blank') return
      off()
      this.#send('Page.resetNavigationHistory').catch(() => {})
    })
  }
}

/** A navigation to another site moves the page to another renderer; for some milliseconds Chromium then takes no calls. */
function isBetweenRenderers(error: unknown): boolean {
  return error instanceof Error && error.message.includes('Not attached to an active page')
}
