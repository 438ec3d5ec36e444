/** What the pages say of the messaging accounts and of the people who write to them, in one place. */
import type { DaemonAccountState } from '../../../window-bridge/messaging-daemon.ts'

export const SERVICE_NAMES = { telegram: 'Telegram', whatsapp: 'WhatsApp', slack: 'Slack' } as const
export type MessagingService = keyof typeof SERVICE_NAMES

export const PEER_STATES = {
  pending: { text: 'pending — sent pair code', dot: 'passing' },
  paired: { text: 'paired — full brain access', dot: 'complete' },
  blocked: { text: 'blocked', dot: 'error' },
} as const

const VERIFY_ERRORS: Record<string, string> = {
  'wrong-code': 'Wrong code — check the message your bot sent and try again.',
  'code-expired': 'Code expired (1h limit). Have the peer message the bot again to get a fresh one.',
  'no-code-issued': 'No code on file — peer needs to message the bot first.',
  'peer-not-found': 'Peer no longer exists.',
  'peer-blocked': 'Peer is blocked.',
}

export function humanizeVerifyError(code: string): string {
  return Object.hasOwn(VERIFY_ERRORS, code) ? VERIFY_ERRORS[code]! : code
}

/** Why a sign-in in the browser came to nothing. */
export function prettyReason(reason: string): string {
  if (reason === 'timeout') return 'Timed out waiting for the browser. Try again.'
  if (reason === 'invalid_session_id') return 'Internal error generating the session. Try again.'
  return reason.startsWith('worker_') ? `Worker error (${reason.slice('worker_'.length)}).` : reason
}

const TERMINAL_ERROR_PATTERNS = [/logged.?out/i, /unauthorized/i, /forbidden/i, /no auth/i, /precondition/i]

/** Waiting for the phone makes no sense any more. */
export function isTerminalError(error: string): boolean {
  return TERMINAL_ERROR_PATTERNS.some((pattern) => pattern.test(error))
}

/** The old pairing is worth nothing then. */
export function saysLoggedOut(error: string | null | undefined): boolean {
  return /logged-?out/i.test(error ?? '')
}

/** Connecting anew would not help. A Telegram bot needs nothing else than its token. */
export function mustPairAgain({ connector, lastError, lastSuccessAt }: DaemonAccountState): boolean {
  if (/\btokens?\b/i.test(lastError ?? '')) return true
  if (connector === 'telegram') return false
  return saysLoggedOut(lastError) || /not found/i.test(lastError ?? '') || typeof lastSuccessAt !== 'number'
}

export function isOnline(account: DaemonAccountState | undefined): boolean {
  return account?.status === 'connected'
}

export function describeState(account: DaemonAccountState): { text: string; dot: 'complete' | 'passing' | 'idle' } {
  const { status, displayName } = account
  if (isOnline(account)) return { text: `Bot online${displayName ? ` (${displayName})` : ''}`, dot: 'complete' }
  const isConnecting = status === 'reconnecting' || status === 'pairing'
  return isConnecting ? { text: 'Reconnecting…', dot: 'passing' } : { text: 'Bot offline', dot: 'idle' }
}

/** How fresh a connection is, when the next try comes, or what is wrong. */
export function describeProgress(account: DaemonAccountState, now: number): string | null {
  const { lastSuccessAt, nextRetryAt, lastError } = account
  if (isOnline(account)) return typeof lastSuccessAt === 'number' ? `Synced ${relativeTime(lastSuccessAt, now)}` : null
  if (typeof nextRetryAt !== 'number') return lastError || null
  return nextRetryAt > now ? `Next retry in ${Math.ceil((nextRetryAt - now) / 1_000)}s` : 'Reconnecting now…'
}

export function relativeTime(time: number, now: number): string {
  const seconds = Math.floor((now - time) / 1_000)
  if (!(seconds >= 5)) return 'just now'
  const [minutes, hours] = [Math.floor(seconds / 60), Math.floor(seconds / 3_600)]
  if (seconds < 60) return `${seconds}s ago`
  if (minutes < 60) return `${minutes}m ago`
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}
