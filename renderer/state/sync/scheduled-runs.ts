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
/** Many agents begin at nine o'clock: the cloud is asked once for all of them. */
const COLLECTING_MS = 500
/** Whoever has asked waits no longer, and the messages since a run that was missed may be many. */
const MAX_READING_MS = 30_000

type Run = { agentId: string; slot: number /** 0 is none. */ }
type Begun = { chat_id: string; sender_id: string; content: string; updated_at: number }

type Dependencies = {
  client: CloudClient
  pull: CloudPull
  requests: CloudRequests
  storage: OpenStorage
  bridge: Pick<SyncBridge, 'syncDeviceIdGet' | 'syncDeviceIdSet'>
}

export class ScheduledRuns {
  readonly #dependencies: Dependencies
  #due: Run[] = []
  #begun: Promise<Begun[]> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Also where the cloud can't tell: an agent works rather twice than never. */
  async isFirst(userId: string, run: Run): Promise<boolean> {
    const deviceId = await getDeviceId(this.#dependencies)
    this.#due.push(run)
    this.#begun ??= this.#tellAndRead(userId)
    const begun = (await this.#begun).filter(({ chat_id: id }) => id === chatOf(run))
    // The cloud's times tell who was first: each row that it takes is newer than all others.
    const own = begun.find(({ sender_id: id }) => id === deviceId)
    return !begun.some((other) => {
      if (other === own) return false
      const isSame = Number(other.content) === run.slot
      return isSame ? !own || other.updated_at < own.updated_at : Number(other.content) > run.slot
    })
  }

  async #tellAndRead(userId: string): Promise<Begun[]> {
    const { pull, requests } = this.#dependencies
    await new Promise((resolve) => setTimeout(resolve, COLLECTING_MS))
    const due = this.#due
    this.#due = []
    this.#begun = undefined
    await pull.pullAgents(userId) // a schedule may have ended on another computer
    await this.tell(userId, due)
    const since = Math.min(...due.map(({ slot }) => slot)) - MAX_CLOCK_DIFFERENCE_MS
    const readUntil = Date.now() + MAX_READING_MS
    const begun: Begun[] = []
    for await (const items of requests.readPages(userId, 'messages', since)) {
      begun.push(...(items ?? []).filter(isBegun))
      if (Date.now() > readUntil) break
    }
    return begun
  }

  /** One row for each agent and computer, which names its latest run. */
  async tell(userId: string, runs: Run[]): Promise<void> {
    const { client, requests } = this.#dependencies
    const deviceId = await getDeviceId(this.#dependencies)
    const now = Date.now() + Math.max(0, requests.clockLagMs)
    const rows = runs.map((run) => ({
      message_id: `${chatOf(run)}:${deviceId}`,
      chat_id: chatOf(run),
      sender_kind: 'system' as const,
      sender_id: deviceId,
      content: `${run.slot}`,
      attachments: null,
      created_at: now,
      updated_at: now,
      deleted_at: null,
    }))
    await client.sendRows(userId, 'messages', rows)
  }
}

const chatOf = ({ agentId }: Run) => `run:${agentId}`
const isBegun = recordOf<Begun>({ chat_id: isText, sender_id: isText, content: isText, updated_at: isNumber })
