import { setImmediate as nextTurn } from 'node:timers/promises'

let last: Promise<unknown> = Promise.resolve()

/**
 * Lets callers that come together go on one by one, with room in between for all else. Many agents have the same hour, and
 * what each needs for its start would together hold up the app for seconds.
 */
export function waitForOwnTurn(): Promise<unknown> {
  last = last.then(() => nextTurn())
  return last
}
