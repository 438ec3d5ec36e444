const REFUSED_KEY = /API_KEY_INVALID|API key (not valid|not found|expired)/i
const TOO_MUCH =
  /(context|prompt).{0,20}(length|window|size)|(prompt|input|request|image)\b.{0,40}(too (long|large)|exceeds?)\b|too many (images|tokens)/i
/** Of a request that holds one: a damaged one, one of an odd size, or any for a model that only reads. */
const UNREADABLE_PICTURE = /\bimages?\b|image_url/i
/** More than the account may send in a minute, so that waiting does not help. */
const TOO_MUCH_FOR_A_MINUTE = /request too large/i
const JUDGED_LENGTH = 10_000

/** Some refusals come with a status that says something else, and the status decides how the app goes on. */
export async function providerFetch(
  address: Parameters<typeof fetch>[0],
  options: RequestInit = {},
  send = fetch,
): Promise<Response> {
  const answer = await send(address, options)
  if (answer.status !== 400 && answer.status !== 429) return answer
  const text = await answer.text()
  const hasPicture = String(options.body).includes('"image_url"')
  const status = statusOf(answer.status, text.slice(0, JUDGED_LENGTH), hasPicture)
  return new Response(text, { status, headers: answer.headers })
}

function statusOf(given: number, text: string, hasPicture: boolean): number {
  if (given === 429) return TOO_MUCH_FOR_A_MINUTE.test(text) ? 413 : given
  if (REFUSED_KEY.test(text)) return 401
  if (TOO_MUCH.test(text)) return 413
  return hasPicture && UNREADABLE_PICTURE.test(text) ? 415 : given
}
