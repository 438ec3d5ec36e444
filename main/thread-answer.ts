import { once } from 'node:events'
import type { WorkerOptions } from 'node:worker_threads'
import { startThread } from './start-thread.ts'

/** What a thread answers that is started for one task. It ends with its answer, and at the latest with `signal`. */
export async function threadAnswer<Answer>(file: URL, options: WorkerOptions, signal: AbortSignal): Promise<Answer> {
  const thread = startThread(file, options)
  try {
    const [answer] = await once(thread, 'message', { signal })
    return answer
  } finally {
    await thread.terminate()
  }
}
