import { setTimeout as delay } from 'node:timers/promises'
import type { AppHost } from '../desktop-shell.ts'

/** Browsers need a moment to save their data; one that hangs ends with this process all the same. */
const MAX_CLOSING_MS = 5_000

type QuitListener = Parameters<AppHost['onBeforeQuit']>[0]

/** Ends the process in order: whoever has unfinished work may hold the quit, then the windows close, then everything stops. */
export class AppLife {
  readonly #closeWindows: () => Promise<void>
  readonly #beforeQuit: QuitListener[] = []
  readonly #willQuit: (() => void)[] = []
  #quitting = false

  constructor(closeWindows: () => Promise<void>) {
    this.#closeWindows = closeWindows
    // The last one comes when the terminal closes in which the app was started.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => this.quit())
  }

  readonly onBeforeQuit: AppHost['onBeforeQuit'] = (run) => {
    this.#beforeQuit.push(run)
  }

  readonly onWillQuit: AppHost['onWillQuit'] = (run) => {
    this.#willQuit.push(run)
  }

  /** In a turn of its own, so that the caller comes to its end first. */
  readonly quit = () => {
    if (this.#quitting) return
    this.#quitting = true
    setImmediate(() => this.#quitNow())
  }

  async #quitNow() {
    let held = false
    const hold = () => {
      held = true
      this.#quitting = false
    }
    for (const run of this.#beforeQuit) attempt(() => run({ hold }))
    if (held) return
    const closed = this.#closeWindows().catch((error) => console.error(error))
    await Promise.race([closed, delay(MAX_CLOSING_MS)])
    for (const run of this.#willQuit) attempt(run)
    process.exit()
  }
}

/** One that fails must not keep the others from saving and stopping their work. */
function attempt(run: () => void) {
  try {
    run()
  } catch (error) {
    console.error(error)
  }
}
