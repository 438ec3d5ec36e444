import { isLocalOllamaModel } from '../../../window-bridge/models/model-ids.ts'
import { OLLAMA_PROVIDER_ID } from '../provider-entry.ts'

/** Ollama's cloud refuses a second call while it answers one; models on the user's own machine have no such limit. */
export function usesOllamaCallChain(providerId: string, model: string): boolean {
  return providerId === OLLAMA_PROVIDER_ID && !isLocalOllamaModel(model)
}

/** Lets the calls of the whole app through one by one, in the order in which they asked. */
export class OllamaCallChain {
  #allBefore: Promise<unknown> = Promise.resolve()

  /** Resolves when it is this call's turn. The next one waits until the returned function is called. */
  async serializeOllamaCall(signal?: AbortSignal): Promise<() => void> {
    const earlier = this.#allBefore
    const slot = Promise.withResolvers<void>()
    this.#allBefore = earlier.then(() => slot.promise)
    try {
      await unlessAborted(earlier, signal)
    } catch (error) {
      slot.resolve()
      throw error
    }
    return slot.resolve
  }
}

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
