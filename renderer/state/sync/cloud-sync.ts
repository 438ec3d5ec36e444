/**
 * Keeps the signed-in user's computers in step, for as long as the overlay's page lives: fetches once what has changed
 * elsewhere, uploads this device's data if the cloud has none, and hands on what changes here.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { adaptAgent, adaptMainMemoryEvent } from './adapt-rows.ts'
import type { CloudClient } from './cloud-client.ts'
import type { CloudPull } from './cloud-pull.ts'
import { getDeviceId } from './device-id.ts'
import type { FirstUpload } from './first-upload.ts'
import type { ScheduledRuns } from './scheduled-runs.ts'
import type { SettingsSync } from './settings-sync.ts'
import type { OpenStorage } from './waiting-changes.ts'

const HEARTBEAT_INTERVAL_MS = 300_000

type Dependencies = {
  client: CloudClient
  pull: CloudPull
  firstUpload: FirstUpload
  scheduledRuns: ScheduledRuns
  settings: SettingsSync
  storage: OpenStorage
  bridge: Pick<
    TarvioBridge,
    | 'platform'
    | 'appVersion'
    | 'syncUserId'
    | 'syncDeviceIdGet'
    | 'syncDeviceIdSet'
    | 'onSyncPushAgent'
    | 'onSyncPushAgentDeletion'
    | 'onSyncMemoryPush'
    | 'onSyncRunDue'
    | 'onSyncRunFailed'
    | 'syncAnswerRunDue'
  >
}

export class CloudSync {
  readonly #dependencies: Dependencies
  readonly #signedIn = Promise.withResolvers<void>()
  #isFollowing = false
  #heartbeats: ReturnType<typeof setInterval> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Also while there is no connection: what changes then waits. */
  follow(): void {
    const { client, pull, settings, scheduledRuns, bridge } = this.#dependencies
    this.#isFollowing = true
    client.beforeSending({
      agents: (id) => pull.pullAgents(id),
      settings: (id) => pull.pullSettings(id, (record) => client.combineSettings(record)),
    })
    const userKnown = bridge.syncUserId().then((userId) => {
      if (userId && !client.user) client.openUser(userId)
    })
    settings.follow()
    bridge.onSyncPushAgent(({ agent }) => void userKnown.then(() => client.pushAgent(agent)))
    bridge.onSyncPushAgentDeletion(({ agentId: id, deletedAt }) => {
      const times = { createdAt: deletedAt, updatedAt: deletedAt, deletedAt }
      void userKnown.then(() => client.pushAgent(adaptAgent({ id, ...times })))
    })
    bridge.onSyncRunDue((run) => {
      void userKnown
        .then(() => this.#isFirst(run))
        .then((isFirst) => bridge.syncAnswerRunDue(run.agentId, run.slot, isFirst))
    })
    bridge.onSyncRunFailed(({ agentId }) => {
      if (client.user?.isSignedIn) void scheduledRuns.tell(client.user.id, [{ agentId, slot: 0 }])
    })
    bridge.onSyncMemoryPush((record) => client.pushMemory(adaptMainMemoryEvent(record)))
  }

  /** Once the main process has opened this user's data for their session. Until then the page may show another's. */
  async start(userId: string): Promise<void> {
    const { client, pull, firstUpload } = this.#dependencies
    if (!this.#isFollowing || (client.user?.id === userId && client.user.isSignedIn)) return
    client.signIn(userId)
    this.#signedIn.resolve()
    const steps: [name: string, run: () => Promise<unknown>][] = [
      ['pullAll', () => pull.pullAll(userId)],
      ['migration', () => firstUpload.runMigrationIfNeeded()],
      ['initial heartbeat', () => this.#sendHeartbeat(userId)],
    ]
    for (const [name, run] of steps) {
      await run().catch((error) => console.warn(`[sync:bootstrap] ${name} failed`, errorMessage(error)))
      if (client.user?.id !== userId) return
    }
    clearInterval(this.#heartbeats)
    this.#heartbeats = setInterval(() => void this.#sendHeartbeat(userId), HEARTBEAT_INTERVAL_MS)
  }

  /** After a start, the sign-in takes a moment. Whoever has never signed in to the cloud has one computer. */
  async #isFirst(run: { agentId: string; slot: number }): Promise<boolean> {
    const { client, scheduledRuns } = this.#dependencies
    const { user } = client
    if (!user?.waiting.isStored) return true
    await this.#signedIn.promise
    return client.user !== user || scheduledRuns.isFirst(user.id, run)
  }

  async #sendHeartbeat(userId: string) {
    const { client, bridge } = this.#dependencies
    const [deviceId, appVersion] = await Promise.all([getDeviceId(this.#dependencies), bridge.appVersion()])
    await client.sendHeartbeat(userId, { deviceId, platform: bridge.platform, appVersion })
  }
}
