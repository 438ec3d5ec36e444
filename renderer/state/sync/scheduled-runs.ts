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
import type { SyncMessageRow } from './rows.ts'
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
    const { pull, requests } = this.#dependencies
    await pull.pullAgents(userId) // the schedule may have ended on another computer
    const { chat_id: chatId, sender_id: deviceId } = await this.noteBegun(userId, agentId, slot)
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

  /** One row for each agent and computer, which names its latest run; 0 is none. */
  async noteBegun(userId: string, agentId: string, slot: number): Promise<SyncMessageRow> {
    const { client, requests } = this.#dependencies
    const deviceId = await getDeviceId(this.#dependencies)
    const now = Date.now() + Math.max(0, requests.clockLagMs)
    const row: SyncMessageRow = {
      message_id: `run:${agentId}:${deviceId}`,
      chat_id: `run:${agentId}`,
      sender_kind: 'system',
      sender_id: deviceId,
      content: `${slot}`,
      attachments: null,
      created_at: now,
      updated_at: now,
      deleted_at: null,
    }
    await client.sendRows(userId, 'messages', [row])
    return row
  }
}

type Begun = { chat_id: string; sender_id: string; content: string; updated_at: number }
const isBegun = recordOf<Begun>({ chat_id: isText, sender_id: isText, content: isText, updated_at: isNumber })
