/**
 * All computers of a user know the same agents with the same schedules. Each tells the cloud when it begins a run, and leaves it
 * to the one that was first.
 */
import { isNumber, isText, recordOf } from '../../../window-bridge/shapes.ts'
import type { SyncBridge } from '../../../window-bridge/sync-bridge.ts'
import type { CloudClient } from './cloud-client.ts'
import type { CloudPull } from './cloud-pull.ts'
import type { CloudRequests } from './cloud-requests.ts'
import { getDeviceId } from './device-id.ts'
import type { OpenStorage } from './waiting-changes.ts'

/** A computer whose clock is ahead begins earlier than others. */
const MAX_CLOCK_DIFFERENCE_MS = 30 * 60_000

type Dependencies = {
  client: CloudClient
  pull: CloudPull
  requests: CloudRequests
  storage: OpenStorage
  bridge: Pick<SyncBridge, 'syncDeviceIdGet' | 'syncDeviceIdSet'>
}

export class ScheduledRuns {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Also where the cloud can't tell: an agent works rather twice than never. */
  async isFirst(userId: string, agentId: string, slot: number): Promise<boolean> {
    const { client, pull, requests } = this.#dependencies
    await pull.pullAgents(userId) // the schedule may have ended on another computer
    const deviceId = await getDeviceId(this.#dependencies)
    const chatId = `run:${agentId}`
    const now = Date.now() + Math.max(0, requests.clockLagMs)
    await client.sendRows(userId, 'messages', [
      {
        message_id: `${chatId}:${deviceId}`,
        chat_id: chatId,
        sender_kind: 'system',
        sender_id: deviceId,
        content: `${slot}`,
        attachments: null,
        created_at: now,
        updated_at: now,
        deleted_at: null,
      },
    ])
    const begun: Begun[] = []
    for await (const items of requests.readPages(userId, 'messages', slot - MAX_CLOCK_DIFFERENCE_MS)) {
      begun.push(...(items ?? []).filter(isBegun).filter(({ chat_id: id }) => id === chatId))
    }
    // The cloud's times tell who was first: each row that it takes is newer than all others.
    const own = begun.find(({ sender_id: id }) => id === deviceId)
    return !begun.some((run) => {
      if (run === own) return false
      const isSame = Number(run.content) === slot
      return isSame ? !own || run.updated_at < own.updated_at : Number(run.content) > slot
    })
  }
}

type Begun = { chat_id: string; sender_id: string; content: string; updated_at: number }
const isBegun = recordOf<Begun>({ chat_id: isText, sender_id: isText, content: isText, updated_at: isNumber })
