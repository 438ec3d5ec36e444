import { setTimeout as delay } from 'node:timers/promises'

/** Google refuses some of ten mails that are asked for at once. */
const PAUSES_MS = [500, 1_500, 4_000]

/** Sends a request again a little later when the service takes no more for the moment. */
export async function againWhenLimited<Answer extends { status: number }>(
  send: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  for (const pause of PAUSES_MS) {
    const answer = await send()
    if (answer.status !== 429) return answer
    await delay(pause, undefined, { signal })
  }
  return send()
}
