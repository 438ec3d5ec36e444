import { errorMessage } from '../../window-bridge/result.ts'

/**
 * Runs one step of a longer sequence and never fails itself: an error is logged after the given text, and the sequence goes
 * on. Without `await` the step is only started.
 */
export type Attempt = (failureText: string, step: () => unknown) => Promise<void>

export function createAttempt(log: (message: string) => void): Attempt {
  return async (failureText, step) => {
    try {
      await step()
    } catch (error) {
      log(`${failureText}: ${errorMessage(error)}`)
    }
  }
}
