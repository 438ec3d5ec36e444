const MAX_CAPTURE_MS = 1_000

type Dependencies = {
  /** Answers a picture of the page as base64 text. */
  takePicture: () => Promise<string>
  show: (picture: Buffer) => void
}

/** Takes pictures of a page at a steady rate and shows those that differ from the one before. */
export class FrameCapture {
  readonly #dependencies: Dependencies
  #timer: NodeJS.Timeout | undefined
  #capturing = false
  #lastPicture = ''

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

  async #capture() {
    if (this.#capturing) return
    this.#capturing = true
    const picture = await this.#takePictureInTime()
    this.#capturing = false
    if (!picture || picture === this.#lastPicture || !this.#timer) return
    this.#lastPicture = picture
    this.#dependencies.show(Buffer.from(picture, 'base64'))
  }

  /** Some captures begun during a navigation are never answered, and a crashed page refuses them: the next one counts. */
  async #takePictureInTime(): Promise<string | null> {
    const { promise: tooLate, resolve } = Promise.withResolvers<null>()
    const timer = setTimeout(resolve, MAX_CAPTURE_MS, null).unref()
    const picture = this.#dependencies.takePicture().catch(() => null)
    return Promise.race([picture, tooLate]).finally(() => clearTimeout(timer))
  }
}
