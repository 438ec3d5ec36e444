/*
 * Runs an asynchronous operation again after failures that classify marks as retryable, until it
 * succeeds or the attempts are used up. Between two attempts it waits for a delay that doubles
 * each time, is varied at random and ends early when the signal aborts. A final failure reaches
 * the caller as a RetryExhaustedError with the last status, while an AbortedError is passed on as
 * it is.
 */
import type { McpErrorStatus } from '../../../window-bridge/mcp-servers.ts'
import { AbortedError } from '../mcp-errors.ts'

export type RetryPolicy = {
  maxAttempts: number
  baseDelayMs: number
  maxDelayMs: number
  /** The share by which a delay is made shorter or longer, so that not everybody comes back at the same moment. */
  jitter: number
  respectRetryAfter: boolean
}

const DEFAULT_RETRY_POLICY: RetryPolicy = {
  maxAttempts: 3,
  baseDelayMs: 500,
  maxDelayMs: 30_000,
  jitter: 0.3,
  respectRetryAfter: true,
}

export class RetryExhaustedError extends Error {
  override readonly name = 'RetryExhaustedError'
  /** Of the last attempt. */
  readonly status: McpErrorStatus
  readonly attempts: number

  constructor(status: McpErrorStatus, attempts: number) {
    super(status.message || `MCP operation failed after ${attempts} attempts`)
    this.status = status
    this.attempts = attempts
  }
}

type Options = {
  classify(error: unknown): { status: McpErrorStatus; retryAfterMs?: number | undefined }
  policy?: RetryPolicy
  signal: AbortSignal
  onRetryScheduled(attempt: number, delayMs: number, status: McpErrorStatus): void
}

/** An attempt under way is never broken off: the signal counts before the next one. */
export async function withRetry<Answer>(
  operation: (attempt: number) => Promise<Answer>,
  { classify, policy = DEFAULT_RETRY_POLICY, signal, onRetryScheduled }: Options,
): Promise<Answer> {
  for (let attempt = 0; attempt < policy.maxAttempts; attempt++) {
    if (signal.aborted) throw new AbortedError()
    try {
      return await operation(attempt)
    } catch (error) {
      if (error instanceof AbortedError) throw error
      const { status, retryAfterMs } = classify(error)
      // attempt counts from 0, hence the plus one. A first failure that is not retryable also ends
      // here, with attempts 1.
      if (attempt === policy.maxAttempts - 1 || !status.isRetryable) throw new RetryExhaustedError(status, attempt + 1)
      const delayMs = chooseDelay(policy, attempt, retryAfterMs)
      onRetryScheduled(attempt, delayMs, status)
      await waitFor(delayMs, signal)
    }
  }
  // With a maxAttempts of 0 the loop never runs, so no attempt is reported.
  throw new RetryExhaustedError({ code: 'unknown', message: 'retry exhausted', isRetryable: false }, 0)
}

function chooseDelay(policy: RetryPolicy, attempt: number, retryAfterMs = 0): number {
  const { baseDelayMs, maxDelayMs, jitter, respectRetryAfter } = policy
  const factor = 1 - jitter + Math.random() * 2 * jitter
  // With the defaults, attempt 0 gives 350 to 650 ms and attempt 1 gives 700 to 1300 ms. The inner
  // limit comes before the jitter, so that delays at the limit still spread; the outer one catches
  // a factor above 1.
  const backoff = Math.min(maxDelayMs, Math.round(Math.min(maxDelayMs, baseDelayMs * 2 ** attempt) * factor))
  // The server's wish can only lengthen the delay, and never beyond maxDelayMs: 60000 becomes
  // 30000.
  return respectRetryAfter ? Math.max(backoff, Math.min(retryAfterMs, maxDelayMs)) : backoff
}

function waitFor(delayMs: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer)
      reject(new AbortedError())
    }
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', abort)
      resolve()
    }, delayMs)
    // A signal that has already aborted fires no further event, so the wait would run its full
    // length without this check. It has to follow the timer, which abort clears.
    if (signal.aborted) abort()
    else signal.addEventListener('abort', abort, { once: true })
  })
}
