/** What both ways to reach a server by HTTP have in common. */
import { isHttpUrl } from '../../app/web-addresses.ts'
import { parseJson } from '../../parse-json.ts'
import { readSseStream, type SseEvent } from './event-stream.ts'
import { type JsonRpcMessage, readJsonRpcMessages } from './json-rpc.ts'

/** Offered to every server; the answer says what it speaks. */
export const PROTOCOL_VERSION = '2025-11-25'
/** For a request with the reading of its answer. */
export const POST_TIMEOUT_MS = 30_000

type OnMessage = (message: JsonRpcMessage) => void

/** Of names that differ only in case the last one counts. */
export function mergeHeaders(...sets: (Headers | Record<string, string>)[]): Headers {
  const merged = new Headers()
  for (const set of sets) for (const [name, value] of new Headers(set)) merged.set(name, value)
  return merged
}

/** Servers have to refuse a version that they don't know, so none is named before they have chosen one. */
export function messageHeaders(
  protocolVersion: string | null,
  ...others: (Headers | Record<string, string>)[]
): Headers {
  const usual = {
    Accept: 'application/json, text/event-stream',
    'Content-Type': 'application/json',
    ...(protocolVersion && { 'MCP-Protocol-Version': protocolVersion }),
  }
  return mergeHeaders(usual, ...others)
}

export const ADDRESS_ERROR = 'The address of an MCP server has to begin with http:// or https://'

export function isServerAddress(url: string): boolean {
  return isHttpUrl(url) && URL.canParse(url)
}

/** The address without path and query: the user's key often stands there. */
export function describeAddress(url: string): string {
  return URL.parse(url)?.origin ?? 'an unreadable address'
}

/** False for an answer that is none of the protocol's, such as a web page. */
export async function deliverAnswer(response: Response, signal: AbortSignal, onMessage: OnMessage): Promise<boolean> {
  const type = response.headers.get('content-type') ?? ''
  if (type.includes('text/event-stream')) {
    await readSseStream(response, (event) => deliverEvent(event, onMessage), signal)
    return true
  }
  return deliver(parseJson(await response.text()), onMessage)
}

export function deliverEvent({ event, data }: SseEvent, onMessage: OnMessage): void {
  if (event !== 'endpoint') deliver(parseJson(data), onMessage)
}

function deliver(payload: unknown, onMessage: OnMessage): boolean {
  const messages = readJsonRpcMessages(payload)
  for (const message of messages) onMessage(message)
  return messages.length > 0
}
