import { settle } from '../../window-bridge/result.ts'

/**
 * Shows the latest picture of the page in an agent's browser, and each that follows. Pixels; whole where no width is given.
 * Returns the function that ends it.
 */
export function followPage(agentId: string, width: number | null, show: (picture: string) => void): () => void {
  /** A page that stands still sends no other, and the first answer may come after one that was pushed. */
  let isAwaited = true
  const leave = tarvio.onEmbeddedBrowserFrame(agentId, (picture) => {
    isAwaited = false
    show(picture)
  })
  void settle(tarvio.embeddedBrowserGetFrame(agentId, width)).then((answer) => {
    if (isAwaited && answer.ok && answer.value) show(answer.value)
  })
  return () => {
    isAwaited = false
    leave()
  }
}
