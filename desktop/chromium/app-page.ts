import type { AppWindow, DevTools, PageCalls, PageFile, WindowOptions } from '../desktop-shell.ts'
import { isOwnPage, pageAddress } from '../page-address.ts'
import type { AppPage } from './app-pages.ts'
import { PageBridge } from './page-bridge.ts'
import { answerPageRequests, PAGE_ORIGIN } from './page-requests.ts'
import { askAboutPopups } from './popups.ts'
import type { WindowTarget } from './window-browser.ts'

const PERMISSIONS = [
  'microphone',
  'notifications',
  'clipboard-read',
  'clipboard-write',
  'idle-detection',
  'window-management',
  'loopback-network', // or the page could neither fetch from the app's own local servers nor show their pages in frames
]

/** What the pages of all windows have in common. */
export interface PageServices {
  /** Runs in every page before its own code. */
  readonly script: string
  readonly calls: PageCalls
  /** Answers what a page loads; null leaves it to the network. */
  read(url: string): Promise<PageFile | null>
}

const PACKAGED_PAGE = `${PAGE_ORIGIN}/`

type Options = {
  window: AppWindow
  target: WindowTarget
  services: PageServices
  devAddress?: string
  popup: WindowOptions['popup']
  mayNavigate: WindowOptions['mayNavigate']
  loaded: () => void
  told: (subject: string, value: unknown) => void
}

/** The app's page in one window. */
export class ChromiumPage implements AppPage {
  readonly window: AppWindow
  readonly devtools: DevTools
  readonly #options: Options
  readonly #bridge: PageBridge
  #address = ''

  constructor(options: Options) {
    const { window, target, services, devAddress, told } = options
    this.window = window
    this.devtools = target.page
    this.#options = options
    this.#bridge = new PageBridge({
      page: target.page,
      frameId: target.id,
      script: services.script,
      origin: new URL(devAddress ?? PACKAGED_PAGE).origin,
      role: 'app',
      calls: {
        request: (channel, args) => services.calls.request(window, channel, args),
        message: (channel, args) => services.calls.message(window, channel, args),
        told,
      },
    })
  }

  /** Everything that must stand before the first load. */
  async prepare() {
    const { target, services, devAddress, popup, mayNavigate, loaded } = this.#options
    const { devtools } = this
    const isOwn = (url: string) => isOwnPage(url, PACKAGED_PAGE, devAddress)
    askAboutPopups(target, (url) => popup(url, isOwn(url)))
    devtools.on('Page.loadEventFired', () => {
      if (!this.#bridge.connected) return // the empty document that the window began with
      devtools.send('Page.resetNavigationHistory') // or a step back would lead there
      loaded()
    })
    await Promise.all([
      devtools.send('Page.enable'),
      this.#bridge.install(),
      this.#keepKeysAwayFromFrames(),
      answerPageRequests({
        page: devtools,
        frameId: target.id,
        read: services.read,
        mayNavigate: (url) => url === this.#address || mayNavigate(url, isOwn(url)),
      }),
      this.#allowAll(),
    ])
    if (devAddress) target.browser.send('Target.openDevTools', { targetId: target.id })
  }

  async load(query: Record<string, string>) {
    this.#address = pageAddress(this.#options.devAddress ?? PACKAGED_PAGE, query)
    await this.devtools.send('Page.navigate', { url: this.#address })
  }

  push(channel: string, args: unknown[]) {
    this.#bridge.push(channel, args)
  }

  evaluate(expression: string): Promise<unknown> {
    return this.#bridge.evaluate(expression)
  }

  /** A frame with a sandbox has a process of its own, into which the scripts of the page do not reach. */
  async #keepKeysAwayFromFrames() {
    const { target } = this.#options
    this.devtools.on('Target.attachedToTarget', ({ sessionId }) =>
      target.sessionOf(sessionId).send('Page.addScriptToEvaluateOnNewDocument', {
        ...this.#bridge.hostScript,
        runImmediately: true, // the frame may have loaded by now
      }),
    )
    const frames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'iframe' }] }
    await this.devtools.send('Target.setAutoAttach', frames)
  }

  async #allowAll() {
    const { origin } = new URL(this.#options.devAddress ?? PACKAGED_PAGE)
    const { browser } = this.#options.target
    const allow = (name: string) =>
      browser.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' })
    await Promise.allSettled(PERMISSIONS.map(allow)) // an older browser does not know all of them
  }
}
