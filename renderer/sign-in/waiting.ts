/** Waits of the sign-in, most of which a cancelled one leaves at once. */

const CONNECTION_CHECK_MS = 300_000

/** Rejects when the signal is aborted, before the time or during it. */
export function wait(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted()
    const stop = () => {
      clearTimeout(timer)
      reject(signal.reason)
    }
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', stop)
      resolve()
    }, ms)
    signal.addEventListener('abort', stop, { once: true })
  })
}

/** Rejects with the given message when the operation takes longer. Its later outcome is dropped. */
export async function withTimeout<Value>(operation: Promise<Value>, ms: number, message: string): Promise<Value> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms)
  })
  try {
    return await Promise.race([operation, timeout])
  } finally {
    clearTimeout(timer)
  }
}

type Patience = { everyMs: number; forMs: number; signal: AbortSignal }

/** Asks again and again until there is a value; null when the time is up. A failure counts as no value yet. */
export async function askUntilThere<Value>(
  ask: () => Value | null | undefined | Promise<Value | null | undefined>,
  { everyMs, forMs, signal }: Patience,
): Promise<Value | null> {
  const deadline = Date.now() + forMs
  while (true) {
    try {
      const value = await ask()
      signal.throwIfAborted()
      if (value) return value
    } catch {
      signal.throwIfAborted()
    }
    if (Date.now() >= deadline) return null
    await wait(everyMs, signal)
  }
}

/** Until the computer is online again, or a while has passed: not every network tells of its return. */
export async function waitForConnection(page: Pick<Window, 'addEventListener' | 'removeEventListener'>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, CONNECTION_CHECK_MS)
  const stop = () => resolve()
  page.addEventListener('online', stop)
  await promise
  clearTimeout(timer)
  page.removeEventListener('online', stop)
}
