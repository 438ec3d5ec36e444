/** What is said to the server that gives out the tokens of an MCP server. */
import { createHash, randomBytes } from 'node:crypto'
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import { isRecord, isText, recordOf } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import { describeFailure } from '../status/classify-mcp-error.ts'
import { messageHeaders } from '../transports/http-messages.ts'

const DISCOVERY_TIMEOUT_MS = 10_000
const REQUEST_TIMEOUT_MS = 15_000
const DEFAULT_LIFETIME_SECONDS = 3_600
const MAX_ERROR_LENGTH = 200
/** For a server at which the app can't sign the user in. */
export const TOKEN_WANTED =
  'This server wants an access token. Create one on its website, and enter it as the client secret in the advanced settings.'

/** As the server describes itself; only what is used is looked at. */
export type McpAuthServerMetadata = {
  issuer: string
  authorization_endpoint: string
  token_endpoint: string
  registration_endpoint?: string
  scopes_supported?: string[]
}

/** `resource` is how the MCP server wants to be named in every request for a token. */
export type McpAuthServer = { metadata: McpAuthServerMetadata; resource: string | null }

export type McpOAuthClient = { clientId: string; clientSecret: string | null }

export type McpTokens = { accessToken: string; refreshToken: string | null; expiresAt: number; scope?: string }

/** The answer of a server that has read a request and says no. */
export class AuthRefusedError extends Error {}

type Fetch = typeof globalThis.fetch

const hasEndpoints = recordOf<Pick<McpAuthServerMetadata, 'authorization_endpoint' | 'token_endpoint'>>({
  authorization_endpoint: isText,
  token_endpoint: isText,
})

/**
 * The one that the MCP server's own host describes, else the one to which the server's metadata lead. null when there is none,
 * as with servers that need no sign-in.
 */
export async function discoverAuthServer(
  url: string,
  fetch: Fetch,
  log: (message: string) => void,
): Promise<McpAuthServer | null> {
  const { origin } = new URL(url)
  const look: FetchLike = (address, options) =>
    fetch(address, { ...options, signal: AbortSignal.timeout(DISCOVERY_TIMEOUT_MS) })
  try {
    const own = await readOwnMetadata(origin, look)
    const { resource, scopes, metadata } = await readPublishedMetadata(url, look)
    const described = own ?? metadata
    return hasEndpoints(described) ? { metadata: readMetadata(described, origin, scopes), resource } : null
  } catch (error) {
    log(`discovery failed for ${origin}: ${describeFailure(error)}`)
    return null
  }
}

async function readOwnMetadata(origin: string, look: FetchLike) {
  const address = `${origin}/.well-known/oauth-authorization-server`
  const response = await look(address, { headers: { Accept: 'application/json' } })
  const document = parseJson(await response.text())
  return response.ok && hasEndpoints(document) ? document : null
}

/** A server that names another one's resource gets nothing: it would receive the tokens for that one. */
async function readPublishedMetadata(url: string, look: FetchLike) {
  const nothing = { resource: null, scopes: [], metadata: null }
  // It takes a moment to load, and few need it.
  const { discoverOAuthServerInfo, extractWWWAuthenticateParams } = await import(
    '@modelcontextprotocol/sdk/client/auth.js'
  )
  const discover = (options?: { resourceMetadataUrl: URL }) =>
    discoverOAuthServerInfo(url, { fetchFn: look, ...options }).catch(() => null)
  let published = await discover()
  if (!published?.resourceMetadata) {
    // Behind many gateways they don't stand in the usual places, and only a refusal names the right one.
    const refusal = await look(url, { method: 'POST', headers: messageHeaders(null), body: '{}' }).catch(() => null)
    await refusal?.body?.cancel()
    const { resourceMetadataUrl } = refusal ? extractWWWAuthenticateParams(refusal) : {}
    if (resourceMetadataUrl) published = await discover({ resourceMetadataUrl })
  }
  if (!published) return nothing
  const { resource = null, scopes_supported: scopes = [] } = published.resourceMetadata ?? {}
  if (resource && URL.parse(resource)?.origin !== new URL(url).origin) return nothing
  return { resource, scopes, metadata: published.authorizationServerMetadata }
}

/** `scopes` are those that the MCP server itself names. Many authorisation servers refuse a new program the others. */
function readMetadata(metadata: Record<string, unknown>, origin: string, scopes: string[]): McpAuthServerMetadata {
  const { issuer, authorization_endpoint, token_endpoint, registration_endpoint, scopes_supported } = metadata
  const all = Array.isArray(scopes_supported) ? scopes_supported.filter(isText) : []
  const isAsked = (scope: string) => scopes.length === 0 || scope === 'offline_access'
  const asked = [...new Set([...scopes, ...all.filter(isAsked)])]
  return {
    issuer: isText(issuer) ? issuer : origin,
    authorization_endpoint: String(authorization_endpoint),
    token_endpoint: String(token_endpoint),
    ...(isText(registration_endpoint) && { registration_endpoint }),
    ...(asked.length > 0 && { scopes_supported: asked }),
  }
}

/** Makes the app known to the server. */
export async function registerClient(
  { registration_endpoint }: McpAuthServerMetadata,
  redirectUri: string,
  fetch: Fetch,
): Promise<McpOAuthClient> {
  if (!registration_endpoint) throw new Error(TOKEN_WANTED)
  const response = await fetch(registration_endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify({
      client_name: 'Tarvio',
      software_id: 'tarvio-mcp-client',
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      application_type: 'native',
    }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  })
  const answer = await readAnswer(response, 'DCR failed')
  const { client_id: clientId, client_secret: clientSecret } = isRecord(answer) ? answer : {}
  if (!isText(clientId) || !clientId) throw new Error('DCR response missing client_id')
  return { clientId, clientSecret: isText(clientSecret) ? clientSecret : null }
}

type AuthorizationRequest = McpAuthServer & {
  clientId: string
  redirectUri: string
  state: string
  /** Proves in the exchange that the code was asked for by the same program. */
  verifier: string
}

export function createVerifier(): string {
  return randomBytes(32).toString('base64url')
}

export function buildAuthorizationUrl(request: AuthorizationRequest): string {
  const { metadata, resource, clientId, redirectUri, state, verifier } = request
  const scope = metadata.scopes_supported?.join(' ')
  const url = new URL(metadata.authorization_endpoint)
  const parameters = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state,
    ...(scope && { scope }),
    // Without it, OpenID providers give no refresh token, and the user would have to sign in anew every hour.
    ...(metadata.scopes_supported?.includes('offline_access') && { prompt: 'consent' }),
    ...(resource && { resource }),
  }
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}

type TokenRequest = McpAuthServer & {
  client: McpOAuthClient
  grant:
    | { grant_type: 'authorization_code'; code: string; redirect_uri: string; code_verifier: string }
    | { grant_type: 'refresh_token'; refresh_token: string }
}

export async function requestTokens(request: TokenRequest, fetch: Fetch, now: () => number): Promise<McpTokens> {
  const { metadata, resource, client, grant } = request
  const { clientId, clientSecret } = client
  const form = {
    ...grant,
    client_id: clientId,
    ...(clientSecret && { client_secret: clientSecret }),
    ...(resource && { resource }),
  }
  const response = await fetch(metadata.token_endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: new URLSearchParams(form).toString(),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  })
  const failure = grant.grant_type === 'refresh_token' ? 'refresh failed' : 'token exchange failed'
  return parseTokenResponse(await readAnswer(response, failure), now())
}

export function parseTokenResponse(answer: unknown, now: number): McpTokens {
  const { access_token, refresh_token, expires_in, scope } = isRecord(answer) ? answer : {}
  if (!isText(access_token) || !access_token) throw new AuthRefusedError('token response missing access_token')
  const isLifetime = typeof expires_in === 'number' && Number.isFinite(expires_in) && expires_in > 0
  return {
    accessToken: access_token,
    refreshToken: isText(refresh_token) ? refresh_token : null,
    expiresAt: now + (isLifetime ? expires_in : DEFAULT_LIFETIME_SECONDS) * 1_000,
    ...(isText(scope) && { scope }),
  }
}

async function readAnswer(response: Response, failure: string): Promise<unknown> {
  const text = await response.text().catch(() => '')
  if (response.ok) return parseJson(text)
  const message = `${failure}: HTTP ${response.status} ${text.slice(0, MAX_ERROR_LENGTH)}`
  // An overloaded or broken server has refused nothing.
  throw response.status >= 500 || response.status === 429 ? new Error(message) : new AuthRefusedError(message)
}
