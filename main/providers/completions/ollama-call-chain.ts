import { isLocalOllamaModel } from '../../../window-bridge/models/model-ids.ts'
import { OLLAMA_PROVIDER_ID } from '../provider-entry.ts'

/** Ollama's cloud refuses a second call while it answers one; models on the user's own machine have no such limit. */
export function usesOllamaCallChain(providerId: string, model: string): boolean {
  return providerId === OLLAMA_PROVIDER_ID && !isLocalOllamaModel(model)
}

/**
 * Lets the calls of the whole app through one by one, in the order in which they asked. Only what the user waits for goes before
 * the others: agents at work and what is learned behind the answers would hold the chat up for minutes.
 */
export class OllamaCallChain {
  #current: Turn | undefined
  readonly #waiting: Turn[] = []

  /** Resolves when it is this call's turn. The next one waits until the returned function is called. */
  async serializeOllamaCall(signal?: AbortSignal, isForUser = false): Promise<() => void> {
    const { promise: beginning, resolve: begin } = Promise.withResolvers<void>()
    const turn = { isForUser, begin }
    const othersFrom = isForUser ? this.#waiting.findIndex((waiting) => !waiting.isForUser) : -1
    this.#waiting.splice(othersFrom < 0 ? this.#waiting.length : othersFrom, 0, turn)
    this.#callNext()
    try {
      await unlessAborted(beginning, signal)
    } catch (error) {
      this.#end(turn)
      throw error
    }
    return () => this.#end(turn)
  }

  #end(turn: Turn): void {
    if (turn === this.#current) this.#current = undefined
    else if (this.#waiting.includes(turn)) this.#waiting.splice(this.#waiting.indexOf(turn), 1)
    this.#callNext()
  }

  #callNext(): void {
    this.#current ??= this.#waiting.shift()
    this.#current?.begin()
  }
}

type Turn = { isForUser: boolean; begin: () => void }

export function cancelledError(): Error {
  return new DOMException('Cancelled', 'AbortError')
}

function unlessAborted(wait: Promise<unknown>, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(cancelledError())
    if (signal?.aborted) return onAbort()
    signal?.addEventListener('abort', onAbort, { once: true })
    wait.then(() => {
      signal?.removeEventListener('abort', onAbort)
      resolve()
    })
  })
}
