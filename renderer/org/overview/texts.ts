/** How long texts of agents read in one line. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { stripMd } from '../../deliveries/plain-text.ts'

/**
 * Also limits the error messages inside events, where a caller's own `maxLen` has no effect.
 */
const MAX_SUMMARY_CHARS = 100
/**
 * Includes the ellipsis.
 */
const MAX_STATUS_CHARS = 30
/** A sentence that ends earlier says too little. */
const MIN_SENTENCE_CHARS = 20
/** The cause of a failure stands near its beginning; looking through megabytes would hold up the page. */
const MAX_FAILURE_CHARS = 10_000

/**
 * Strips the markdown, then tries the text as an event of a CLI, and else shortens it, if possible
 * at the end of a sentence. Undefined and blank text give ''.
 */
export function summarize(text: string | undefined, maxLen = MAX_SUMMARY_CHARS): string {
  const line = stripMd((text ?? '').trim())
  // Text that starts with a brace but is no valid JSON goes on as ordinary words.
  const event = line.startsWith('{') ? parseEvent(line) : undefined
  if (event) return describeEvent(event)
  if (line.length <= maxLen) return line
  const start = cutText(line, maxLen)
  // The last end mark within the cut, or -1 without one. A mark at index 45 gives the first 46
  // characters; if the last is at index 12, the whole cut stays and gets three dots, which come on
  // top of `maxLen`.
  const end = Math.max(...['.', '!', '?'].map((mark) => start.lastIndexOf(mark)))
  return end > MIN_SENTENCE_CHARS ? start.slice(0, end + 1) : `${start.trimEnd()}...`
}

function parseEvent(line: string): Record<string, unknown> | undefined {
  try {
    const event: unknown = JSON.parse(line)
    return isRecord(event) ? event : undefined
  } catch {
    return undefined
  }
}

/** A line that a coding CLI has written for programs. */
function describeEvent(event: Record<string, unknown>): string {
  // Gives '' for a holder that is no record and for a value that is no text, so callers can chain
  // fallbacks with `||`.
  const textOf = (holder: unknown, key: string) => {
    const text = isRecord(holder) ? holder[key] : undefined
    return isText(text) ? text : ''
  }
  // Read before the switch because both 'turn.failed' and 'error' use it.
  const failure = textOf(event.error, 'message')
  const type = textOf(event, 'type')
  switch (type) {
    case 'turn.started':
      return 'Started working...'
    case 'turn.failed':
      if (/Missing or invalid access token|AuthRequired/.test(failure)) {
        return 'Authentication needed — run `codex auth` in terminal'
      }
      if (failure.includes('rate limit')) return 'Rate limited — try again later'
      return failure ? `Failed: ${cutText(failure, MAX_SUMMARY_CHARS)}` : 'Task failed'
    case 'thread.started':
      return 'New conversation started'
    case 'thread.completed':
      return 'Done'
    case 'tool.called':
      return `Using ${textOf(event, 'name') || 'tool'}`
    case 'error': {
      // An 'error' event may have its message at the top or nested under `error`; the top one
      // wins.
      const message = textOf(event, 'message') || failure
      if (message.includes('Missing or invalid access token')) return 'Authentication needed'
      return cutText(message, MAX_SUMMARY_CHARS) || 'Error occurred'
    }
    default:
      // An unlisted type is shown as words: 'item.completed' becomes 'item completed'. Without a
      // type the result is ''.
      return type.replace(/[._]/g, ' ')
  }
}

/** The first that fits. */
const REASONS: [RegExp, string][] = [
  [/\bno connected ai provider\b/, 'Needs a connected model'],
  [
    /\b(?:401|unauthori[sz]ed|auth.?required|invalid.*token|access.*token|credentials|reauth|sign in|api key|authentication failed|isn't authenticated)\b/,
    'Needs to be reconnected',
  ],
  [/\b(?:rate.?limit|429|too many requests|throttle)\b/, 'Rate limited — try again in a bit'],
  [/\b(?:timeout|etimedout|timed out)\b/, 'Timed out'],
  [
    /\b(?:enotfound|econnrefused|econnreset|network|offline|dns|getaddrinfo|connection error|can't (?:be )?reach(?:ed)?)\b/,
    'Connection problem',
  ],
  [/\b(?:403|forbidden|permission denied|not allowed)\b/, 'Permission denied'],
  [/\b(?:404|not found)\b/, "Couldn't find what it needed"],
  [/\b(?:5\d\d|internal server|bad gateway|service unavailable|service is down)\b/, 'Service is down'],
  [
    /\b(?:402|quota|limit exceeded|budget exceeded|usage limit|hit your (?:\w+ )?limit|credit balance|out of credits|insufficient)\b/,
    'Hit a usage limit',
  ],
  [/\b(?:cancel+ed|aborted|crash recovery)\b/, 'Was cancelled'],
]

/**
 * For places that must show something; `findFailureReason` leaves it to its caller what an unknown
 * cause reads like.
 */
export function humanizeFailure(raw: string | undefined): string {
  return findFailureReason(raw) ?? 'Something went wrong'
}

/**
 * The patterns are in lower case and have no `i` flag, so the text must be lowered first. 'Error:
 * 429 Too Many Requests' becomes 'Rate limited — try again in a bit'. Text that names both 401 and
 * a timeout gives 'Needs to be reconnected', since that entry stands earlier.
 */
export function findFailureReason(raw = ''): string | undefined {
  const text = raw.slice(0, MAX_FAILURE_CHARS).toLowerCase()
  return REASONS.find(([cause]) => cause.test(text))?.[1]
}

export function summarizeRunningStatus({ lastOutput = '' }: { lastOutput?: string | undefined }): string {
  // Line breaks and runs of spaces become one space, so output of several lines fits in one.
  const line = lastOutput.trim().replace(/\s+/g, ' ')
  if (!line) return 'working…'
  // Cutting at 29 leaves room for the ellipsis within the 30.
  return line.length <= MAX_STATUS_CHARS ? line : `${cutText(line, MAX_STATUS_CHARS - 1).trimEnd()}…`
}
