import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'

const TIMEOUT_MS = 15_000

/** `status` is absent when the worker did not answer. */
export type MintedToken = { ok: true; token: string; status: number } | { ok: false; status?: number; error: string }

/** Exchanges the token of the user's session for one that this device keeps. */
export async function mintMachineToken(
  { sessionJwt, workerBaseUrl }: { sessionJwt: string; workerBaseUrl: string },
  fetch: typeof globalThis.fetch,
): Promise<MintedToken> {
  const address = `${workerBaseUrl}/auth/machine-token`
  let response: Response
  let text: string
  try {
    response = await fetch(address, {
      method: 'POST',
      headers: { Authorization: `Bearer ${sessionJwt}`, 'Content-Type': 'application/json' },
      body: '{}',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    text = await response.text()
  } catch (error) {
    return { ok: false, error: `Network error contacting ${address}: ${errorMessage(error)}` }
  }
  const { status } = response
  const body = parseJson(text)
  if (!response.ok) return { ok: false, status, error: describeRefusal(response, body) }
  // The parser's own message would quote the answer, which may hold the token.
  if (body === undefined) return { ok: false, status, error: 'Invalid JSON from worker: the answer cannot be parsed' }
  if (isRecord(body) && typeof body.token === 'string' && body.token) return { ok: true, token: body.token, status }
  return { ok: false, status, error: 'Worker response missing `token` field' }
}

/** Takes from the answer only what cannot hold more than a code. */
function describeRefusal({ status, headers }: Response, body: unknown): string {
  const isJson = headers.get('content-type')?.includes('application/json')
  const code = isJson && isRecord(body) && typeof body.error === 'string' && /^[\w-]{1,64}$/.test(body.error)
  const requestId = [headers.get('x-request-id'), headers.get('cf-ray')].find((id) => id && /^[\w:.-]{1,64}$/.test(id))
  return [`Worker returned ${status}`, code && `code=${body.error}`, requestId && `request=${requestId}`]
    .filter(Boolean)
    .join(' ')
}
