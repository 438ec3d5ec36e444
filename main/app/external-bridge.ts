import { setTimeout as wait } from 'node:timers/promises'
import type { ExternalChannels } from '../channels/index.ts'
import type { ExternalBridgeServer } from '../messaging/bridge/external-bridge-server.ts'
import type { MessagingDaemon } from '../messaging/messaging-daemon.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { Attempt } from './attempt.ts'
import type { AppMode } from './run-mode.ts'

const PORT_CHECK_INTERVAL_MS = 30_000

type Dependencies = {
  externalBridgeServer: Pick<ExternalBridgeServer, 'start'>
  messagingDaemon: Pick<MessagingDaemon, 'ensureDaemon'>
  externalChannels: Pick<ExternalChannels, 'hasExternalChannelAccounts'>
  programs: Pick<LocalPrograms, 'takeSettingsOfTerminal'>
  attempt: Attempt
  log: (message: string) => void
}

/** Opens the door through which the messaging daemon hands over what people write in outside channels. */
export async function startExternalBridge(mode: AppMode, dependencies: Dependencies): Promise<void> {
  const { externalBridgeServer, attempt, log } = dependencies
  await attempt('[external-bridge] failed to start', async () => {
    if (!(await takesPort(externalBridgeServer))) {
      log('[external-bridge] port 18792 already bound — another Tarvio instance is hosting the bridge; skipping')
      // Of another user, say, who logs out later. The daemon would go on telling phones that Tarvio does not run.
      do await wait(PORT_CHECK_INTERVAL_MS, undefined, { ref: false })
      while (!(await takesPort(externalBridgeServer)))
    }
    log(`[external-bridge] listening on 127.0.0.1:18792 (mode: ${mode === 'headless' ? 'headless' : 'visible'})`)
    attempt('[external-bridge] daemon auto-respawn failed', () => ensureDaemonForAccounts(dependencies))
  })
}

async function takesPort(server: Dependencies['externalBridgeServer']): Promise<boolean> {
  try {
    await server.start()
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'BRIDGE_PORT_IN_USE') throw error
    return false
  }
}

async function ensureDaemonForAccounts({ messagingDaemon, externalChannels, programs, log }: Dependencies) {
  if (!externalChannels.hasExternalChannelAccounts()) return
  await programs.takeSettingsOfTerminal() // the services are reached through its proxy
  log('[external-bridge] ensuring daemon for configured external-channel accounts')
  const answer = await messagingDaemon.ensureDaemon('external-bridge:auto-respawn')
  if (!answer.ok) log(`[external-bridge] daemon ensure failed: ${answer.error}`)
}
