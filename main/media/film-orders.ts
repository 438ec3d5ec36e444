/**
 * The films that are being made. One for which nobody waits any more, after a quit, a sign-out or a timeout, is paid for all
 * the same: who orders the same again gets it.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { isNumber, isText, recordOf } from '../../window-bridge/shapes.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { MediaOrder } from './media-providers.ts'

/** The service keeps a film for two days. */
const MAX_AGE_MS = 24 * 3_600_000
/** It takes some minutes. What is not done by then never will be. */
const MAX_WORK_MS = 30 * 60_000

const isOrder = recordOf<{ operation: string; orderedAt: number }>({ operation: isText, orderedAt: isNumber })

export class FilmOrders {
  readonly #now: () => number
  /** Of this process. Two who order the same at once want two films. */
  readonly #awaited = new Set<string>()

  constructor(now: () => number) {
    this.#now = now
  }

  /** `request` is all that the service is told. The operation's name comes from an earlier order, or from `start`. */
  async place<Failure extends object>(
    selection: MediaOrder,
    request: object,
    start: () => Promise<{ operation: string } | Failure>,
  ): Promise<FilmOrder | Failure> {
    const { userDataRoot, baseUrl, apiKey } = selection
    const key = createHash('sha256')
      .update(JSON.stringify([baseUrl, apiKey, request]))
      .digest('hex')
    // On a full disk, or where the file can't be read, each order is a new one.
    const file = new JsonRecordFile({ locate: () => join(userDataRoot, 'tarvio', 'film-orders.json'), log() {} })
    const known = file.read()[key]
    const isWaiting =
      isOrder(known) && Math.abs(this.#now() - known.orderedAt) < MAX_AGE_MS && !this.#awaited.has(known.operation)
    const started = isWaiting ? known : await start()
    if (!('operation' in started)) return started
    const { operation } = started
    const orderedAt = isWaiting ? known.orderedAt : this.#now()
    if (!isWaiting) file.updateIfPossible({ [key]: { operation, orderedAt } })
    this.#awaited.add(operation)
    return {
      operation,
      isOverdue: () => this.#now() - orderedAt > MAX_WORK_MS,
      /** `isOver`: there is nothing left to wait for. Else the same order gets this film later. */
      leave: (isOver) => {
        this.#awaited.delete(operation)
        if (isOver) file.updateIfPossible({ [key]: undefined })
      },
    }
  }
}

type FilmOrder = { operation: string; isOverdue: () => boolean; leave: (isOver: boolean) => void }
