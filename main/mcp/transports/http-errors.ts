import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import { TokenRefusedError } from '../mcp-errors.ts'

const MAX_BODY_LENGTH = 400

/** The text for an answer that tells of a failure. */
export async function describeHttpError(response: Response): Promise<string> {
  const { status, statusText } = response
  const text = await response.text().catch(() => '')
  if (!text.trim()) return `HTTP ${status} ${statusText}`
  return `HTTP ${status}: ${readErrorMessage(parseJson(text)) ?? text.slice(0, MAX_BODY_LENGTH)}`
}

function readErrorMessage(body: unknown): string | null {
  if (!isRecord(body)) return null
  const { error, message } = body
  if (isRecord(error) && typeof error['message'] === 'string') return error['message']
  return typeof message === 'string' ? message : null
}

export function httpFailure(status: number, text: string): Error {
  return status === 401 ? new TokenRefusedError(text) : new Error(text)
}

/** Some servers say 400 for a session that they don't know, and those written in Rust 401. */
export function saysSessionExpired(status: number, text: string): boolean {
  return status === 404 || ([400, 401].includes(status) && /session/i.test(text))
}

/** In milliseconds. The header holds seconds or a date. */
export function parseRetryAfter(value: string | null): number | undefined {
  if (!value?.trim()) return undefined
  const seconds = Number(value)
  if (Number.isFinite(seconds) && seconds >= 0) return Math.round(seconds * 1_000)
  const date = Date.parse(value)
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now())
}
