/** A strict authorisation server for the tests: each redirect address is registered, and each refresh token good for one use. */
import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { startMcpServer } from '../mcp-server-fixture.ts'

/**
 * `expiresIn` is in seconds. The other two change what is announced: the sign-in page stays at
 * /authorize of this server.
 */
type AuthServerOptions = { expiresIn?: number; authorizationEndpoint?: string; metadataPath?: string }

/** An MCP server that lets in only who has a token from the authorisation server, which lives at another address. */
export async function startProtectedMcpServer({
  expiresIn = 3_600,
  authorizationEndpoint,
  metadataPath = '/.well-known/oauth-protected-resource/mcp',
}: AuthServerOptions = {}) {
  const accessTokens = new Set<string>()
  const refreshTokens = new Set<string>()
  const redirects = new Map<string, string>()
  // Codes that were given out and not yet exchanged.
  const challenged = new Map<string, URLSearchParams>()
  const tokenRequests: URLSearchParams[] = []
  /** Tests may hold back the answers of the token endpoint, and say how it refuses. */
  const gate = { opened: Promise.resolve(), refusalStatus: 400 }

  // A text is answered as a redirect, an object as JSON, and a throw as a refusal. The routes use
  // `base` and `server`, which are set further down, so none may run before both exist.
  const routes: Record<string, (query: URLSearchParams, body: string) => Promise<object | string> | object | string> = {
    '/.well-known/oauth-authorization-server': () => ({
      issuer: base,
      authorization_endpoint: authorizationEndpoint ?? `${base}/authorize`,
      token_endpoint: `${base}/token`,
      registration_endpoint: `${base}/register`,
      response_types_supported: ['code'],
      scopes_supported: ['offline_access', 'manage-users'],
    }),
    '/register'(_query, body) {
      const clientId = randomUUID()
      redirects.set(clientId, JSON.parse(body).redirect_uris[0])
      return { client_id: clientId }
    },
    '/authorize'(query) {
      const redirect = query.get('redirect_uri')!
      // Compared as a whole, port included, so a client registered for an earlier callback port is
      // refused.
      if (redirects.get(query.get('client_id')!) !== redirect) throw new Error('not registered for client')
      // The MCP server names `tools`, and the app adds only `offline_access` from this server's
      // own list. Asking for `manage-users` as well would fail here.
      if (query.get('scope') !== 'tools offline_access') throw new Error('invalid_scope')
      if (query.get('prompt') !== 'consent') throw new Error('offline_access needs the consent of the user')
      const code = randomUUID()
      challenged.set(code, query)
      return `${redirect}?${new URLSearchParams({ code, state: query.get('state')! })}`
    },
    async '/token'(_query, body) {
      const form = new URLSearchParams(body)
      // Noted before the wait, so a test can see a request whose answer is still held back.
      tokenRequests.push(form)
      await gate.opened
      // `delete` is true only for what was still there, so a second use of the same code or
      // refresh token is refused. What is withdrawn during the wait is refused, too.
      const isGranted = challenged.delete(form.get('code')!) || refreshTokens.delete(form.get('refresh_token')!)
      if (!isGranted || form.get('resource') !== server.url) throw new Error('invalid_grant')
      // The lifetime is only told to the client. Here an access token stays good until a test ends
      // it.
      const tokens = { access_token: randomUUID(), refresh_token: randomUUID(), expires_in: expiresIn }
      accessTokens.add(tokens.access_token)
      refreshTokens.add(tokens.refresh_token)
      return tokens
    },
  }
  const authServer = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://localhost')
    // Without it, a connection kept alive could hold up the closing of the server.
    response.setHeader('connection', 'close')
    try {
      const answer = await routes[pathname]?.(searchParams, Buffer.concat(await request.toArray()).toString())
      if (typeof answer === 'string') response.writeHead(302, { location: answer }).end()
      else response.writeHead(answer ? 200 : 404, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
    } catch (error) {
      // A status of 500 or more makes the app take a refused token request for a broken server and
      // not for a refusal.
      response.writeHead(gate.refusalStatus).end(String(error))
    }
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((ready) => authServer.listen(0, '127.0.0.1', ready))
  const base = `http://127.0.0.1:${(authServer.address() as AddressInfo).port}`

  // Returns true once it has answered the request itself, and false, with the response untouched,
  // when the token is known.
  const refuse = (request: IncomingMessage, response: ServerResponse) => {
    const isMetadata = request.url === metadataPath
    const metadata = { resource: server.url, authorization_servers: [base], scopes_supported: ['tools'] }
    // Comes before the look at the token, since a client reads this to find out where to get one.
    if (isMetadata) response.writeHead(200).end(JSON.stringify(metadata))
    else if (request.url !== '/mcp') response.writeHead(404).end()
    else if (accessTokens.has(`${request.headers.authorization}`.replace('Bearer ', ''))) return false
    else {
      // With another `metadataPath` the usual place gives 404, and only this header leads to the
      // metadata.
      const place = new URL(metadataPath, server.url).href
      response.writeHead(401, { 'www-authenticate': `Bearer resource_metadata="${place}"` }).end()
    }
    return true
  }
  const server = await startMcpServer('streamable-http', { before: refuse })
  return {
    url: server.url,
    tokenRequests,
    gate,
    // Refresh tokens stay good, so a client can renew without the user.
    endAccessTokens: () => accessTokens.clear(),
    /** As after a change of the user's password. */
    withdrawTokens() {
      accessTokens.clear()
      refreshTokens.clear()
    },
    stop() {
      server.stop()
      authServer.close()
    },
  }
}
