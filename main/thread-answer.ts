import { once } from 'node:events'
import { Worker, type WorkerOptions } from 'node:worker_threads'

/** What a thread answers that is started for one task. It ends with its answer, and at the latest with `signal`. */
export async function threadAnswer<Answer>(file: URL, options: WorkerOptions, signal: AbortSignal): Promise<Answer> {
  const thread = new Worker(file, options)
  try {
    const [answer] = await once(thread, 'message', { signal })
    return answer
  } finally {
    await thread.terminate()
  }
}
