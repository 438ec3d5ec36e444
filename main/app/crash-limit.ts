const REPEATED_CRASH_MS = 60_000

/** A window whose page crashed may open again at once, but not twice within a minute: it would crash for ever. */
export class CrashLimit {
  #crashedLately = false

  mayReopen(): boolean {
    if (this.#crashedLately) return false
    this.#crashedLately = true
    const forget = () => {
      this.#crashedLately = false
    }
    setTimeout(forget, REPEATED_CRASH_MS).unref()
    return true
  }
}
