import { isRecord } from '../window-bridge/shapes.ts'

/** Read as a failure, the act would be repeated by most models: a mail would go out twice, an order be placed again. */
export const MAY_BE_DONE = 'It may have been done all the same. Check that before you do it again.'

/** Until the answer begins. */
const ANSWER_TIMEOUT_MS = 15_000
/** Until it ends: a long document may come over a slow line. */
const DOWNLOAD_TIMEOUT_MS = 120_000

const READING = ['GET', 'HEAD', 'OPTIONS']
/** The request was on its way. Any other failure comes before that. */
const LOST_ANSWER =
  /TimeoutError|AbortError|TypeError: terminated|ECONNRESET|UND_ERR_(SOCKET|HEADERS_TIMEOUT)|ERR_(CONNECTION_(RESET|CLOSED)|EMPTY_RESPONSE|NETWORK_CHANGED)/

/** Whether the service may have done what it was asked for before the answer was lost. */
export function mayBeDone(error: unknown, method = 'GET'): boolean {
  if (READING.includes(method.toUpperCase())) return false
  const cause = error instanceof Error && isRecord(error.cause) ? error.cause : {}
  return LOST_ANSWER.test(`${error} ${cause['code']}`)
}

/** Whether a gateway has passed on an act and waited for its outcome in vain. */
export function isUnanswered(status: number, method = 'GET'): boolean {
  return (status === 504 || status === 524) && !READING.includes(method.toUpperCase())
}

/** For requests that a model asks for. */
export async function tellingDoubt(
  send: (signal: AbortSignal) => Promise<Response>,
  { service, method, signal }: { service: string; method?: string | undefined; signal?: AbortSignal | undefined },
): Promise<Response> {
  const silence = `${service} gave no answer.`
  const doubt = `${silence} ${MAY_BE_DONE}`
  const waiting = new AbortController()
  const timer = setTimeout(() => waiting.abort(new DOMException(silence, 'TimeoutError')), ANSWER_TIMEOUT_MS)
  const signals = [waiting.signal, AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS), ...(signal ? [signal] : [])]
  const response = await send(AbortSignal.any(signals))
    .catch((error) => {
      if (mayBeDone(error, method)) throw new Error(doubt)
      throw error.name === 'TimeoutError' ? new Error(silence) : error // or the user would read of no network
    })
    .finally(() => clearTimeout(timer))
  if (isUnanswered(response.status, method)) throw new Error(doubt)
  return response
}
