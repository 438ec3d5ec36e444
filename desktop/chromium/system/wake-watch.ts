import type { Off, SystemHost } from '../../desktop-shell.ts'
import type { AppPages } from '../app-pages.ts'

type Listener = Parameters<SystemHost['onWake']>[0]

const CHECK_MS = 1_000
const ASLEEP_MS = 3_000

/** Only a page hears of the screen lock, through the browser's idle detector. */
const REPORT_SCREEN_STATE = `(async () => {
  const detector = new IdleDetector()
  detector.addEventListener('change', () => tellHost('screen', detector.screenState))
  await detector.start()
})()`

/** Notices that the computer was asleep by the clock, which has then moved on further than the timer. */
export class WakeWatch {
  readonly #listeners: Listener[] = []
  readonly #stop: Off[] = []
  readonly #pages: AppPages

  constructor(pages: AppPages) {
    this.#pages = pages
  }

  onWake(run: Listener) {
    this.#listeners.push(run)
    if (this.#listeners.length === 1) this.#start()
  }

  close() {
    for (const stop of this.#stop.splice(0)) stop()
  }

  #start() {
    let lastCheck = Date.now()
    const timer = setInterval(() => {
      const now = Date.now()
      if (now - lastCheck > ASLEEP_MS) this.#announce('resume', now - lastCheck)
      lastCheck = now
    }, CHECK_MS).unref()
    this.#stop.push(() => clearInterval(timer), this.#watchScreenLock())
  }

  /** Every window reports each change, and a new one says nothing at first: only the step from locked to unlocked counts. */
  #watchScreenLock(): Off {
    let locked = false
    this.#pages.hear('screen', (state) => {
      if (locked && state === 'unlocked') this.#announce('unlock-screen', 0)
      locked = state === 'locked'
    })
    return this.#pages.onLoaded((page) => {
      // Some systems do not tell whether the screen is locked; resuming is then all there is.
      page
        .evaluate(REPORT_SCREEN_STATE)
        .catch((error) => console.warn(`[desktop] no screen lock events: ${error.message}`))
    })
  }

  #announce(...event: Parameters<Listener>) {
    for (const run of this.#listeners) run(...event)
  }
}
