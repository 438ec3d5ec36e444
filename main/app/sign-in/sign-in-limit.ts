const BURST_MS = 1_000
const WINDOW_MS = 60_000
const NOTICES_PER_WINDOW = 10

/** Each sign-in asks the cloud worker for a token, so a page that repeats itself is slowed down here, user by user. */
export class SignInLimit {
  readonly #now: () => number
  readonly #noticeTimes = new Map<string, number[]>()

  constructor(now: () => number) {
    this.#now = now
  }

  /** Answers why the user has to wait, or null. */
  refuse(userId: string): 'rate_limited_burst' | 'rate_limited_window' | null {
    const now = this.#now()
    const recent = (this.#noticeTimes.get(userId) ?? []).filter((time) => time > now - WINDOW_MS)
    if (recent.length > 0 && now - recent.at(-1)! < BURST_MS) return 'rate_limited_burst'
    if (recent.length >= NOTICES_PER_WINDOW) return 'rate_limited_window'
    this.#noticeTimes.set(userId, [...recent, now])
    return null
  }
}
