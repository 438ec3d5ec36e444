import type { AppPages } from '../app-pages.ts'

/** The browser's clipboard, which only a page in the foreground may use; one that is not takes itself to be for a moment. */
export class Clipboard {
  readonly #pages: AppPages
  /** One call after the other, or the end of one would take the focus from the next. */
  #lastCall: Promise<unknown> = Promise.resolve()

  constructor(pages: AppPages) {
    this.#pages = pages
  }

  async read(): Promise<string> {
    return String(await this.#call('navigator.clipboard.readText()'))
  }

  async write(text: string): Promise<void> {
    await this.#call(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
  }

  #call(expression: string): Promise<unknown> {
    const call = this.#lastCall.then(() => this.#callNow(expression))
    this.#lastCall = call.catch(() => {})
    return call
  }

  async #callNow(expression: string): Promise<unknown> {
    const page = this.#pages.current()
    if (!page) throw new Error('The clipboard can be used only while a window is open')
    if (page.window.focused) return page.evaluate(expression)
    await page.devtools.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    try {
      return await page.evaluate(expression)
    } finally {
      await page.devtools.send('Emulation.setFocusEmulationEnabled', { enabled: false })
    }
  }
}
