import { errorMessage } from '../../window-bridge/result.ts'
import { NotBuiltYetError } from '../not-built-yet.ts'

/**
 * Runs one step of a longer sequence and never fails itself: an error is logged after the given text, and the sequence goes
 * on. Without `await` the step is only started.
 */
export type Attempt = (failureText: string, step: () => unknown) => Promise<void>

/** A step also ends unseen where it touches a service that is still to be built; `logsUnbuilt` shows these ends, too. */
export function createAttempt(log: (message: string) => void, logsUnbuilt = false): Attempt {
  return async (failureText, step) => {
    try {
      await step()
    } catch (error) {
      // The log lists at start what is still to be built; a line for each call would bury the real failures.
      if (logsUnbuilt || !(error instanceof NotBuiltYetError)) log(`${failureText}: ${errorMessage(error)}`)
    }
  }
}
