import { errorMessage } from '../window-bridge/result.ts'
import { isNumber, isRecord } from '../window-bridge/shapes.ts'
import { cutText } from './cut-text.ts'

const LONGEST_MESSAGE = 300

const NETWORK_FAILURE =
  /network|fetch failed|failed to fetch|connection|socket|timed out|timeout|enotfound|econnreset|econnrefused|eai_again/i
const RATE_LIMIT = /rate limit|too many requests/i
/** What stands before a service answers with a web page when that is slow or down. */
const WEB_PAGE = /<!doctype html|<html/i
const BAD_GENERATION = /json|orb specification|missing panel html|missing a manifest|manifest is incomplete/i

/** A short text for the user. With `isGeneration`, the failure is that of a model that was to write something. */
export function toFriendlyErrorMessage(error: unknown, { isGeneration = false } = {}): string {
  const status = isRecord(error) && isNumber(error['status']) ? error['status'] : undefined
  const message = error === null || error === undefined ? '' : errorMessage(error)
  if (status === 401 || status === 403) return 'Connection issue. Check your settings and try again.'
  if (status === 429 || RATE_LIMIT.test(message)) return 'Too many requests. Wait a moment and try again.'
  const isDown = status === 500 || status === 502 || status === 503
  if (isDown || (status && WEB_PAGE.test(message))) return 'AI service is temporarily unavailable. Try again.'
  if (NETWORK_FAILURE.test(message)) return 'No internet connection. Check your network.'
  if (isGeneration && (error instanceof SyntaxError || BAD_GENERATION.test(message))) {
    return 'Generation failed. Try again with a different description.'
  }
  if (message.length > LONGEST_MESSAGE) return `${cutText(message, LONGEST_MESSAGE - 3)}...`
  return message || 'Something went wrong. Try again.'
}
