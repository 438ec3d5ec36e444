/** One reload at a time, so that no older answer replaces a newer one. Whatever comes during a reload is seen by one more. */
export function reloadInTurn(load: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null
  let next: Promise<void> | null = null

  return function reload(): Promise<void> {
    if (running) {
      next ??= running.then(() => {
        next = null
        return reload()
      })
      return next
    }
    running = load().finally(() => {
      running = null
    })
    return running
  }
}
