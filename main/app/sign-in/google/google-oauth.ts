/** Google's side of a sign-in with OAuth 2.0: where the user is sent, and what is asked of Google afterwards. */
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { outsideAddress } from '../../../outside-address.ts'

export type GoogleClient = { clientId: string; clientSecret: string }

type Fetch = typeof globalThis.fetch

/**
 * Counts for each request separately, and covers reading the body too.
 */
const REQUEST_TIMEOUT_MS = 15_000

export const USERINFO_SCOPES = [
  'https://www.googleapis.com/auth/userinfo.email',
  'https://www.googleapis.com/auth/userinfo.profile',
]

export function buildGoogleAuthUrl(client: GoogleClient, scopes: string[], redirectUri: string, state: string): string {
  // `offline` together with `consent` asks Google for a refresh token besides the access token.
  // `state` comes back with the code, and the browser flow compares it.
  const query = new URLSearchParams({
    client_id: client.clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: scopes.join(' '),
    access_type: 'offline',
    prompt: 'consent',
    state,
  })
  return `${outsideAddress('https://accounts.google.com/o/oauth2/v2/auth')}?${query}`
}

/** Answers Google's tokens; they always hold an `access_token`. */
export async function exchangeGoogleAuthCode(
  client: GoogleClient,
  code: string,
  redirectUri: string,
  fetch: Fetch,
): Promise<Record<string, unknown> & { access_token: string }> {
  // Google compares `redirect_uri` with the one the user was sent with, so the caller must pass
  // the same string to both functions.
  const response = await fetch(outsideAddress('https://oauth2.googleapis.com/token'), {
    method: 'POST',
    body: new URLSearchParams({
      client_id: client.clientId,
      client_secret: client.clientSecret,
      code,
      redirect_uri: redirectUri,
      grant_type: 'authorization_code',
    }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  })
  // Read as text first, so that an answer that isn't JSON can still serve as the error message.
  const text = await response.text()
  const tokens = parseRecord(text)
  if (!response.ok || tokens.error) {
    // The most telling text wins. A 502 with the body `Bad gateway` throws just that; with an
    // empty body it throws `OAuth token exchange failed (502)`.
    const error = tokens.error_description || tokens.error || text || `OAuth token exchange failed (${response.status})`
    throw new Error(String(error))
  }
  const { access_token } = tokens
  if (typeof access_token !== 'string' || !access_token) throw new Error('Google OAuth did not return an access token')
  return { ...tokens, access_token }
}

/** An empty record when Google does not tell. */
export async function fetchGoogleUserInfo(accessToken: string, fetch: Fetch): Promise<Record<string, unknown>> {
  try {
    const response = await fetch(outsideAddress('https://www.googleapis.com/oauth2/v2/userinfo'), {
      headers: { authorization: `Bearer ${accessToken}` },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
    // A refusal, a timeout and an unreadable body all end as an empty record, so this never
    // rejects and can't undo a sign-in whose tokens are already saved.
    return response.ok ? parseRecord(await response.text()) : {}
  } catch {
    return {}
  }
}

/**
 * Never throws, which lets the exchange look for `error` in whatever came back.
 */
function parseRecord(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
