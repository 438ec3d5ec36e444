/*
 * Measures a delivery store over a full file in a temporary folder, with one change to an old
 * delivery and with counts for all agents after a new one. Starring is compared with a single
 * atomic write of the same content, counting with listing the deliveries of one agent. The store
 * is shared by both comparisons, and starring is timed first because the second comparison appends
 * to it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DeliveryStore } from '../main/deliveries/delivery-store.ts'
import { writeFileAtomically } from '../main/files/write-file-atomically.ts'
import { type Figure, timeInTurns } from './figure.ts'

const DELIVERIES = 5_000
const AGENTS = 200
const ROUNDS = 9

/** What the user feels at each click in an inbox that is full. */
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const path = join(folder, 'deliveries.jsonl')
  // 1,950 characters, stored twice in each line as body and content, so the file has nearly 20 MB.
  const text = 'All is well. '.repeat(150)
  // The index serves as id, time and source of the agent: `time % 200` gives each agent 25 of the
  // 5,000 deliveries.
  const lines = Array.from({ length: DELIVERIES }, (_, time) =>
    JSON.stringify({ id: `${time}`, agentId: `${time % AGENTS}`, body: text, content: text, timestamp: time }),
  )
  writeFileSync(path, lines.map((line) => `${line}\n`).join(''))
  const store = new DeliveryStore({ locateFile: () => path, locateWork: () => null, now: Date.now, log: () => {} })
  // One change before the timing keeps the store's first access out of the rounds. The content for
  // the yardstick is read after it.
  store.setStarred('7', true)
  const content = readFileSync(path)

  let starred = false
  const [starring, writing] = await timeInTurns(
    ROUNDS,
    () => {
      starred = !starred
      store.setStarred('7', starred)
    },
    () => writeFileAtomically(join(folder, 'copy'), content),
  )
  const [counting, listing] = await timeInTurns(
    ROUNDS,
    () => {
      // Both sides append the same delivery first, so its cost is in both figures and what differs
      // is 200 counts against one list.
      store.append({ agentId: '7', agentName: 'Ann', content: 'x' })
      for (let agent = 0; agent < AGENTS; agent++) store.countByAgent(`${agent}`)
    },
    () => {
      store.append({ agentId: '7', agentName: 'Ann', content: 'x' })
      store.list({ agentId: '7', limit: DELIVERIES })
    },
  )
  rmSync(folder, { recursive: true })
  return [
    {
      figure: 'starring one of 5,000 deliveries',
      measured: starring!,
      yardstick: 'writing their file once',
      yardstickMeasured: writing!,
    },
    {
      figure: 'a new delivery, and how many each of 200 agents has',
      measured: counting!,
      yardstick: 'a new delivery, and those of one agent',
      yardstickMeasured: listing!,
    },
  ]
}
