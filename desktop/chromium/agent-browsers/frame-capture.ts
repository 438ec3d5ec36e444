/** Some captures begun during a navigation are never answered. */
const NEXT_CAPTURE_MS = 1_000

type Dependencies = {
  /** Answers a picture of the page as base64 text. */
  takePicture: () => Promise<string>
  show: (picture: Buffer) => void
}

/** Takes pictures of a page at a steady rate and shows those that differ from the one before. */
export class FrameCapture {
  readonly #dependencies: Dependencies
  #timer: NodeJS.Timeout | undefined
  /** When the capture began that is waited for; 0 for none. */
  #awaited = 0
  #lastPicture = ''
  #lastShown = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  setRate(framesPerSecond: number) {
    this.close()
    if (framesPerSecond <= 0) return
    this.#timer = setInterval(() => this.#capture(), 1_000 / framesPerSecond).unref()
  }

  close() {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  /** One that takes long still counts, or a busy computer would never show anything. A crashed page refuses it. */
  async #capture() {
    const begunAt = performance.now()
    if (this.#awaited && begunAt - this.#awaited < NEXT_CAPTURE_MS) return
    this.#awaited = begunAt
    const picture = await this.#dependencies.takePicture().catch(() => null)
    if (this.#awaited === begunAt) this.#awaited = 0
    if (!picture || picture === this.#lastPicture || begunAt < this.#lastShown || !this.#timer) return
    this.#lastPicture = picture
    this.#lastShown = begunAt
    this.#dependencies.show(Buffer.from(picture, 'base64'))
  }
}
