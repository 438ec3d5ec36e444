/**
 * Stands where the hosted cloud worker and its sign-in page would: a small server on this computer, with which a user signs
 * in without any outside service. It stores nothing. The same e-mail address always gives the same user id, and the user's
 * data lies in the profile of that id.
 */
import { createHash, randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { sendBrowserPage } from '../app/browser-page.ts'
import { PendingSignIn } from './pending-sign-in.ts'
import { SessionTokens } from './session-tokens.ts'
import { EXPIRED_PAGE, SIGN_IN_PATH, SIGNED_IN_PAGE, SLACK_PAGE, signInPage } from './sign-in-pages.ts'

const HOST = '127.0.0.1'
const MAX_FORM_LENGTH = 10_000
const MAX_EMAIL_LENGTH = 254
/** The app's own page asks for these, and its origin may be any. */
const ROUTES_FOR_PAGES = /^\/(public\/config$|poll\/|fapi\/)/

export class AccountService {
  readonly #now: () => number
  readonly #sessionTokens: SessionTokens
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch(() => response.destroy()) // the browser has gone away, or sent no form of ours
  })
  /** The app has at most one sign-in open; the next one takes its place. */
  #pending: PendingSignIn | null = null
  /** Of somebody who wants to connect Slack, which this service can't do. */
  #slackSessionId: string | null = null

  constructor(now: () => number) {
    this.#now = now
    this.#sessionTokens = new SessionTokens(now)
  }

  /** Rejects when the port is taken. The server alone does not keep the process running. */
  async listen(port: number): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(port, HOST, resolve).unref()
    })
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }

  get address(): string {
    return `http://${this.#host}`
  }

  /** To be told every address that the app opens in the browser: only there can somebody sign in. */
  expectSignIn(openedAddress: string): void {
    const url = URL.parse(openedAddress)
    const sessionId = url?.searchParams.get('session')
    if (sessionId && url?.origin === this.address && url.pathname === SIGN_IN_PATH) {
      this.#pending = new PendingSignIn(sessionId, this.#now)
    }
  }

  get #host() {
    return `${HOST}:${(this.#server.address() as AddressInfo).port}`
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    // A web page whose host name was made to lead here would otherwise read the answers as its own.
    if (request.headers.host !== this.#host) return sendJson(response, { ok: false, error: 'wrong_host' }, 421)
    const { pathname, searchParams } = URL.parse(request.url!, this.address) ?? new URL(this.address)
    if (ROUTES_FOR_PAGES.test(pathname)) allowAnyOrigin(request, response)

    switch (`${request.method} ${pathname}`) {
      case 'GET /public/config':
        return sendJson(response, this.#publicConfig())
      case `GET ${SIGN_IN_PATH}`:
        return this.#showForm(searchParams, response)
      case `POST ${SIGN_IN_PATH}`:
        return this.#signIn(await readForm(request), response)
      case 'POST /auth/machine-token':
        return this.#mintMachineToken(request, response)
      case 'GET /pipedream/configured':
        return sendJson(response, { configured: false })
      case 'GET /pipedream/accounts':
      case 'GET /pipedream/apps':
        return sendJson(response, { items: [] })
      case 'GET /oauth/slack/start':
        this.#slackSessionId = searchParams.get('session')
        return sendBrowserPage(response, SLACK_PAGE)
    }
    if (request.method === 'GET' && pathname.startsWith('/poll/')) return this.#answerPoll(pathname, response)
    if (pathname.startsWith('/fapi/')) return sendJson(response, NOBODY_SIGNED_IN)
    sendJson(response, { ok: false, error: 'needs_hosted_service' }, 501)
  }

  /** The page's sign-in kit takes its server's name from the key; the proxy address keeps it from looking elsewhere. */
  #publicConfig() {
    const clerkPublishableKey = `pk_test_${Buffer.from(`${this.#host}$`).toString('base64')}`
    return { clerkPublishableKey, clerkProxyUrl: `${this.address}/fapi` }
  }

  #showForm(query: URLSearchParams, response: ServerResponse) {
    const pending = this.#findPending(query)
    if (!pending) return sendBrowserPage(response, EXPIRED_PAGE, 404)
    sendBrowserPage(response, pending.completed ? SIGNED_IN_PAGE : signInPage(pending))
  }

  #signIn(form: URLSearchParams, response: ServerResponse) {
    const pending = this.#findPending(form)
    if (!pending) return sendBrowserPage(response, EXPIRED_PAGE, 404)
    if (form.get('key') !== pending.formKey) return sendBrowserPage(response, EXPIRED_PAGE, 403)

    const email = form.get('email')?.trim() ?? ''
    const name = form.get('name')?.trim() ?? ''
    if (!/^[^\s@]+@[^\s@]+$/.test(email) || email.length > MAX_EMAIL_LENGTH) {
      const error = 'Please enter an e-mail address, such as ada@example.com.'
      return sendBrowserPage(response, signInPage(pending, { email, name, error }), 400)
    }
    if (!pending.completed) pending.complete(this.#createTicket(email, name))
    sendBrowserPage(response, SIGNED_IN_PAGE)
  }

  #findPending(fields: URLSearchParams) {
    const pending = this.#pending
    return pending && !pending.givenUp && fields.get('session') === pending.sessionId ? pending : null
  }

  #createTicket(email: string, name: string) {
    const userId = `local_${createHash('sha256').update(email.toLowerCase()).digest('hex').slice(0, 24)}`
    const sessionJwt = this.#sessionTokens.issue(userId, email)
    const account = { email, name: name || null, givenName: name.split(/\s+/)[0] || null, pictureUrl: null }
    return { kind: 'desktop-auth', ok: true, userId, signInToken: 'local', sessionJwt, account } as const
  }

  #answerPoll(pathname: string, response: ServerResponse) {
    if (this.#slackSessionId && pathname === `/poll/${encodeURIComponent(this.#slackSessionId)}`) {
      return sendJson(response, { ok: false, error: NO_SLACK })
    }
    const isPending = pathname === `/poll/${encodeURIComponent(this.#pending?.sessionId ?? '')}`
    const ticket = isPending ? this.#pending?.takeTicket() : null
    sendJson(response, ticket ?? { ok: false, pending: true })
  }

  #mintMachineToken(request: IncomingMessage, response: ServerResponse) {
    const sessionToken = request.headers.authorization?.replace(/^Bearer /, '') ?? ''
    if (!this.#sessionTokens.accepts(sessionToken)) return sendJson(response, { error: 'invalid_session' }, 401)
    sendJson(response, { token: `local_${randomBytes(32).toString('hex')}` })
  }
}

/** For the dialog in the app, which waits for what comes of the browser's page. */
const NO_SLACK =
  'Connecting Slack with one click needs the hosted service. Paste the tokens of your own Slack app instead.'

const NOBODY_SIGNED_IN = { response: null, client: null }

function sendJson(response: ServerResponse, body: object, status = 200) {
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
  response.end(JSON.stringify(body))
}

function allowAnyOrigin({ headers }: IncomingMessage, response: ServerResponse) {
  response.setHeader('access-control-allow-origin', headers.origin ?? '*')
  response.setHeader('access-control-allow-credentials', 'true')
  response.setHeader('access-control-allow-headers', headers['access-control-request-headers'] ?? '*')
  response.setHeader('vary', 'origin')
}

async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  let text = ''
  for await (const piece of request.setEncoding('utf8')) {
    text += piece
    if (text.length > MAX_FORM_LENGTH) throw new Error('Too long for the sign-in form')
  }
  return new URLSearchParams(text)
}
