import { isRecord } from '../window-bridge/shapes.ts'

/** Read as a failure, the act would be repeated by most models: a mail would go out twice, an order be placed again. */
export const MAY_BE_DONE = 'It may have been done all the same. Check that before you do it again.'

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
export async function tellingDoubt(answer: Promise<Response>, service: string, method?: string): Promise<Response> {
  const silence = `${service} gave no answer.`
  const doubt = `${silence} ${MAY_BE_DONE}`
  const response = await answer.catch((error) => {
    if (mayBeDone(error, method)) throw new Error(doubt)
    throw error.name === 'TimeoutError' ? new Error(silence) : error // or the user would read of no network
  })
  if (isUnanswered(response.status, method)) throw new Error(doubt)
  return response
}
