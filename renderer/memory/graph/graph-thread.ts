import type { StartGraphThread } from '../live-map.ts'
import { unpackNews } from './news-parcel.ts'

export const startGraphThread: StartGraphThread = (hear) => {
  const thread = new Worker(new URL('./graph-worker.ts', import.meta.url), { type: 'module' })
  thread.onmessage = ({ data }) => hear(unpackNews(data))
  thread.onerror = ({ message }) => hear({ news: 'failure', error: message || 'the map cannot be laid out' })
  return { send: (task) => thread.postMessage(task), end: () => thread.terminate() }
}
