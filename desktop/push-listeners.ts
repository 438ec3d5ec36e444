import type { PageLink } from '../window-bridge/page-link.ts'

type Listener = { run: (...args: unknown[]) => void }

/** What a page listens to, by channel. */
export class PushListeners {
  readonly #listeners = new Map<string, Set<Listener>>()

  readonly on: PageLink['on'] = (channel, run) => {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners)
    const listener = { run } // the same function may listen twice
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  /** A listener that throws is reported as the browser would do it, and the others still run. */
  deliver(channel: string, args: unknown[]) {
    for (const { run } of [...(this.#listeners.get(channel) ?? [])]) {
      try {
        run(...args)
      } catch (error) {
        queueMicrotask(() => {
          throw error
        })
      }
    }
  }
}
