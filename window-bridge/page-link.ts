/** How a page reaches the main process; the only thing about the window bridge that differs between desktop hosts. */
export interface PageLink {
  /** The operating system as Node names it, or "unknown". */
  platform: string
  /**
   * Rejects with exactly the message of the error that the main process threw. May throw at once when an argument cannot
   * be copied.
   */
  request(channel: string, args: unknown[]): Promise<unknown>
  message(channel: string, args: unknown[]): void
  on(channel: string, run: (...args: unknown[]) => void): () => void
}
