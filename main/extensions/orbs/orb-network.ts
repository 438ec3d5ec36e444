/** Requests that orbs send through the app, which their frame could not. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { outsideAddress } from '../../outside-address.ts'
import { parseJson } from '../../parse-json.ts'

/** The orb has given up by then, and an endless answer must not fill the memory. */
const ANSWER_TIMEOUT_MS = 30_000
const MAX_ANSWER_BYTES = 50_000_000
const MAX_REDIRECTS = 20
/** They are for the server that was asked, and not for one to which it leads. */
const SECRET_HEADER = /auth|cookie|key|token|secret|password/

/**
 * Follows redirects itself, so that each address on the way passes requireAllowed and
 * outsideAddress before anything is sent to it. Left to fetch, only the first would be checked.
 */
export async function fetchForOrb(
  fetch: typeof globalThis.fetch,
  url: unknown,
  options: unknown,
  allowedDomains: unknown,
) {
  if (!isText(url) || !url) throw new Error('A URL is required')
  const { method: givenMethod, headers: givenHeaders, body } = isRecord(options) ? options : {}
  const headers = toHeaders(givenHeaders)
  const isJson = isRecord(body) || Array.isArray(body)
  if (isJson && !headers.has('content-type')) headers.set('content-type', 'application/json')
  // One time limit for all redirects and the reading of the answer together.
  const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS)
  let address = parseHttpUrl(url)
  let method = isText(givenMethod) && givenMethod ? givenMethod.toUpperCase() : 'GET'
  for (let redirects = 0; ; redirects++) {
    requireAllowed(address, allowedDomains)
    const sent = method === 'GET' || method === 'HEAD' ? undefined : toOptionalText(body)
    const response = await fetch(outsideAddress(address.href), {
      method,
      headers,
      ...(sent !== undefined && { body: sent }),
      redirect: 'manual',
      signal,
    })
    const location = response.headers.get('location')
    // A 304 leads nowhere although it lies in the range, and neither does a redirect without a
    // location. The orb gets both as they are.
    if (response.status < 300 || response.status > 399 || response.status === 304 || !location) {
      return describe(response)
    }
    await response.body?.cancel()
    // Twenty redirects are followed; the twenty-first throws.
    if (redirects === MAX_REDIRECTS) throw new Error('The server redirects without an end')
    const next = parseHttpUrl(new URL(location, address).href)
    if (next.origin !== address.origin) {
      // Headers gives its names in lower case, which the pattern relies on. 'authorization' and
      // 'x-api-key' go, 'accept' stays. The names are copied first, since deleting during the
      // iteration could skip some.
      for (const name of [...headers.keys()].filter((name) => SECRET_HEADER.test(name))) headers.delete(name)
    }
    address = next
    const isAnswered = response.status === 303 && method !== 'HEAD'
    // As browsers do: after a 303 all but HEAD become GET, after a 301 or 302 only POST does. A
    // 307 or 308 repeats the method and the body.
    if (isAnswered || (response.status < 303 && method === 'POST')) {
      method = 'GET'
      headers.delete('content-type')
    }
  }
}

export function parseHttpUrl(text: string): URL {
  const url = URL.parse(text)
  if (!url) throw new Error('Invalid URL')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('Only http and https URLs are allowed')
  return url
}

function requireAllowed({ hostname }: URL, domains: unknown) {
  if (!Array.isArray(domains) || domains.length === 0) return
  const entries = domains.filter(isText)
  const host = hostname.toLowerCase()
  const isAllowed = entries.some((entry) => {
    const pattern = hostIn(entry.trim().toLowerCase())
    // '*.example.com' becomes '.example.com' and so takes api.example.com, but not example.com
    // itself. An entry without the star must match the whole host.
    return pattern.startsWith('*.') ? host.endsWith(pattern.slice(1)) : pattern !== '' && host === pattern
  })
  if (!isAllowed) {
    throw new Error(`Network access to ${host} is not permitted. Allowed domains: ${entries.join(', ')}`)
  }
}

/** Models also write whole addresses there. */
function hostIn(entry: string): string {
  return entry.replace(/^https?:\/\//, '').replace(/(:\d+)?(\/.*)?$/, '')
}

function toHeaders(headers: unknown): Headers {
  const given = Object.entries(isRecord(headers) ? headers : {})
  // Null and undefined are left out, as they would be sent as words; a 5 becomes '5'.
  return new Headers(given.filter(([, value]) => value != null).map(([name, value]) => [name, `${value}`]))
}

function toOptionalText(value: unknown): string | undefined {
  if (value == null) return undefined
  return isText(value) ? value : JSON.stringify(value)
}

async function describe(response: Response) {
  const { status, statusText, headers } = response
  const text = status === 204 ? null : await readText(response)
  const isJson = (headers.get('content-type') ?? '').includes('json')
  const read = isJson && text !== null ? parseJson(text) : undefined
  // The orb gets parsed JSON where there is some, otherwise the text, and null for a 204.
  return { status, statusText, headers: Object.fromEntries(headers), data: read === undefined ? text : read }
}

async function readText(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    bytes += chunk.length
    // Counts what really arrives instead of trusting a stated length. Throwing out of the loop
    // also cancels the rest of the stream.
    if (bytes > MAX_ANSWER_BYTES) throw new Error('The answer is too large')
    chunks.push(chunk)
  }
  // Joined before decoding, because a character can be split between two chunks.
  return Buffer.concat(chunks).toString()
}
