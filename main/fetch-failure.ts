import { errorMessage } from '../window-bridge/result.ts'

/** Of every fault of the network, `fetch` itself says only that it failed. */
export function describeFetchFailure(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : null
  const reason = cause && (cause.message || (cause as NodeJS.ErrnoException).code) // several addresses were tried in vain
  return reason ? `${errorMessage(error)}: ${reason}` : errorMessage(error)
}
