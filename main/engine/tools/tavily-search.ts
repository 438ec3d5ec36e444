/*
 * Sends a query to Tavily and cuts the reply down to a few short results and images. The reply is
 * read as unknown data: lists of the wrong shape become empty instead of causing an error. A
 * missing key is answered with an error and a hint, whereas a failed request or an abort throws to
 * the caller.
 */
import { isRecord } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { outsideAddress } from '../../outside-address.ts'
import type { ToolOutput } from '../builtin-tool.ts'
import { textOf } from './argument-values.ts'

/**
 * Matches whole words in any case: "NEWS of the day" counts as news, but "who currently leads"
 * does not, since "currently" is another word than "current".
 */
const NEWS = /\b(?:news|latest|today|current|recent)\b/i
const MAX_RESULTS = 5
const MAX_CONTENT_LENGTH = 400

/** Few users have one, and the question can be answered all the same. */
const WITHOUT_KEY =
  'Do not ask the user for it: read the results of a search engine with scrape_page and its links, or search with control_browser.'

type Options = { fetch: typeof fetch; apiKey: string | undefined; signal: AbortSignal }

export async function runTavilySearch(query: string, { fetch, apiKey, signal }: Options): Promise<ToolOutput> {
  if (!apiKey) {
    return { error: 'Missing TAVILY_API_KEY. Add it to .env to enable live web search.', hint: WITHOUT_KEY }
  }
  const response = await fetch(outsideAddress('https://api.tavily.com/search'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      api_key: apiKey,
      query,
      topic: NEWS.test(query) ? 'news' : 'general',
      search_depth: 'basic',
      max_results: MAX_RESULTS,
      include_answer: true,
      include_raw_content: false,
      include_images: true,
      include_image_descriptions: true,
    }),
    signal,
  })
  if (!response.ok) throw new Error(`Tavily search failed (${response.status}): ${await response.text()}`)
  const reply: unknown = await response.json()
  const { answer, results, images } = isRecord(reply) ? reply : {}
  return {
    query,
    answer: answer ?? undefined,
    results: firstOf(results).filter(isRecord).map(describeResult),
    images: firstOf(images).map((image) => (isRecord(image) ? describeImage(image) : { url: textOf(image) })),
  }
}

/**
 * Cuts before the caller filters, so an entry that is no object takes up one of the five places
 * and fewer results may remain.
 */
function firstOf(list: unknown): unknown[] {
  return Array.isArray(list) ? list.slice(0, MAX_RESULTS) : []
}

/**
 * Score and date are passed on as they came; when absent they are undefined and vanish once the
 * answer is written as JSON.
 */
function describeResult({ title, url, content, score, published_date }: Record<string, unknown>) {
  return {
    title: textOf(title),
    url: textOf(url),
    content: cutText(textOf(content), MAX_CONTENT_LENGTH),
    score,
    published_date,
  }
}

/**
 * Names the two fields to keep, so that whatever else the service sends does not fill the model's
 * context.
 */
function describeImage({ url, description }: Record<string, unknown>) {
  return { url, description }
}
