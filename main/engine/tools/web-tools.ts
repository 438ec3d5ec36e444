import { markCut } from '../../cut-text.ts'
import { describeFetchFailure } from '../../fetch-failure.ts'
import { htmlToText } from '../../model-text/html-text.ts'
import { needsBrowser, readableText } from '../../model-text/readable-text.ts'
import { pageDecoder } from '../../page-decoder.ts'
import type { ToolOutput } from '../builtin-tool.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'
import { keepWhole } from './keep-whole.ts'
import { runTavilySearch } from './tavily-search.ts'

const TIMEOUT_MS = 15_000
const MAX_TEXT_LENGTH = 6_000
const MAX_BYTES = 5_000_000
const IN_BROWSER = 'This page may show its text only in a browser. Read it there with control_browser.'
const NO_PAGE = /^(image|audio|video|font)\/(?!svg)|\/(pdf|zip|octet-stream|vnd\.(ms|openxml|oasis))/i
/** Some sites answer only browsers. */
const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36'

/** The links of search engines lead to a page that only sends its reader on. */
const FORWARD = /<meta\s[^<>]*content=["']?\s*[0-5]\s*;\s*url=["']?([^"'<>\s]+)/i
const MAX_FORWARD_LENGTH = 200
const MAX_FORWARDS = 3

type Reading = { fetch: typeof fetch; signal: AbortSignal; withLinks: boolean }
type Dependencies = { fetch: typeof fetch; environment: NodeJS.ProcessEnv }

export function createWebTools({ fetch, environment }: Dependencies) {
  return {
    async web_search(args, { signal }) {
      const query = textOf(args['query']).trim()
      if (!query) return { error: 'Missing search query.' }
      return runTavilySearch(query, { fetch, apiKey: environment['TAVILY_API_KEY'], signal: withTimeout(signal) })
    },

    async scrape_page(args, { signal }) {
      const url = textOf(args['url'])
      try {
        return await fetchPage(url, { fetch, signal: withTimeout(signal), withLinks: args['links'] === true })
      } catch (error) {
        return { error: describeFetchFailure(error) }
      }
    },
  } satisfies ToolExecutors
}

/** A server that never answers would hold up Stop too. */
function withTimeout(signal: AbortSignal): AbortSignal {
  return AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)])
}

async function fetchPage(url: string, reading: Reading, forwards = 0): Promise<ToolOutput> {
  const { fetch, signal, withLinks } = reading
  const response = await fetch(url, { headers: { 'User-Agent': USER_AGENT }, signal })
  if (!response.ok) {
    await response.body?.cancel()
    const { status, statusText } = response
    return { error: `HTTP ${status} ${statusText}`, ...([401, 403, 429].includes(status) && { hint: IN_BROWSER }) }
  }
  const type = response.headers.get('content-type') ?? ''
  if (NO_PAGE.test(type)) {
    await response.body?.cancel()
    return { error: `This is a file (${type}), not a web page. Use execute_command to download it.` }
  }
  const page = await readStart(response)
  const written = pageDecoder(page, type).decode(page)
  const hasTags = !type || /html|xml/i.test(type) // in source code and data, "<" begins none
  const text = hasTags ? readableText(written, withLinks ? response.url : undefined) : written
  const mayLead = hasTags && text.length < MAX_FORWARD_LENGTH && forwards < MAX_FORWARDS
  const forward = mayLead && FORWARD.exec(written)?.[1]
  const next = forward && URL.parse(htmlToText(forward), response.url)?.href
  if (next) return fetchPage(next, reading, forwards + 1)
  const rest =
    hasTags && needsBrowser(written, text)
      ? { note: IN_BROWSER }
      : text.length > MAX_TEXT_LENGTH && (await keepWhole(text))
  return { url, ...rest, content: markCut(text, MAX_TEXT_LENGTH), length: text.length }
}

/** An address may lead to a film, or to a stream without an end. */
async function readStart(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    bytes += chunk.length
    if (bytes >= MAX_BYTES) break
  }
  return Buffer.concat(chunks)
}
