/** The web pages that an answer rests on, read from the results of the tools that searched and fetched for it. */
import { hostnameOf } from '../../../window-bridge/hostname-of.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { actionOfMcpTool } from '../tools/tool-verbs.ts'

export type CitationSource = { title: string; url: string }

const WEB_TOOLS: ReadonlySet<string> = new Set([
  'web_search',
  'websearch',
  'web_fetch',
  'webfetch',
  'google_web_search',
  'google_search',
  'google_fetch',
  'fetch',
  'scrape_page',
  'open_url',
])

export function isWebToolName(name: string | undefined): boolean {
  const tool = name?.toLowerCase() ?? ''
  return WEB_TOOLS.has(tool) || /search|fetch|scrape/.test(actionOfMcpTool(tool) ?? '')
}

/** Of the answer at `messageIndex`, from the latest tool back to the user's prompt. "[1]" names the first. */
export function extractCitationSources(
  messages: readonly TabMessage[],
  messageIndex: number,
  read = ({ content, toolName }: TabMessage) => extractUrlsFromToolContent(content, toolName),
): CitationSource[] {
  const found: CitationSource[][] = []
  for (let index = messageIndex - 1; index >= 0; index--) {
    const message = messages[index]!
    if (message.role === 'user') break
    if (message.role === 'tool' && isWebToolName(message.toolName)) found.push(read(message))
  }
  return dedupe(found.flat())
}

/** Reads the result of each tool once, however often a conversation is drawn. */
export class CitationReader {
  readonly #known = new WeakMap<TabMessage, CitationSource[]>()

  /** Of the last text between two places of a conversation. */
  sourcesOf(messages: readonly TabMessage[], start: number, end: number): CitationSource[] {
    let answerAt = end - 1
    while (answerAt >= start && messages[answerAt]!.role !== 'assistant') answerAt--
    return answerAt < start ? [] : extractCitationSources(messages, answerAt, (message) => this.#read(message))
  }

  #read(message: TabMessage): CitationSource[] {
    const sources = this.#known.get(message) ?? extractUrlsFromToolContent(message.content, message.toolName)
    this.#known.set(message, sources)
    return sources
  }
}

export function extractUrlsFromToolContent(content: string, toolName = ''): CitationSource[] {
  const listed = dedupe(sourcesInJson(content))
  if (listed.length) return listed
  const found = sourcesInText(content)
  const [only] = found
  if (only && found.length === 1 && /fetch|scrape|open_url/i.test(toolName)) {
    return [{ ...only, title: hostnameOf(only.url) }]
  }
  return dedupe(found)
}

/** The last two are how MCP servers answer, often with JSON in a text. */
const NESTED_FIELDS = ['results', 'items', 'sources', 'citations', 'links', 'data', 'content', 'text']

function sourcesInJson(content: string): CitationSource[] {
  try {
    return sourcesInValue(JSON.parse(content))
  } catch {
    return []
  }
}

function sourcesInValue(value: unknown): CitationSource[] {
  if (typeof value === 'string') return sourcesInJson(value)
  if (Array.isArray(value)) return value.flatMap(sourcesInValue)
  if (typeof value !== 'object' || value === null) return []
  const fields: Record<string, unknown> = { ...value }
  const { url, title, name, source } = fields
  const known = [title, name, source].find((value) => value && typeof value !== 'object')
  const own = typeof url === 'string' ? [{ title: String(known ?? url), url }] : []
  return [...own, ...NESTED_FIELDS.flatMap((field) => sourcesInValue(fields[field]))]
}

/** An address without an end to its length would be read anew at each link that begins in it. */
const MARKDOWN_LINK = /\[([^[\]\n]{1,120})\]\((https?:\/\/[^\s)]{1,4000})\)/g
/** Without the look back, a long row of dots would take seconds. */
const END_OF_SENTENCE = /(?<![.,;:!?)\]])[.,;:!?)\]]+$/
const BARE_ADDRESS = /https?:\/\/[^\s<>()"'\]]+/g
/** Of a text within JSON. Without the look back, a long row of backslashes would take seconds. */
const ESCAPED = /(?<!\\)\\+(?:(["/])|[nrt])/g

function sourcesInText(content: string): CitationSource[] {
  const text = /^\s*[{[]/.test(content) ? content.replace(ESCAPED, (_, sign = '\n') => sign) : content
  const links = Array.from(text.matchAll(MARKDOWN_LINK), ([, title = '', url = '']) => ({ title: title.trim(), url }))
  const addresses = Array.from(text.matchAll(BARE_ADDRESS), ([address]) => address.replace(END_OF_SENTENCE, ''))
  const bare = addresses.filter((url) => URL.canParse(url)).map((url) => ({ title: hostnameOf(url), url }))
  return [...links, ...bare]
}

function dedupe(sources: CitationSource[]): CitationSource[] {
  const known = new Set<string>()
  return sources.filter(({ url }) => !known.has(url) && known.add(url))
}

/** Those that the answer names by number, address or site. One that names none rests on all. */
export function citedSources(sources: readonly CitationSource[], answer: string): readonly CitationSource[] {
  const cited = sources.filter(
    ({ url }, index) => answer.includes(`[${index + 1}]`) || answer.includes(url) || answer.includes(hostnameOf(url)),
  )
  return cited.length ? cited : sources
}
