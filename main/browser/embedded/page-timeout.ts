/** The page did not answer in time. */
export class PageTimeoutError extends Error {}

/**
 * Losing the race does not stop the work behind the answer. The timer is cleared either way, so it
 * cannot keep the process running.
 */
export async function answerWithin<Answer>(timeoutMs: number, answer: Promise<Answer>): Promise<Answer> {
  const { promise: tooLate, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => {
    reject(new PageTimeoutError(`The page gave no answer within ${Math.round(timeoutMs / 1_000)}s`))
  }, timeoutMs)
  return Promise.race([answer, tooLate]).finally(() => clearTimeout(timer))
}
