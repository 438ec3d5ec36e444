/**
 * The messaging daemon: a program of its own, without shell, engine or windows, that keeps the user's bots connected and hands
 * what people write there to the app. This is its composition root.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { goThroughProxy } from '../../desktop/user-proxy.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { resolveUserDataPath } from '../app/accounts/user-data-path.ts'
import { type ExternalChannelAccount, ExternalChannelStore } from '../channels/external/external-channel-store.ts'
import {
  createCredStore,
  SLACK_APP_TOKEN,
  SLACK_BOT_TOKEN,
  TELEGRAM_TOKEN,
  WHATSAPP_CREDENTIALS,
} from '../messaging/credential-store.ts'
import { DAEMON_PORT, EXTERNAL_BRIDGE_PORT, messagingDownloadsFolder } from '../messaging/daemon-contract.ts'
import { readOrCreateDaemonControlToken } from '../messaging/daemon-control-token.ts'
import { Accounts } from './accounts.ts'
import { BridgeClient } from './bridge-client.ts'
import type { Connector } from './connector.ts'
import { ControlServer } from './control-server.ts'
import { Conversations } from './conversations.ts'
import { Downloads } from './downloads.ts'
import { Peers } from './peers.ts'
import { TelegramConnector } from './telegram.ts'

/** The app may be writing at the same time. */
const LOCK_TIMEOUT_MS = 5_000

const log = (message: string) => console.log(message)
const now = Date.now

async function start() {
  goThroughProxy(process.env)
  const controlServer = new ControlServer()
  try {
    await controlServer.listen(DAEMON_PORT)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    console.error(`Port ${DAEMON_PORT} is taken: another messaging daemon is running on this computer.`)
    process.exit(1)
  }

  const { version } = JSON.parse(readFileSync(join(import.meta.dirname, '../../package.json'), 'utf8'))
  const userData = resolveUserDataPath(process.env)
  const token = readOrCreateDaemonControlToken(userData)
  const store = new ExternalChannelStore({
    path: join(userData, 'external-channels.sqlite'),
    lockTimeoutMs: LOCK_TIMEOUT_MS,
    now,
    log,
  })
  const peers = new Peers({ store, secret: token, now })
  const bridge = new BridgeClient({ port: EXTERNAL_BRIDGE_PORT, token })
  const downloads = new Downloads({ folder: messagingDownloadsFolder(userData), log })
  const conversations = new Conversations({ store, peers, accounts: () => accounts, bridge, downloads, now, log })
  const accounts: Accounts = new Accounts({
    store,
    createConnector: (account, mayPair) => createConnector(account, mayPair, store),
    receive: (account, connector, message) => conversations.receive(account, connector, message),
    now,
    log,
  })
  controlServer.serve({ token, version, accounts, peers, conversations, bridge, log })
  const stop = async () => {
    controlServer.close()
    await conversations.close()
    await accounts.close()
    store.close()
    process.exit(0)
  }
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.once(signal, () => void stop())

  conversations.resume()
  await accounts.connectAll()
  log('connected what can be connected')
}

/** What a service needs is loaded only once the user has an account there. */
async function createConnector(
  { id, connector }: ExternalChannelAccount,
  mayPair: boolean,
  store: ExternalChannelStore,
): Promise<Connector | null> {
  const credentials = createCredStore()
  const read = (key: string) => credentials.get(key)
  if (connector === 'telegram') {
    const token = await read(TELEGRAM_TOKEN)
    return token ? new TelegramConnector(token) : null
  }
  if (connector === 'slack') {
    const [botToken, appToken] = [await read(SLACK_BOT_TOKEN), await read(SLACK_APP_TOKEN)]
    if (!botToken || !appToken) return null
    const { SlackConnector } = await import('./slack.ts')
    return new SlackConnector({ botToken, appToken, listLatest: () => store.listLatest(id), log })
  }
  if (!mayPair && !(await read(WHATSAPP_CREDENTIALS))) return null
  silenceLibraries()
  const { WhatsAppConnector } = await import('./whatsapp.ts')
  const keysPath = join(resolveUserDataPath(process.env), 'connectors/whatsapp/default/auth/keys.sqlite')
  return new WhatsAppConnector({ credentials, keysPath, log })
}

/** What encrypts WhatsApp's messages would print private keys, such as whenever the phone begins a new session. */
function silenceLibraries() {
  for (const level of ['info', 'warn', 'error'] as const) console[level] = () => {}
}

// One account that fails in an unforeseen way must not take the others with it.
process.on('unhandledRejection', (error) => log(`unexpected: ${errorMessage(error)}`))

start().catch((error) => {
  log(`The messaging daemon can't start: ${errorMessage(error)}`)
  process.exit(1)
})
