/*
 * Times what the app adds around a model: the way to the first streamed piece, the booking of
 * calls and the search of tool output for media. A scripted server gives the answers, so the speed
 * of a real provider plays no part. The three parts run one after another, and the first two make
 * their credit trackers in the same temporary folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import OpenAI from 'openai'
import { extractMediaPaths } from '../main/model-text/media-in-tool-output.ts'
import { CompletionTransport } from '../main/providers/completions/completion-transport.ts'
import { createCreditTracker, createProviderManager, providerEntry } from '../test/fakes/model-providers.ts'
import { chat, startOutside } from '../test/fakes/outside.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ENTRIES = 100_000
const DAY_MS = 24 * 60 * 60 * 1_000

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  try {
    return [await firstCharacter(folder), ...(await ledger(folder)), await mediaScan()]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

async function firstCharacter(folder: string): Promise<Figure> {
  const outside = await startOutside()
  outside.on('POST chat/completions', chat(['H', 'ello']))
  const request = { model: 'm', messages: [{ role: 'user' as const, content: 'Hello' }] }
  const providerManager = createProviderManager(folder)
  providerManager.addProvider(providerEntry({ id: 'bench', baseURL: outside.base, models: ['m'] }))
  const transport = new CompletionTransport({
    providerManager,
    creditTracker: createCreditTracker(folder),
    ollamaDaemon: { ensureOllamaDaemon: async () => false },
    log() {},
  })
  // Asks the same server, so the difference between the two times is what the transport itself
  // takes.
  const client = new OpenAI({ apiKey: 'key', baseURL: outside.base })
  const readFirst = async (stream: AsyncIterable<unknown>) => {
    // Leaving the loop at the first chunk also ends the iteration, so the rest of the answer is
    // not waited for.
    for await (const _chunk of stream) return
  }
  const [measured, yardstickMeasured] = await timeInTurns(
    300,
    async () => readFirst((await transport.streamChatCompletion(request)).stream),
    async () => readFirst(await client.chat.completions.create({ ...request, stream: true })),
  )
  outside.stop()
  return {
    figure: 'first streamed character of an answer',
    measured: measured!,
    yardstick: 'the bare client',
    yardstickMeasured: yardstickMeasured!,
  }
}

async function ledger(folder: string): Promise<Figure[]> {
  // The clock starts ten days back and moves on a day after each round, so ten rounds of 10,000
  // calls spread 100,000 entries over ten days.
  let time = Date.now() - 10 * DAY_MS
  const tracker = createCreditTracker(folder, { now: () => time })
  const bareEntries: { timestamp: number; costUsd: number }[] = []
  const [recorded, pushed] = await timeInTurns(
    10,
    () => {
      for (let count = 0; count < ENTRIES / 10; count++) {
        tracker.record({ feature: 'chat', model: 'gpt-5.4', providerId: 'user-openai', inputTokens: count })
      }
      time += DAY_MS
    },
    () => {
      for (let count = 0; count < ENTRIES / 10; count++) bareEntries.push({ timestamp: time, costUsd: count / 1e6 })
    },
  )
  // The last round left the clock one day past its entries. Taken back, today is a day with 10,000
  // calls of its own, not an empty one.
  time -= DAY_MS
  const [summed, checked, added] = await timeInTurns(
    20,
    () => tracker.getTodaySummary(),
    () => tracker.checkBudget('ada', 'gpt-5.4'),
    () => bareEntries.reduce((sum, { costUsd }) => sum + costUsd, 0),
  )
  const addition = { yardstick: `adding up ${ENTRIES} numbers`, yardstickMeasured: added! }
  return [
    {
      figure: `${ENTRIES / 10} calls booked in the ledger`,
      measured: recorded!,
      yardstick: 'as many records put into a list',
      yardstickMeasured: pushed!,
    },
    { figure: `today's sums among ${ENTRIES} entries`, measured: summed!, ...addition },
    { figure: `budget check among ${ENTRIES} entries`, measured: checked!, ...addition },
  ]
}

async function mediaScan(): Promise<Figure> {
  // 67 characters × 15,000 lines make 1,005,000, and none of the paths is a media file. The half
  // is cut exactly between two lines, at 7,500. If the cost grows evenly with the length, the
  // whole takes twice as long as the half; a quadratic search would take four times as long.
  const listing = '/home/ada/projects/app/node_modules/some-package/dist/esm/index.js\n'.repeat(15_000)
  const half = listing.slice(listing.length / 2)
  const [measured, yardstickMeasured] = await timeInTurns(
    20,
    () => extractMediaPaths(listing),
    () => extractMediaPaths(half),
  )
  return {
    figure: '1 MB of tool output searched for media files',
    measured: measured!,
    yardstick: 'half of it',
    yardstickMeasured: yardstickMeasured!,
  }
}
