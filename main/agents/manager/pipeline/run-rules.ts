/** How a run is treated, by who asked for it. */
import { createHash } from 'node:crypto'
import type { AgentStatus } from '../../agent-config.ts'
import { isUserChatEvent, type RunSource } from '../../runtime/run-source.ts'
import type { RunJobOptions } from '../queue/run-job.ts'

/** `attempts`: how often a run is started when it fails for a reason that may pass. */
const RULES: Record<RunSource, { wakes: boolean; attempts: number }> = {
  direct: { wakes: true, attempts: 1 },
  parallel_dispatch: { wakes: true, attempts: 1 },
  channel_mention: { wakes: true, attempts: 1 },
  channel_deliberation: { wakes: true, attempts: 1 },
  review_request: { wakes: true, attempts: 1 },
  agent_message: { wakes: false, attempts: 1 },
  peer_message: { wakes: false, attempts: 1 },
  task_checkin: { wakes: false, attempts: 1 },
  cron: { wakes: false, attempts: 2 },
  catch_up: { wakes: false, attempts: 2 },
  heartbeat: { wakes: false, attempts: 2 },
  file_watch: { wakes: false, attempts: 2 },
  webhook: { wakes: false, attempts: 3 },
  a2a: { wakes: false, attempts: 3 },
  agent_completion: { wakes: false, attempts: 1 },
}

const PASSING_ERRORS = [
  'timeout',
  'timed out',
  '429',
  'rate limit',
  '503',
  '502',
  '504',
  'temporar',
  'econn',
  'enet',
  'socket',
  'network',
  'fetch failed',
  'connection error',
  'connection reset',
  'service unavailable',
  'overloaded',
  'try again',
]
/** Services ask to "adjust your input and try again". */
const TOO_LONG = /^413\b/
const MAX_RETRY_DELAY_MS = 5_000

/** A computer that was just woken or switched on finds its network only after a while. */
const NO_NETWORK = /connection error|couldn't reach the network/i
const ATTEMPTS_WITHOUT_NETWORK = 5
const NETWORK_DELAY_MS = 15_000

/** Who posts to the agent-to-agent server names itself, and may call itself "user". */
export function isAskedByUser({ source, requestedBy }: RunJobOptions): boolean {
  return requestedBy === 'user' && source !== 'a2a'
}

/** Whether the run also reaches an agent that is paused, stopped or has failed. */
export function wakesAgent(options: RunJobOptions): boolean {
  return isAskedByUser(options) || rulesOf(options.source).wakes
}

/** What other agents write stands in the inbox, and their wakes only say so. */
export function isInboxRun(options: RunJobOptions): boolean {
  return options.source === 'agent_message' && !isAskedByUser(options)
}

/** A schedule is due again, and people see that there is no answer. A new file, an order or a colleague's task comes once. */
export function comesOnce(options: RunJobOptions): boolean {
  const { source } = options
  return source === 'file_watch' || source === 'webhook' || source === 'a2a' || isInboxRun(options)
}

/**
 * Whether the run waits for the next start of the app. Nobody brings such work again: a delivery would stay with its reviewer,
 * and what one agent has finished would never get to the next. The user would take the answer to an earlier question for that
 * to the last.
 */
export function outlivesApp(options: RunJobOptions): boolean {
  const { source = 'direct', requestedBy } = options
  const isHandedOn = source === 'review_request' || source === 'agent_completion'
  return comesOnce(options) || isHandedOn || isUserChatEvent(source, requestedBy)
}

/**
 * Whether the wakes that agents send each other pass this one by. A request to review reaches it all the same; work that was
 * sent back to a paused author waits, or the two would quarrel on at the user's cost.
 */
export function isLeftAlone(status: AgentStatus, source: RunSource | undefined): boolean {
  if (source === 'review_request') return false
  return status === 'stopped' || status === 'failed' || (status === 'paused' && source === 'direct')
}

export function shouldRetryRun(source: RunSource, attemptCount: number, error: string): boolean {
  const { attempts } = rulesOf(source)
  const allowed = attempts > 1 && NO_NETWORK.test(error) ? ATTEMPTS_WITHOUT_NETWORK : attempts
  return attemptCount < allowed && isRetryableError(error)
}

function isRetryableError(error: string): boolean {
  if (TOO_LONG.test(error)) return false
  const text = error.toLowerCase()
  return PASSING_ERRORS.some((part) => text.includes(part))
}

export function lacksNetwork(error: string): boolean {
  return NO_NETWORK.test(error)
}

export function getRetryDelayMs(attemptCount: number, error: string): number {
  if (lacksNetwork(error)) return NETWORK_DELAY_MS
  return Math.min(1_000 * Math.max(1, attemptCount), MAX_RETRY_DELAY_MS)
}

/** The same for requests of the same kind and text that come within one `bucketMs` of the clock. */
export function buildDedupeKey(agentId: string, kind: RunSource, text: string, now: number, bucketMs = 0): string {
  const bucket = bucketMs > 0 ? Math.floor(now / bucketMs) : now
  const hash = createHash('sha1').update(`${agentId}:${kind}:${text}`).digest('hex').slice(0, 16)
  return `${kind}:${bucket}:${hash}`
}

/** The source may come from an older file. */
function rulesOf(source: RunSource = 'direct') {
  return Object.hasOwn(RULES, source) ? RULES[source] : { wakes: false, attempts: 1 }
}
