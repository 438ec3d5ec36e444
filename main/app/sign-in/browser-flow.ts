/**
 * A sign-in that happens in the user's browser and comes back to a listener on this computer, which lives as long as the
 * sign-in does.
 */
import { randomBytes } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorMessage } from '../../../window-bridge/result.ts'
import { escapeHtml, sendBrowserPage } from '../browser-page.ts'

const TIMEOUT_MS = 300_000
/** An error may come as a whole web page, for example from a proxy. */
const MAX_ERROR_LENGTH = 200

/** Where the browser comes back to. Port 0 is any free one; only this computer reaches it, under either of its names. */
export type BrowserCallback = { host: '127.0.0.1' | 'localhost'; port: number; path: string }
const DEFAULT_CALLBACK: BrowserCallback = { host: '127.0.0.1', port: 0, path: '/oauth2callback' }

/** What the browser shows when it has come back. */
export type BrowserReply = (response: ServerResponse) => void

export type BrowserFlow<Value extends object> = {
  callback?: BrowserCallback
  buildAddress(redirectUri: string, state: string): string | Promise<string>
  /** Signs in with the code that the browser brought back. */
  complete(code: string, redirectUri: string): Promise<{ reply: BrowserReply; value: Value }>
  replies: {
    cancelled(error: string): BrowserReply
    stateMismatch: BrowserReply
    noCode: BrowserReply
    failed(error: string): BrowserReply
  }
  errors: { noListener: string; timedOut: string; stateMismatch: string; listening?: (reason: string) => string }
}

/** As the pages know it. */
export type BrowserFlowResult<Value extends object> = ({ success: true } & Value) | { success: false; error: string }

export type BrowserFlowOptions = {
  openExternal: (url: string) => Promise<void>
  timeoutMs?: number
  /** Ends the sign-in, and frees its port at once. */
  signal?: AbortSignal
}

type Reply<Value extends object> = { send: BrowserReply; result?: BrowserFlowResult<Value> }

/** Never rejects. */
export function runBrowserFlow<Value extends object>(
  { callback = DEFAULT_CALLBACK, buildAddress, complete, replies, errors }: BrowserFlow<Value>,
  { openExternal, timeoutMs = TIMEOUT_MS, signal }: BrowserFlowOptions,
): Promise<BrowserFlowResult<Value>> {
  const { promise, resolve } = Promise.withResolvers<BrowserFlowResult<Value>>()
  const state = randomBytes(32).toString('hex')
  let redirectUri: string
  let completion: Promise<Reply<Value>> | undefined

  function finish(result: BrowserFlowResult<Value>) {
    clearTimeout(timeout)
    signal?.removeEventListener('abort', abort)
    server.close()
    resolve(result)
  }
  const abort = () => finish(failure('aborted'))
  const timeout = setTimeout(() => finish(failure(errors.timedOut)), timeoutMs)

  const server = createServer(async (request, response) => {
    const { send, result } = await replyTo(URL.parse(request.url!, redirectUri))
    send(response)
    if (result) finish(result)
  })
  server.on('error', ({ message }) => finish(failure(errors.listening?.(message) ?? message)))
  server.listen(callback.port, '127.0.0.1', async () => {
    const address = server.address() as AddressInfo | null
    if (!address) return finish(failure(errors.noListener))
    redirectUri = `http://${callback.host}:${address.port}${callback.path}`
    try {
      const signInAddress = await buildAddress(redirectUri, state)
      if (!signal?.aborted) await openExternal(signInAddress)
    } catch (error) {
      if (!completion) finish(failure(errorMessage(error)))
    }
  })
  if (signal?.aborted) abort()
  else signal?.addEventListener('abort', abort)

  function replyTo(url: URL | null): Reply<Value> | Promise<Reply<Value>> {
    if (url?.pathname !== callback.path) return { send: textReply(404, 'Not found') }
    // The browser may bring the same code twice. It is good for one exchange, so both get that one's answer.
    if (completion) return completion
    const query = url.searchParams
    const error = query.get('error')
    if (error) {
      const description = query.get('error_description') || error
      return { send: replies.cancelled(description), result: failure(description) }
    }
    if (query.get('state') !== state) return { send: replies.stateMismatch, result: failure(errors.stateMismatch) }
    const code = query.get('code')
    if (!code) return { send: replies.noCode, result: failure('No authorization code received') }

    clearTimeout(timeout)
    completion = complete(code, redirectUri).then(
      ({ reply, value }) => ({ send: reply, result: { success: true, ...value } }),
      (reason) => ({ send: replies.failed(errorMessage(reason)), result: failure(errorMessage(reason)) }),
    )
    return completion
  }
  return promise
}

function failure(error: string) {
  return { success: false as const, error: error.slice(0, MAX_ERROR_LENGTH) }
}

export function pageReply(content: string): BrowserReply {
  return (response) => sendBrowserPage(response, { title: 'Tarvio', content })
}

export function textReply(status: number, text: string): BrowserReply {
  return (response) => {
    response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' }).end(text)
  }
}

/** For the sign-ins that link a service to the app. Both texts may come from outside. */
export function linkReply(title: string, message: string): BrowserReply {
  return pageReply(
    `<h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p><p>You can close this tab and return to Tarvio.</p>`,
  )
}

export const LINK_REPLIES = {
  cancelled: (error: string) =>
    linkReply('Connection Failed', error === 'access_denied' ? 'You have not given Tarvio access.' : error),
  stateMismatch: linkReply('Security Error', 'State mismatch.'),
  noCode: linkReply('Connection Failed', 'No authorization code received'),
  failed: (error: string) => linkReply('Token Exchange Failed', error),
}
