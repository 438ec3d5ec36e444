/** Lets one process after the other type and click. */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

const WAITING_TIMEOUT_MS = 30_000
const CHECK_INTERVAL_MS = 20

/** Answers what ends the turn. A socket name without a file is free again as soon as its owner ends, however that happens. */
export async function takeInputTurn(display: string, signal?: AbortSignal): Promise<() => void> {
  const deadline = performance.now() + WAITING_TIMEOUT_MS
  do {
    const holder = createServer()
    try {
      await once(holder.listen(`\0tarvio-input-${display}`), 'listening')
      return () => void holder.close()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
    await wait(CHECK_INTERVAL_MS)
    signal?.throwIfAborted()
  } while (performance.now() < deadline)
  throw new Error('Another task is busy with the mouse and keyboard.')
}
