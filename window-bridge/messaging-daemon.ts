/** The messaging daemon keeps the user's Telegram, Slack and WhatsApp connections; the pages set it up through these. */
import type { Result } from './result.ts'

export type DaemonStatus = { daemon: 'ok'; accounts: DaemonAccountState[] } | { daemon: 'down'; reason: string }

/** `id` is such as "telegram:default"; every status but "connected", "reconnecting" and "pairing" means offline. */
export type DaemonAccountState = {
  id: string
  connector: string
  status: string
  displayName?: string | null
  lastError?: string | null
  lastSuccessAt?: number | null
  nextRetryAt?: number | null
}

/** A person or group that writes to the user's assistant; without a pairing state it is pending. */
export type DaemonPeer = {
  id: string
  accountId: string
  peerId: string
  isGroup: boolean
  displayName: string | null
  pairingState?: 'pending' | 'paired' | 'blocked'
  pairingExpiresAt?: number | null
  pairedAt?: number | null
}

export type MessagingDaemonRequests = {
  'daemon:install': () => Result
  'daemon:uninstall': () => Result
  'daemon:status': () => DaemonStatus
  'daemon:connector-start': (accountId: string) => Result
  'daemon:connector-stop': (accountId: string) => Result
  'daemon:connector-reconnect': (accountId: string) => Result
  'daemon:connector-reconnect-all': () => { ok: boolean; error?: string; results: unknown[] }
  'daemon:bridge-status': () => { alive: boolean }
  'daemon:bridge-respawn': () => Result
  'daemon:pairing-pending': () => DaemonPeer[]
  'daemon:peers-list': () => DaemonPeer[]
  'daemon:pairing-approve': (peerId: string) => object
  'daemon:pairing-verify': (peerId: string, code: string) => Result
  'daemon:pairing-block': (peerId: string) => object
  'daemon:peer-forget': (peerId: string) => object
  /** `qr` is the text to draw as a code. */
  'daemon:whatsapp-qr': () => { qr: string | null }
  'daemon:ensure-whatsapp-account': () => Result
  'daemon:reset-whatsapp-pairing': () => Result
  'daemon:save-telegram-token': (botToken: string) => Result
  'daemon:save-slack-tokens': (botToken: string, appToken: string) => Result
  'daemon:ensure-slack-account': () => Result
  'daemon:upsert-slack-workspace-peer': (workspace: { teamId: string; teamName: string }) => Result
  'worker:slack-oauth-start': () => { session: string }
  'worker:poll-oauth-result': (session: string) => { ok: true; data: unknown } | { ok: false; reason: string }
  'worker:composio-connect': (provider: string, userExternalId: string) => Result<{ session: string }>
  'worker:composio-complete': (
    session: string,
    displayName: string,
  ) => Result<{ server: unknown; toolCount: number; toolNames: string[] }>
  'worker:user-external-id': () => { userExternalId: string }
}

export type MessagingDaemonPushes = {
  'external-channel-updated': []
}
