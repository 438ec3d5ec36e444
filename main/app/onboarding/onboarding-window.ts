/** The window of the onboarding wizard. It shows nothing but the wizard: every other address opens in the default browser. */
import { join } from 'node:path'
import type { AppWindow, DesktopShell, Rect } from '../../../desktop/desktop-shell.ts'
import { CrashLimit } from '../crash-limit.ts'
import { nearestDisplay } from '../nearest-display.ts'
import { pushToWindow } from '../page-pushes.ts'
import { isLocalSignInPage, parseLoopbackCallbackUrl, signInPopupWindowOptions } from '../sign-in/sign-in-addresses.ts'
import { openInDefaultBrowser, withoutQuery } from '../web-addresses.ts'
import { ONBOARDING_LOOK } from '../window-looks.ts'

const WIDTH = 1100
const HEIGHT = 720

type Dependencies = {
  shell: DesktopShell
  logMain: (message: string) => void
  /** A development server's page in place of the packaged one. */
  devAddress?: string
}

export class OnboardingWindow {
  readonly #dependencies: Dependencies
  readonly #crashLimit = new CrashLimit()
  #window: AppWindow | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getOnboardingWindow(): AppWindow | null {
    return this.#window?.gone ? null : this.#window
  }

  /** Opens the window, or brings the open one to the front. */
  createOnboardingWindow() {
    const open = this.getOnboardingWindow()
    if (open) return open.show()
    const { shell, devAddress } = this.#dependencies
    const window = shell.windows.open({
      kind: 'framed',
      ...ONBOARDING_LOOK,
      icon: join(shell.app.resourcesFolder, 'icon.icns'),
      place: () => this.#centre(),
      query: { window: 'onboarding' },
      devAddress,
      popup: (url, own) => {
        this.#log('new window requested', url)
        if (isLocalSignInPage(url)) return signInPopupWindowOptions()
        this.#mayShow(window, url, own)
        return null
      },
      mayNavigate: (url, own) => this.#mayShow(window, url, own),
    })
    this.#window = window
    window.on('ready', () => window.show())
    window.on('closed', () => this.#forget(window))
    window.on('crashed', (reason, exitCode) => this.#replaceCrashed(window, reason, exitCode))
  }

  closeOnboardingWindow() {
    const window = this.getOnboardingWindow()
    this.#window = null
    window?.destroy()
  }

  /** Whether the window itself may show the address; otherwise the address is sent where it belongs. */
  #mayShow(window: AppWindow, url: string, own: boolean): boolean {
    const callback = parseLoopbackCallbackUrl(url)
    if (callback) {
      this.#log('forwarding loopback auth callback to renderer', url)
      pushToWindow(window, 'auth:callback', callback)
      window.show()
      return false
    }
    if (own) {
      const query = new URL(url).searchParams
      if (!this.#dependencies.devAddress || query.get('window') === 'onboarding') return true
      window.loadQuery({ ...Object.fromEntries(query), window: 'onboarding' })
      return false
    }
    this.#log('navigation BLOCKED, routing external', url)
    const { shell, logMain } = this.#dependencies
    void openInDefaultBrowser(shell.system, url, (message) => logMain(`[onboarding] openExternal failed: ${message}`))
    return false
  }

  #replaceCrashed(window: AppWindow, reason: string, exitCode: number) {
    this.#dependencies.logMain(`[onboarding] renderer gone: reason=${reason} exitCode=${exitCode}`)
    const wasOpen = this.#window === window
    this.#forget(window)
    if (!window.gone) window.destroy()
    if (wasOpen && this.#crashLimit.mayReopen()) this.createOnboardingWindow()
  }

  #forget(window: AppWindow) {
    if (this.#window === window) this.#window = null
  }

  /** A laptop's screen may be lower than the wizard, whose title bar would lie above it. */
  #centre(): Rect {
    const { screen } = this.#dependencies.shell
    const { workArea } = nearestDisplay(screen.displays(), screen.pointer())
    const width = Math.min(WIDTH, workArea.width)
    const height = Math.min(HEIGHT, workArea.height)
    return {
      x: workArea.x + Math.round((workArea.width - width) / 2),
      y: workArea.y + Math.round((workArea.height - height) / 2),
      width,
      height,
    }
  }

  #log(decision: string, url: string) {
    const line = `${decision}: ${withoutQuery(url)}`
    console.log(`[onboarding-window] ${line}`)
    this.#dependencies.logMain(`[onboarding] ${line}`)
  }
}
