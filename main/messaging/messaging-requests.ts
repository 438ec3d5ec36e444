/** What the pages ask of the messaging daemon, and what they store for it. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import type { ExternalChannels } from '../channels/index.ts'
import type { ExternalBridgeServer } from './bridge/external-bridge-server.ts'
import {
  createCredStore,
  SLACK_APP_TOKEN,
  SLACK_BOT_TOKEN,
  TELEGRAM_TOKEN,
  WHATSAPP_CREDENTIALS,
} from './credential-store.ts'
import type { MessagingConnector } from './daemon-contract.ts'
import { type DaemonControlClient, isDaemonUnreachable } from './daemon-control-client.ts'
import type { MessagingDaemon } from './messaging-daemon.ts'

const DONE: Result = { ok: true }
const NOT_RUNNING = { ok: false as const, error: 'Daemon not running.' }

export type MessagingRequestDependencies = {
  daemonControl: DaemonControlClient
  messagingDaemon: MessagingDaemon
  externalBridgeServer: ExternalBridgeServer
  externalChannels: ExternalChannels
  getUserDataRoot: () => string
  now: () => number
  log: (message: string) => void
}

export function answerMessagingRequests(answer: AnswerRequest, dependencies: MessagingRequestDependencies): void {
  const { daemonControl: daemon, messagingDaemon, externalBridgeServer, log } = dependencies
  answer('daemon:install', () => messagingDaemon.install())
  answer('daemon:uninstall', () => messagingDaemon.uninstall())
  answer('daemon:status', () =>
    quietly(daemon.getDaemonStatus(), {
      daemon: 'down',
      reason: 'status unavailable — daemon not installed or not running',
    }),
  )
  answer('daemon:connector-start', (id) =>
    quietly(daemon.startConnector(id), {
      ok: false,
      error: 'Tarvio Daemon is not running yet — install it from the Connections panel first.',
    }),
  )
  answer('daemon:connector-stop', (id) => quietly(daemon.stopConnector(id), NOT_RUNNING))
  answer('daemon:connector-reconnect', (id) => quietly(daemon.reconnectConnector(id), NOT_RUNNING))
  answer('daemon:connector-reconnect-all', () =>
    quietly(daemon.reconnectAllConnectors(), { ...NOT_RUNNING, results: [] }),
  )
  answer('daemon:bridge-status', () => daemon.getBridgeStatus())
  answer('daemon:bridge-respawn', async () => {
    await externalBridgeServer.start().catch((error) => log(`[external-bridge] not started: ${errorMessage(error)}`))
    return quietly(daemon.respawnBridge(), NOT_RUNNING)
  })

  answer('daemon:pairing-pending', () => quietly(daemon.listPendingPairings(), []))
  answer('daemon:peers-list', () => quietly(daemon.listPeers(), []))
  answer('daemon:pairing-approve', (id) => daemon.approvePeerPairing(id).then(() => ({})))
  answer('daemon:pairing-verify', (id, code) => daemon.verifyPairing(id, code))
  answer('daemon:pairing-block', (id) => daemon.blockPeerPairing(id).then(() => ({})))
  answer('daemon:peer-forget', (id) => daemon.forgetDaemonPeer(id).then(() => ({})))
  answer('daemon:whatsapp-qr', () => quietly(daemon.getWhatsAppQr(), { qr: null }))
  answerSetupRequests(answer, dependencies)
}

function answerSetupRequests(answer: AnswerRequest, dependencies: MessagingRequestDependencies) {
  answer('daemon:save-telegram-token', async (token) => {
    await createCredStore().set(TELEGRAM_TOKEN, token.trim())
    storeAccount('telegram', dependencies)
    return DONE
  })
  answer('daemon:save-slack-tokens', async (botToken, appToken) => {
    await saveSlackTokens(botToken, appToken)
    return DONE
  })
  answer('daemon:ensure-slack-account', () => ensureAccount('slack', dependencies))
  answer('daemon:ensure-whatsapp-account', () => ensureAccount('whatsapp', dependencies))
  answer('daemon:upsert-slack-workspace-peer', (workspace) => storeSlackWorkspace(workspace, dependencies))
  answer('daemon:reset-whatsapp-pairing', () => resetWhatsAppPairing(dependencies))
}

export async function saveSlackTokens(botToken: string, appToken: string): Promise<void> {
  const credentials = createCredStore()
  await credentials.set(SLACK_BOT_TOKEN, botToken.trim())
  await credentials.set(SLACK_APP_TOKEN, appToken.trim())
}

type Records = Pick<MessagingRequestDependencies, 'externalChannels' | 'now'>

export function ensureAccount(connector: MessagingConnector, records: Records): Result {
  const isKnown = withStore(records, (store) => store.getAccount(`${connector}:default`) !== null)
  if (!isKnown) storeAccount(connector, records)
  return { ok: true }
}

/** For blocking a whole workspace. It lets nobody in. */
export function storeSlackWorkspace({ teamId, teamName }: { teamId: string; teamName: string }, records: Records) {
  const peerId = `workspace:${teamId}`
  withStore(records, (store) =>
    store.upsertPeer({
      id: `slack:default:${peerId}`,
      accountId: 'slack:default',
      peerId,
      isGroup: false,
      displayName: teamName,
      pairingState: 'paired',
      pairingCodeHash: null,
      pairingExpiresAt: null,
      pairedAt: records.now(),
    }),
  )
  return { ok: true as const }
}

function storeAccount(connector: MessagingConnector, records: Records) {
  const isOpen = connector === 'slack'
  withStore(records, (store) =>
    store.upsertAccount({
      id: `${connector}:default`,
      connector,
      accountId: 'default',
      displayName: null,
      status: 'disconnected',
      lastError: null,
      lastSeenAt: null,
      dmPolicy: isOpen ? 'open' : 'pairing',
      groupPolicy: isOpen ? 'open' : 'allowlist',
      requireMention: true,
      createdAt: records.now(),
    }),
  )
}

function withStore<Value>(
  { externalChannels }: Records,
  work: (store: ReturnType<ExternalChannels['openStore']>) => Value,
): Value {
  const store = externalChannels.openStore()
  try {
    return work(store)
  } finally {
    store.close()
  }
}

async function resetWhatsAppPairing(dependencies: MessagingRequestDependencies): Promise<Result> {
  const { daemonControl, getUserDataRoot } = dependencies
  await daemonControl.stopConnector('whatsapp:default').catch(() => {}) // there may be no daemon
  try {
    await Promise.all([
      rm(join(getUserDataRoot(), 'connectors/whatsapp/default/auth'), { recursive: true, force: true }),
      createCredStore().delete(WHATSAPP_CREDENTIALS),
    ])
    return { ok: true }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

async function quietly<Answer, Fallback>(call: Promise<Answer>, fallback: Fallback): Promise<Answer | Fallback> {
  try {
    return await call
  } catch (error) {
    if (isDaemonUnreachable(error)) return fallback
    throw error
  }
}
