/** The thread in which `GraphWork` is done. */
import { type GraphTask, GraphWork } from './graph-work.ts'
import { packNews } from './news-parcel.ts'

const work = new GraphWork(
  (news) => {
    // A transferred buffer is lost to this thread, so `GraphWork` sends a slice of its positions.
    for (const [message, transfer] of packNews(news)) postMessage(message, { transfer })
  },
  () => performance.now(),
)
addEventListener('message', ({ data }: MessageEvent<GraphTask>) => {
  // A failed task becomes news, and the next ones still run.
  work.take(data).catch((error) => postMessage({ news: 'failure', error: String(error) }))
})
