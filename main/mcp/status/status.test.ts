/*
 * Checks how failures are classified, how withRetry acts on that and what the status store keeps.
 * The classifier is tested from a table and then handed to withRetry, so the waits and the number
 * of attempts follow from real classifications. Timers are faked, so waits of 30 seconds pass at
 * once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AbortedError, RateLimitedError, SessionExpiredError } from '../mcp-errors.ts'
import { classifyMcpError } from './classify-mcp-error.ts'
import { McpServerStatuses } from './mcp-server-statuses.ts'
import { withRetry } from './with-retry.ts'

/**
 * Has the shape of the error that Node's fetch throws, with the reason in its cause. An empty
 * message is kept, since the default applies to undefined alone; the text then has to come from
 * the code.
 */
const unreachable = (code: string, message = `${code} a.example`) =>
  new TypeError('fetch failed', { cause: Object.assign(new Error(message), { code }) })

const failures = [
  { error: new Error('HTTP 503 busy'), code: 'endpoint-5xx', isRetryable: true, httpStatus: 503 },
  { error: new Error('HTTP 500 broken'), code: 'endpoint-5xx', isRetryable: false, httpStatus: 500 },
  { error: new Error('HTTP 401 HTTP 401: no'), code: 'auth-required', isRetryable: false, httpStatus: 401 },
  { error: new Error('HTTP 301 moved'), code: 'unknown', isRetryable: true },
  { error: new SessionExpiredError(), code: 'endpoint-404', isRetryable: true, httpStatus: 404 },
  {
    error: new DOMException('The operation was aborted due to timeout', 'TimeoutError'),
    code: 'timeout',
    isRetryable: true,
  },
  { error: unreachable('ENOTFOUND', 'getaddrinfo ENOTFOUND a.example'), code: 'offline', isRetryable: true },
  {
    error: unreachable('ECONNREFUSED', ''),
    code: 'network',
    isRetryable: true,
    message: 'Network error: fetch failed: ECONNREFUSED',
  },
  {
    error: new Error(`sent Bearer abc.def and ${'k'.repeat(40)}`),
    code: 'unknown',
    isRetryable: true,
    message: 'sent Bearer <redacted> and <redacted>',
  },
]

for (const { error, ...status } of failures) {
  test(`"${error.message.slice(0, 30)}" is ${status.code}${status.isRetryable ? ', which may pass' : ''}`, () => {
    // Compares just the fields that a row names, so rows without a message leave the text open.
    assert.partialDeepStrictEqual(classifyMcpError(error).status, status)
  })
}

test('a failing operation is tried three times, waits as its server asks, and ends when it is called off', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const delays: number[] = []
  const attempt = (error: Error, signal = new AbortController().signal) =>
    withRetry(() => Promise.reject(error), {
      classify: classifyMcpError,
      signal,
      onRetryScheduled(_attempt, delayMs) {
        delays.push(delayMs)
        // The timer of the wait may not exist yet when this is called, so the tick follows in a
        // later turn. setImmediate is not faked.
        setImmediate(() => t.mock.timers.tick(delayMs))
      },
    })
  await assert.rejects(attempt(new RateLimitedError(429, 'HTTP 429 slow down', 120_000)), { attempts: 3 })
  // The server asks for 120 seconds and the wait is capped at 30. Three attempts have two waits
  // between them; splice empties the list for the next case.
  assert.deepEqual(delays.splice(0), [30_000, 30_000])
  await assert.rejects(attempt(new Error('fetch failed')), { attempts: 3 })
  // The waits are 500 and 1,000 milliseconds, each give or take 30 percent.
  assert.ok(delays[0]! >= 350 && delays[0]! <= 650 && delays[1]! >= 700 && delays[1]! <= 1_300, `${delays}`)
  await assert.rejects(attempt(new Error('HTTP 401 no')), { attempts: 1 })
  await assert.rejects(attempt(new Error('fetch failed'), AbortSignal.abort()), AbortedError)
})

test('a server that is connected again has no error and no next attempt', () => {
  const statuses = new McpServerStatuses({ now: () => 5 })
  const heard: string[] = []
  statuses.onMcpStatusChanged(({ status }) => heard.push(status))
  const { status: error } = classifyMcpError(new Error('fetch failed'))
  // An id that would reach the prototype of a plain object; in a Map it is a key like others.
  statuses.updateMcpStatus('__proto__', { status: 'error', error, nextRetryAt: 9, retryCount: 2 })
  // Names no error, next attempt or count, so the stored ones must survive.
  statuses.updateMcpStatus('__proto__', { status: 'error', toolCount: 0 })
  assert.partialDeepStrictEqual(statuses.getMcpStatus('__proto__'), { error, nextRetryAt: 9, retryCount: 2 })
  // Being connected overrides the patch: its error, next attempt and count are dropped, while the
  // tool count is taken and connectedAt comes from the clock, 5.
  statuses.updateMcpStatus('__proto__', { status: 'connected', error, nextRetryAt: 9, retryCount: 2, toolCount: 3 })
  const { error: left, nextRetryAt, retryCount, connectedAt, toolCount } = statuses.listMcpStatuses()[0]!
  assert.deepEqual([left, nextRetryAt, retryCount, connectedAt, toolCount], [undefined, undefined, 0, 5, 3])
  assert.deepEqual(heard, ['error', 'error', 'connected'])
})
