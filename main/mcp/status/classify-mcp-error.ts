/*
 * Turns whatever a failed MCP call threw into a status with a code, a text for the user and a flag
 * for retrying. Known error types and words in the message are tried in a fixed order and the
 * first match wins, so moving a check changes results. Server text passes through redactSecrets
 * before it enters a status or the log.
 */
import type { McpErrorStatus } from '../../../window-bridge/mcp-servers.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import { RateLimitedError, readFailure, SessionExpiredError } from '../mcp-errors.ts'
import { RetryExhaustedError } from './with-retry.ts'

/**
 * 500 is left out, so a plain internal error ends the attempts while an overloaded server gets
 * more.
 */
const RETRYABLE_HTTP_STATUSES = [408, 429, 502, 503, 504]
const MAX_TEXT_LENGTH = 400

export const SIGN_IN_REQUIRED: McpErrorStatus = {
  code: 'auth-required',
  message: 'MCP endpoint requires authentication',
  isRetryable: false,
}

type ClassifiedMcpError = { status: McpErrorStatus; retryAfterMs?: number | undefined }

/** What a failure means to the user, and whether another attempt may succeed. */
export function classifyMcpError(error: unknown): ClassifiedMcpError {
  // Already classified when the retries ran out, so its status is kept.
  if (error instanceof RetryExhaustedError) return { status: error.status }
  const message = readFailure(error)
  const lower = message.toLowerCase()
  if (error instanceof Error && error.name === 'AbortError') return retryable('timeout', 'Request aborted')
  // Comes before the status code is read: 'HTTP 504 Gateway Timeout' becomes 'timeout' and carries
  // no httpStatus.
  if (lower.includes('timeout')) return retryable('timeout', 'Request timed out')
  if (error instanceof SessionExpiredError) {
    return retryable('endpoint-404', 'MCP session expired — reconnecting', { httpStatus: 404 })
  }

  // Without a match this is NaN, which fails both comparisons below, so the words decide. A code
  // such as 301 falls through in the same way.
  const httpStatus = Number((/\bhttp\s+(\d{3})\b/i.exec(message) ?? /\bstatus[:\s]\s*(\d{3})\b/i.exec(message))?.[1])
  if (httpStatus >= 400 && httpStatus <= 599) {
    return { ...classifyHttpStatus(httpStatus, message), retryAfterMs: readRetryAfter(error, message) }
  }

  const says = (...words: string[]) => words.some((word) => lower.includes(word))
  // Must precede the next check, because a failed name lookup also says 'fetch failed'.
  if (says('enotfound', 'getaddrinfo')) return retryable('offline', 'Network unreachable — check your connection')
  if (says('fetch failed', 'econnreset', 'econnrefused', 'network')) {
    return retryable('network', `Network error: ${redactSecrets(message)}`)
  }
  if (says('protocol', 'jsonrpc', 'invalid json')) {
    return final('protocol', `Protocol error: ${redactSecrets(message)}`)
  }
  return retryable('unknown', redactSecrets(message) || 'Unknown MCP error')
}

/** For the log: some servers repeat the token that they refuse. */
export function describeFailure(error: unknown): string {
  return redactSecrets(readFailure(error))
}

function redactSecrets(text: string): string {
  // Cutting comes last: a long key cut first could fall below 40 characters and slip past the
  // pattern.
  return redactMemorySecrets(text.replace(/Bearer\s+[\w.~+/-]+=*/gi, 'Bearer <redacted>'))
    .replace(/[\w-]{40,}/g, '<redacted>')
    .slice(0, MAX_TEXT_LENGTH)
}

function classifyHttpStatus(httpStatus: number, message: string): ClassifiedMcpError {
  if (httpStatus === 404) {
    return retryable('endpoint-404', 'MCP endpoint returned 404 — check the URL', { httpStatus })
  }
  // Copied, so that the shared constant does not take on an httpStatus.
  if (httpStatus === 401) return { status: { ...SIGN_IN_REQUIRED, httpStatus } }
  const code = httpStatus >= 500 ? 'endpoint-5xx' : 'endpoint-4xx'
  const text = `MCP endpoint returned ${httpStatus}: ${redactSecrets(message)}`
  return RETRYABLE_HTTP_STATUSES.includes(httpStatus)
    ? retryable(code, text, { httpStatus })
    : final(code, text, { httpStatus })
}

function readRetryAfter(error: unknown, message: string): number | undefined {
  if (error instanceof RateLimitedError) return error.retryAfterMs
  // Seconds become milliseconds, 'retry-after: 1.5' giving 1,500; a date does not match and gives
  // undefined.
  const seconds = /retry-after[:\s]\s*(\d+(?:\.\d+)?)/i.exec(message)?.[1]
  return seconds === undefined ? undefined : Number(seconds) * 1_000
}

type Details = { httpStatus?: number }

function retryable(code: McpErrorStatus['code'], message: string, details?: Details): ClassifiedMcpError {
  return { status: { code, message, isRetryable: true, ...details } }
}

function final(code: McpErrorStatus['code'], message: string, details?: Details): ClassifiedMcpError {
  return { status: { code, message, isRetryable: false, ...details } }
}
