/**
 * A sign-in that happens in the user's browser and comes back to a listener on this computer, which lives as long as the
 * sign-in does.
 */
import { randomBytes } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { sendBrowserPage } from '../../browser-page.ts'

const TIMEOUT_MS = 300_000
const CALLBACK_PATH = '/oauth2callback'
/** An error may come as a whole web page, for example from a proxy. */
const MAX_ERROR_LENGTH = 200

export type BrowserFlow<Value extends object> = {
  buildAddress(redirectUri: string, state: string): string
  /** Signs in with the code that the browser brought back; `page` is what the browser shows then. */
  complete(code: string, redirectUri: string): Promise<{ page: string; value: Value }>
  texts: {
    noListener: string
    timedOut: string
    cancelledPage: string
    stateMismatch: string
    noCode: string
    failedPage: string
  }
}

/** As the pages know it. */
export type BrowserFlowResult<Value extends object> = ({ success: true } & Value) | { success: false; error: string }

export type BrowserFlowOptions = { openExternal: (url: string) => Promise<void>; timeoutMs?: number }

type Reply<Value extends object> = { send(response: ServerResponse): void; result?: BrowserFlowResult<Value> }

/** Never rejects. */
export function runBrowserFlow<Value extends object>(
  { buildAddress, complete, texts }: BrowserFlow<Value>,
  { openExternal, timeoutMs = TIMEOUT_MS }: BrowserFlowOptions,
): Promise<BrowserFlowResult<Value>> {
  const { promise, resolve } = Promise.withResolvers<BrowserFlowResult<Value>>()
  const state = randomBytes(32).toString('hex')
  let redirectUri: string
  let completion: Promise<Reply<Value>> | undefined

  function finish(result: BrowserFlowResult<Value>) {
    clearTimeout(timeout)
    server.close()
    resolve(result)
  }
  const timeout = setTimeout(() => finish(failure(texts.timedOut)), timeoutMs)

  const server = createServer(async (request, response) => {
    const { send, result } = await replyTo(URL.parse(request.url!, redirectUri))
    send(response)
    if (result) finish(result)
  })
  server.on('error', (error) => finish(failure(error.message)))
  server.listen(0, '127.0.0.1', async () => {
    const address = server.address() as AddressInfo | null
    if (!address) return finish(failure(texts.noListener))
    redirectUri = `http://127.0.0.1:${address.port}${CALLBACK_PATH}`
    try {
      await openExternal(buildAddress(redirectUri, state))
    } catch (error) {
      if (!completion) finish(failure(errorMessage(error)))
    }
  })

  function replyTo(url: URL | null): Reply<Value> | Promise<Reply<Value>> {
    if (url?.pathname !== CALLBACK_PATH) return { send: plainText(404, 'Not found') }
    // The browser may bring the same code twice. It is good for one exchange, so both get that one's answer.
    if (completion) return completion
    const query = url.searchParams
    const error = query.get('error')
    if (error) return { send: page(texts.cancelledPage), result: failure(query.get('error_description') || error) }
    if (query.get('state') !== state) {
      return { send: plainText(400, texts.stateMismatch), result: failure('OAuth state mismatch') }
    }
    const code = query.get('code')
    if (!code) return { send: plainText(400, texts.noCode), result: failure('No authorization code received') }

    clearTimeout(timeout)
    completion = complete(code, redirectUri).then(
      ({ page: content, value }) => ({ send: page(content), result: { success: true, ...value } }),
      (reason) => ({ send: page(texts.failedPage), result: failure(errorMessage(reason)) }),
    )
    return completion
  }
  return promise
}

function failure(error: string) {
  return { success: false as const, error: error.slice(0, MAX_ERROR_LENGTH) }
}

function page(content: string) {
  return (response: ServerResponse) => sendBrowserPage(response, { title: 'Tarvio', content })
}

function plainText(status: number, text: string) {
  return (response: ServerResponse) => {
    response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' }).end(text)
  }
}
