/** How news of the map cross to the page without holding it up. */
import type { GraphNews } from './graph-work.ts'

/** A hundred thousand texts take long to cross one by one. No text holds two first halves of a character in a row. */
const BETWEEN_TEXTS = '\ud800\ud800'
/** The page takes their names apart at one go, and does other things before the next ones. */
const NODES_AT_ONCE = 20_000

/** They come before the graph that they belong to. */
type JoinedTexts = { id: string; title: string }
type Message = GraphNews | JoinedTexts

/** What is sent, one after the other, and the parts of it that are handed over instead of being copied. */
export function* packNews(news: GraphNews): Generator<[message: Message, transfer: ArrayBuffer[]]> {
  if (news.news === 'positions') yield [news, [news.positions.buffer as ArrayBuffer]]
  if (news.news === 'failure') yield [news, []]
  if (news.news !== 'graph') return
  const { nodes } = news.graph
  for (let start = 0; start < nodes.id.length; start += NODES_AT_ONCE) {
    const join = (texts: string[]) => texts.slice(start, start + NODES_AT_ONCE).join(BETWEEN_TEXTS)
    yield [{ id: join(nodes.id), title: join(nodes.title) }, []]
  }
  yield [{ ...news, graph: { ...news.graph, nodes: { ...nodes, id: [], title: [] } } }, []]
}

/** Takes the messages in their order. */
export function createNewsReader(hear: (news: GraphNews) => void): (message: Message) => void {
  let id: string[] = []
  let title: string[] = []
  return (message) => {
    if ('title' in message) {
      id.push(...message.id.split(BETWEEN_TEXTS))
      title.push(...message.title.split(BETWEEN_TEXTS))
      return
    }
    if (message.news === 'graph') {
      Object.assign(message.graph.nodes, { id, title })
      id = []
      title = []
    }
    hear(message)
  }
}
