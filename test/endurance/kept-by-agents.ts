/** What the tools of agents have saved, as their models were told. */
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

type Kind = {
  name: string
  /** How a tool confirms it, with its id. */
  confirmation: RegExp
  /** Of all that are there, or only those of the given ids. */
  listIds: (page: Page, ids: string[]) => Promise<string[]>
}

const KINDS: Kind[] = [
  {
    name: 'delivery',
    confirmation: /^(?:Delivery published|Submitted for review).*?\(id: ([\w-]+)\)/,
    // What was rejected stands in its thread alone, which is that of the letter where it answered one.
    listIds: (page, ids) =>
      page.evaluate(async (ownThreads) => {
        const letters = (await tarvio.listDeliveries({ limit: 5_000 })).filter(({ sender }) => sender === 'user')
        const threadIds = new Set([...ownThreads, ...letters.map(({ threadId }) => threadId)])
        const threads = await Promise.all(Array.from(threadIds, (id) => tarvio.listDeliveriesInThread(id)))
        return threads.flat().map(({ id }) => id)
      }, ids),
  },
  {
    name: 'channel message',
    confirmation: /^Posted to channel \(messageId: ([\w-]+)\)/,
    listIds: (page) =>
      page.evaluate(async () => {
        const channels = await tarvio.channelsList()
        const messages = await Promise.all(channels.map(({ id }) => tarvio.channelsListMessages(id)))
        return messages.flat().map(({ id }) => id)
      }),
  },
  {
    name: 'schedule',
    confirmation: /^Cron created: ([\w-]+)/,
    listIds: (page) =>
      page.evaluate(async () => (await tarvio.listAgents()).flatMap(({ triggers }) => triggers.map(({ id }) => id))),
  },
  {
    // Its owner and its assignee each keep a record of it.
    name: 'task',
    confirmation: /^Task ([\w-]+) delegated to/,
    listIds: (page) =>
      page.evaluate(async () => {
        const agents = await tarvio.listAgents()
        const ledgers = await Promise.all(agents.map(({ id }) => tarvio.getAgentTaskLedger(id, 10_000)))
        const records = new Set(ledgers.flatMap((tasks, index) => tasks.map(({ id }) => `${agents[index]!.id} ${id}`)))
        return ledgers.flat().flatMap(({ id, ownerAgentId, assigneeAgentId }) => {
          const parties = [ownerAgentId, assigneeAgentId]
          return parties.every((agentId) => records.has(`${agentId} ${id}`)) ? [id] : []
        })
      }),
  },
]

export class KeptByAgents {
  readonly #ids = new Map(KINDS.map((kind) => [kind, new Set<string>()]))
  #counts: Record<string, number> = {}

  hear(toolResult: string): void {
    for (const [{ name, confirmation }, ids] of this.#ids) {
      const id = confirmation.exec(toolResult)?.[1]
      if (!id || ids.has(id)) continue
      ids.add(id)
      this.#counts[name] = (this.#counts[name] ?? 0) + 1
    }
  }

  /** How many there are of each kind since the last time. */
  takeCounts(): Record<string, number> {
    const counts = this.#counts
    this.#counts = {}
    return counts
  }

  async findFaults(page: Page): Promise<string[]> {
    const faults: string[] = []
    for (const [{ name, listIds }, ids] of this.#ids) {
      const confirmed = [...ids] // more are confirmed meanwhile
      const kept = new Set(await listIds(page, confirmed))
      for (const id of confirmed.filter((one) => !kept.has(one))) {
        ids.delete(id)
        faults.push(`an agent was told of the ${name} ${id}, and it is not there`)
      }
    }
    return faults
  }
}
