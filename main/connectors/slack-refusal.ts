/** Slack answers with status 200 also when it takes the user's access no more, and so would seem to work. */

const REFUSAL = /^\{"ok":false,"error":"(?:invalid_auth|not_authed|account_inactive|token_revoked|token_expired)"/

export function isSlackRefusal(url: string, answer: string): boolean {
  return URL.parse(url)?.hostname === 'slack.com' && REFUSAL.test(answer)
}

export async function withTrueStatus(url: string, response: Response): Promise<Response> {
  if (URL.parse(url)?.hostname !== 'slack.com') return response
  const text = await response.clone().text()
  return isSlackRefusal(url, text) ? new Response(text, { status: 401 }) : response
}
