const REFUSED_KEY = /API_KEY_INVALID|API key (not valid|not found|expired)/i

/** Google answers a wrong key like a faulty request, which would then be sent again for ever. */
export async function providerFetch(...request: Parameters<typeof fetch>): Promise<Response> {
  const answer = await fetch(...request)
  if (answer.status !== 400) return answer
  const text = await answer.text()
  return new Response(text, { status: REFUSED_KEY.test(text) ? 401 : 400, headers: answer.headers })
}
