import { setTimeout as delay } from 'node:timers/promises'

/** Google refuses some of ten mails that are asked for at once. */
const PAUSES_MS = [500, 1_500, 4_000]

type ServiceAnswer = Response | { status: number; body: string }

/** Sends a request again a little later when the service takes no more for the moment. */
export async function againWhenLimited<Answer extends ServiceAnswer>(
  send: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  for (const pause of PAUSES_MS) {
    const answer = await send()
    if (!(await isLimited(answer))) return answer
    await delay(pause, undefined, { signal })
  }
  return send()
}

/** Google and GitHub often say so with the status of a refusal. */
export async function isLimited(answer: ServiceAnswer): Promise<boolean> {
  if (answer.status !== 403) return answer.status === 429
  return /LimitExceeded|rate.limit/i.test('clone' in answer ? await answer.clone().text() : answer.body)
}
