/** What the providers of the connectors are asked for: tokens for a code that the browser brought back, and newer ones. */
import type { ConnectorDefinition } from '../../window-bridge/connector-catalog.ts'
import type { Result } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { outsideAddress } from '../outside-address.ts'
import type { ConnectorOAuthClient } from './connector-oauth-clients.ts'
import { CONNECTOR_PROVIDERS } from './connector-providers.ts'

/**
 * The signal also covers reading the body, so the limit runs until the whole answer has arrived.
 */
const REFRESH_TIMEOUT_MS = 10_000
const EXCHANGE_TIMEOUT_MS = 15_000

export type ConnectorTokens = {
  accessToken: string
  refreshToken: string | null
  /** Seconds. */
  expiresIn: number | null
}

type Provider = Pick<ConnectorDefinition, 'provider'> & { client: ConnectorOAuthClient }
type Fetch = typeof globalThis.fetch

/** Rejects when the provider can't be reached. */
export function requestRefreshedTokens(
  { refreshToken, ...provider }: Provider & { refreshToken: string },
  fetch: Fetch,
): Promise<Result<ConnectorTokens>> {
  // Only the grant, the texts and the time limit differ from exchangeCode; requestTokens does the
  // rest for both.
  const grant = { refresh_token: refreshToken, grant_type: 'refresh_token' }
  const texts = { failed: 'Token refresh failed', noToken: 'no access token returned' }
  return requestTokens(provider, grant, texts, REFRESH_TIMEOUT_MS, fetch)
}

/** Rejects when the provider can't be reached. */
export function exchangeCode(
  { code, redirectUri, ...provider }: Provider & { code: string; redirectUri: string },
  fetch: Fetch,
): Promise<Result<ConnectorTokens>> {
  // GitHub's exchange goes without a grant_type; the other providers get the one that OAuth names
  // for a code.
  const grant = {
    code,
    redirect_uri: redirectUri,
    ...(provider.provider !== 'github' && { grant_type: 'authorization_code' }),
  }
  const texts = { failed: 'Token exchange failed', noToken: 'No access token returned' }
  return requestTokens(provider, grant, texts, EXCHANGE_TIMEOUT_MS, fetch)
}

/**
 * A refusal by the provider comes back as ok: false. A failed connection, a timeout or an answer
 * that is not JSON rejects instead, so callers have to handle both.
 */
async function requestTokens(
  { provider, client }: Provider,
  grant: Record<string, string>,
  texts: { failed: string; noToken: string },
  timeoutMs: number,
  fetch: Fetch,
): Promise<Result<ConnectorTokens>> {
  // Notion takes the client as 'id:secret' in a Basic header and the grant as JSON. For the others
  // the client goes into the form beside the grant, and fetch sets the content type itself because
  // the body is a URLSearchParams.
  const { clientId, clientSecret } = client
  const identified =
    provider === 'notion'
      ? {
          headers: {
            authorization: `Basic ${Buffer.from(`${clientId}:${clientSecret}`).toString('base64')}`,
            'content-type': 'application/json',
          },
          body: JSON.stringify(grant),
        }
      : { headers: {}, body: new URLSearchParams({ client_id: clientId, client_secret: clientSecret, ...grant }) }
  // GitHub answers in form encoding unless JSON is asked for, and response.json() would then
  // reject.
  const response = await fetch(outsideAddress(CONNECTOR_PROVIDERS[provider].tokenUrl), {
    method: 'POST',
    headers: { accept: 'application/json', ...identified.headers },
    body: identified.body,
    signal: AbortSignal.timeout(timeoutMs),
  })
  const answer: unknown = await response.json()
  const tokens = isRecord(answer) ? answer : {}
  // Slack reports a failure with status 200.
  if (!response.ok || tokens.error || tokens.ok === false) {
    // The most telling text wins: error 'invalid_grant' with the description 'Code expired' gives
    // 'Code expired', and without a description 'invalid_grant'. A bare { ok: false } with status
    // 200 leaves no text, so texts.failed is used.
    const reason = tokens.error_description || tokens.error || (!response.ok && response.statusText)
    return { ok: false, error: isText(reason) ? reason : texts.failed }
  }
  // Slack's token of the user stands apart from the one of a bot.
  const accessToken = tokens.access_token || (isRecord(tokens.authed_user) && tokens.authed_user.access_token)
  // A successful status alone is not enough: an empty or missing token is a failure too.
  if (!isText(accessToken) || !accessToken) return { ok: false, error: texts.noToken }
  // An empty refresh token becomes null like a missing one, so callers need to test for null only.
  const { refresh_token: refreshToken, expires_in: expiresIn } = tokens
  return {
    ok: true,
    accessToken,
    refreshToken: isText(refreshToken) && refreshToken ? refreshToken : null,
    expiresIn: isNumber(expiresIn) ? expiresIn : null,
  }
}
