import { isNumber, isRecord } from '../../../../window-bridge/shapes.ts'
import { QueueFile } from './queue-file.ts'

const RETENTION_MS = 15 * 60_000

type Dependencies = { agentDir: string | null; now: () => number; log: (message: string) => void }

/** The keys of runs that were completed lately: the same request that comes again starts no second run. */
export class IdempotencyStore {
  readonly #now: () => number
  readonly #file: QueueFile
  readonly #seen: Map<string, number>

  constructor({ agentDir, now, log }: Dependencies) {
    this.#now = now
    this.#file = new QueueFile({ agentDir, name: 'idempotency.json', log })
    const stored = this.#file.read()
    const seen = isRecord(stored) && isRecord(stored.seen) ? stored.seen : {}
    this.#seen = new Map(Object.entries(seen).filter((entry): entry is [string, number] => isNumber(entry[1])))
    this.#prune(now())
  }

  has(key: string, now = this.#now()): boolean {
    this.#prune(now)
    return this.#seen.has(key.trim())
  }

  remember(key: string, now = this.#now()): void {
    if (!key.trim()) return
    this.#prune(now)
    this.#seen.set(key.trim(), now)
    this.#save()
  }

  #prune(now: number) {
    // A time to come is from a clock that was wrong: the key would be remembered until then.
    const expired = [...this.#seen].filter(([, rememberedAt]) => Math.abs(now - rememberedAt) >= RETENTION_MS)
    for (const [key] of expired) this.#seen.delete(key)
    if (expired.length > 0) this.#save()
  }

  #save() {
    this.#file.write(() => ({ seen: Object.fromEntries(this.#seen) }))
  }
}
