/** How news of the map cross to the page without holding it up. */
import type { GraphNews } from './graph-work.ts'

/** A hundred thousand texts take long to cross one by one. No text holds two first halves of a character in a row. */
const BETWEEN_TEXTS = '\ud800\ud800'

type JoinedTexts = { id: string; title: string }

/** What is sent, and the parts of it that are handed over instead of being copied. */
export function packNews(news: GraphNews): [message: unknown, transfer: ArrayBuffer[]] {
  if (news.news === 'positions') return [news, [news.positions.buffer as ArrayBuffer]]
  if (news.news !== 'graph') return [news, []]
  const { id, title } = news.graph.nodes
  const texts: JoinedTexts = { id: id.join(BETWEEN_TEXTS), title: title.join(BETWEEN_TEXTS) }
  return [{ ...news, texts, graph: { ...news.graph, nodes: { ...news.graph.nodes, id: [], title: [] } } }, []]
}

export function unpackNews(message: GraphNews & { texts?: JoinedTexts }): GraphNews {
  if (message.news !== 'graph' || !message.graph.nodes.scope.length) return message
  const id = message.texts!.id.split(BETWEEN_TEXTS)
  const title = message.texts!.title.split(BETWEEN_TEXTS)
  return { ...message, graph: { ...message.graph, nodes: { ...message.graph.nodes, id, title } } }
}
