/*
 * Runs the graph work in a module worker: `send` posts tasks, and one reader takes all answers in
 * order, since it gathers names until their graph comes.
 */
import type { StartGraphThread } from '../live-map.ts'
import { createNewsReader } from './news-parcel.ts'

export const startGraphThread: StartGraphThread = (hear) => {
  const thread = new Worker(new URL('./graph-worker.ts', import.meta.url), { type: 'module' })
  const read = createNewsReader(hear)
  thread.onmessage = ({ data }) => read(data)
  thread.onerror = ({ message }) => hear({ news: 'failure', error: message || 'the map cannot be laid out' })
  return { send: (task) => thread.postMessage(task), end: () => thread.terminate() }
}
