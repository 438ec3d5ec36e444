/**
 * One reload at a time, so that no older answer replaces a newer one. Whatever comes during a reload is seen by one more, which
 * gets no `news`: what was told meanwhile may be older than what is there by then.
 */
export function reloadInTurn<News = never>(load: (news?: News) => Promise<void>): (news?: News) => Promise<void> {
  let running: Promise<void> | null = null
  let next: Promise<void> | null = null

  return function reload(news?: News): Promise<void> {
    if (running) {
      next ??= running.then(() => {
        next = null
        return reload()
      })
      return next
    }
    running = load(news).finally(() => {
      running = null
    })
    return running
  }
}
