/** The failures of an MCP server that are told apart. Each is known by its name. */
import { errorMessage } from '../../window-bridge/result.ts'

/** The server has forgotten the session, for example because it was started again. */
export class SessionExpiredError extends Error {
  override readonly name = 'SessionExpiredError'

  constructor() {
    super('MCP session expired')
  }
}

/** The server itself takes the token no more; a tool may speak of another service's 401. */
export class TokenRefusedError extends Error {
  override readonly name = 'TokenRefusedError'
}

/** The server works, but a model has called its tool wrongly. */
export class ArgumentsRefusedError extends Error {
  override readonly name = 'ArgumentsRefusedError'
}

export class EndpointNotFoundError extends Error {
  override readonly name = 'EndpointNotFoundError'

  constructor(origin: string) {
    super(`MCP endpoint returned HTTP 404 at ${origin}`)
  }
}

export class RateLimitedError extends Error {
  override readonly name = 'RateLimitedError'
  readonly httpStatus: number
  readonly retryAfterMs: number | undefined

  constructor(httpStatus: number, message: string, retryAfterMs: number | undefined) {
    super(message)
    this.httpStatus = httpStatus
    this.retryAfterMs = retryAfterMs
  }
}

export class CircuitOpenError extends Error {
  override readonly name = 'CircuitOpenError'
  readonly retryAt: number

  constructor(retryAt: number) {
    super(`MCP circuit open until ${new Date(retryAt).toISOString()}`)
    this.retryAt = retryAt
  }
}

/** Somebody has called off the connecting. */
export class AbortedError extends Error {
  override readonly name = 'AbortedError'

  constructor() {
    super('aborted')
  }
}

/** Of a request that never reached its server, only the cause says why. */
export function readFailure(error: unknown): string {
  const message = errorMessage(error)
  const cause = error instanceof Error ? error.cause : undefined
  if (!(cause instanceof Error)) return message
  // A host with several addresses fails once for each, and then has no message of its own.
  const reason = cause.message || (cause as NodeJS.ErrnoException).code
  return reason ? `${message}: ${reason}` : message
}
