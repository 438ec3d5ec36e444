/**
 * One model at a time has the user's mouse and keyboard. This is the gate within the app; the lock files behind it keep other
 * copies of the app out.
 */
import { setTimeout as wait } from 'node:timers/promises'

export type GatePass = {
  /** It was stopped, and is only clearing up: the next one may wait for it. */
  ending(): void
  leave(): void
}
type Holder = { id: string; isEnding: boolean; left: Promise<void> }

export class DesktopGate {
  #holder: Holder | null = null

  /** Waits only for one that is ending. Answers the id of any other one that is there. */
  async tryEnter(id: string): Promise<{ ok: true; pass: GatePass } | { ok: false; heldBy: string }> {
    while (this.#holder) {
      if (!this.#holder.isEnding) return { ok: false, heldBy: this.#holder.id }
      await this.#holder.left
    }
    return { ok: true, pass: this.#take(id) }
  }

  /** null when it is still taken at the end of the time. Throws the signal's reason. */
  async enter(id: string, timeoutMs: number, signal: AbortSignal): Promise<GatePass | null> {
    const ended = new AbortController()
    const isOver = wait(timeoutMs, true, { signal: AbortSignal.any([signal, ended.signal]) })
    isOver.catch(() => {})
    try {
      while (this.#holder) {
        if (await Promise.race([this.#holder.left.then(() => false), isOver])) return null
      }
      signal.throwIfAborted()
      return this.#take(id)
    } catch (error) {
      signal.throwIfAborted()
      throw error
    } finally {
      ended.abort()
    }
  }

  #take(id: string): GatePass {
    const { promise: left, resolve } = Promise.withResolvers<void>()
    const holder: Holder = { id, isEnding: false, left }
    this.#holder = holder
    return {
      ending: () => {
        holder.isEnding = true
      },
      leave: () => {
        if (this.#holder === holder) this.#holder = null
        resolve()
      },
    }
  }
}
