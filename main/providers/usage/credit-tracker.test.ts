/*
 * Runs the tracker with its price table and ledger on real files in a temporary folder, mostly
 * with a clock that the tests move by hand. Prices are checked through what a recorded call cost,
 * limits through checkBudget, and storage by making another tracker on the same folder, which
 * stands for a restart or a second running app. Folder, clock and log are shared variables,
 * renewed before each test. The last test asks over the page channels, so that the sums and the
 * table are checked as pages receive them.
 */
import assert from 'node:assert/strict'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createCreditTracker } from '../../../test/fakes/model-providers.ts'
import { PageCallRegistry } from '../../app/page-calls.ts'
import type { UsageRecordInput } from './credit-tracker.ts'
import { nameInPriceList } from './model-pricing.ts'
import { answerUsageRequests } from './usage-requests.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/**
 * Read before the first test replaces it, so that afterEach can put it back.
 */
const timeZone = process.env['TZ']

let folder: string
let time: number
let log: string[]
beforeEach(() => {
  // Days begin at local midnight, so the expected sums depend on the zone. Tokyo is nine hours
  // ahead of UTC and has no daylight saving time, so a step of DAY lands on the same hour.
  process.env['TZ'] = 'Asia/Tokyo'
  folder = mkdtempSync(join(tmpdir(), 'tarvio-usage-'))
  time = Date.parse('2026-03-10T12:00:00+09:00')
  log = []
})
afterEach(() => {
  // Assigning undefined to an environment variable would store the text "undefined".
  if (timeZone === undefined) delete process.env['TZ']
  else process.env['TZ'] = timeZone
  rmSync(folder, { recursive: true })
})

const ledgerPath = () => join(folder, 'usage.json')
const pricesPath = () => join(folder, 'pricing-config.json')

/**
 * Clock and log are looked up at each call, so a test may move `time` or replace `log` after
 * making a tracker. Prices are read once per tracker, at first use, so a price file has to be
 * written before the first call is recorded.
 */
function createTracker() {
  return createCreditTracker(folder, {
    isCustomApiModel: (model) => model === 'mine',
    now: () => time,
    log: (line) => log.push(line),
  })
}

const call = (fields: Partial<UsageRecordInput> = {}): UsageRecordInput => ({
  feature: 'chat',
  model: 'gpt-5.4',
  providerId: 'user-openai',
  ...fields,
})

/**
 * Nothing is saved here, so each tracker starts with an empty ledger and the first entry is the
 * call just recorded.
 */
function costOf(fields: Partial<UsageRecordInput>): number | undefined {
  const tracker = createTracker()
  tracker.record(call(fields))
  return tracker.getEntries()[0]?.costUsd
}

test('a call costs what its tokens cost, unless its price is already known', () => {
  // The input count includes the cached tokens. For gpt-5.4 that makes 800,000 at 10, 100,000 of
  // output at 30 and 200,000 cached at 2.5 per million: 8 + 3 + 0.5 = 11.5.
  const million = { inputTokens: 1e6, cachedTokens: 2e5, outputTokens: 1e5 }
  // Without a priceListName, claude-sonnet-4-6 matches no row and gets the fallback: 0.32 + 0.16 +
  // 0.02 = 0.5. With it, all three spellings find the same row and cost 2.4 + 1.5 + 0.06 = 3.96.
  // The single token of gpt-5.4-nano shows that rounding must keep at least seven decimals.
  const cases: [fields: Partial<UsageRecordInput>, costUsd: number][] = [
    [million, 11.5],
    [{ ...million, model: 'gemini-2.5-flash' }, 0.1875],
    [{ ...million, model: 'claude-sonnet-4-6' }, 0.5],
    ...['claude-sonnet-4-6', 'anthropic/claude-sonnet-4.6', 'claude-sonnet-4-6-20260217'].map(
      (model): [Partial<UsageRecordInput>, number] => [
        { ...million, model, priceListName: nameInPriceList(model) },
        3.96,
      ],
    ),
    [{ ...million, model: 'models/gemini-2.5-pro', priceListName: 'gemini-2.5-pro' }, 1.5625],
    [{ inputTokens: 1, model: 'gpt-5.4-nano' }, 1e-7],
    [{ ...million, model: 'qwen3.5:cloud' }, 0],
    [{ ...million, model: 'gpt-oss:20b-cloud' }, 0],
    [{ ...million, model: 'llama3.1:8b' }, 0],
    [{ ...million, model: 'devstral:24b', providerId: 'tarvio-ollama' }, 0],
    [{ ...million, costUsdOverride: 0.04 }, 0.04],
    [{ ...million, costUsdOverride: -1 }, 0],
  ]
  for (const [fields, costUsd] of cases) assert.equal(costOf(fields), costUsd, JSON.stringify(fields))
})

test('the user can add prices in a file', () => {
  const models = { 'gpt-5.4': { input: 1, output: 2 }, new: { input: 4, output: 2, cached: 3 } }
  writeFileSync(
    pricesPath(),
    JSON.stringify({ models, zero_cost_patterns: ['(', '^free'], fallback: { input: 8, output: 8 } }),
  )
  // With all input cached, the cost of a call is just the cached price of its model.
  const cached = { inputTokens: 1e6, cachedTokens: 1e6 }
  // The user's gpt-5.4 row replaces the built-in one whole, so its cached price is a quarter of 1
  // and no longer 2.5. gpt-4o keeps its built-in row. "constructor" must not be found on the
  // object's prototype, so it gets the fallback, 8 / 4 = 2. The pattern "(" does not compile and
  // is left out, while "^free" still works.
  const prices = ['gpt-5.4', 'new', 'gpt-4o', 'constructor', 'free-model'].map((model) => costOf({ ...cached, model }))
  assert.deepEqual(prices, [0.25, 3, 1.25, 2, 0])
})

test('a faulty price file is reported once, and the built-in prices hold', () => {
  // Each text that parses to an object has a single fault. The keys it leaves out are filled from
  // the built-in table, so validation gets as far as that fault.
  const faults: [file: string, message: RegExp][] = [
    ['{"models":', /JSON/],
    ['[]', /pricing-config: not an object$/],
    ['{"version":""}', /pricing-config: missing version$/],
    ['{"unit":"per_token"}', /pricing-config: unit must be per_million_tokens$/],
    ['{"models":[]}', /pricing-config: models must be an object$/],
    ['{"zero_cost_patterns":"x"}', /pricing-config: zero_cost_patterns must be an array$/],
    ['{"fallback":{"input":1}}', /pricing-config: fallback must have input and output numbers$/],
    ['{"models":{"m":7}}', /pricing-config: model m must be an object$/],
    ['{"models":{"m":{"input":"1","output":2}}}', /pricing-config: model m must have numeric input and output$/],
  ]
  for (const [file, message] of faults) {
    writeFileSync(pricesPath(), file)
    log = []
    const tracker = createTracker()
    tracker.record(call({ inputTokens: 1e6 }))
    tracker.record(call({ inputTokens: 1e6 }))
    // Two million input tokens at the built-in price of 10. The second call uses the table that is
    // already loaded, so the fault is not logged again.
    assert.equal(tracker.getSummary().totalCostUsd, 20)
    assert.equal(log.length, 1)
    assert.match(log[0]!, message)
  }
})

test('the limits stop calls at the exact cent, for a run of the app, for an agent and for a day that begins at midnight', () => {
  const tracker = createTracker()
  const spend = (costUsdOverride: number, agentId?: string) => tracker.record(call({ costUsdOverride, agentId }))
  // Plain addition would give 0.8999999999999999 here and stay just below 1 after the tenth call,
  // so the session limit would be missed.
  for (let count = 0; count < 9; count++) spend(0.1)
  assert.deepEqual(tracker.checkBudget(), { withinBudget: true, spentUsd: 0.9, limitUsd: 5, percentUsed: 18 })
  spend(0.1)
  // A limit is reached when the spending equals it. The percentage then refers to that limit,
  // while within the budget it refers to the daily one: 0.9 of 5 is 18.
  const reached = { withinBudget: false, reason: 'session_limit', spentUsd: 1, limitUsd: 1, percentUsed: 100 }
  assert.deepEqual(tracker.checkBudget('ada', 'gpt-5.4'), reached)
  for (const model of ['qwen3.5:cloud', 'gpt-oss:20b', 'mine']) {
    assert.equal(tracker.checkBudget('ada', model).withinBudget, true)
  }
  assert.equal(tracker.checkBudget('ada', 'gpt-oss:20b-cloud').withinBudget, false)

  // Only the named limit changes; the daily 5 and the 2 for each agent stay in force.
  tracker.setBudgetPolicy({ sessionLimitUsd: 100 })
  spend(2, 'ada')
  assert.equal(tracker.checkBudget('ada').reason, 'agent_daily_limit')
  assert.equal(tracker.checkBudget('bob').withinBudget, true)
  // Today's calls now add up to 1 + 2 + 2 = 5, the daily limit.
  spend(2)
  assert.equal(tracker.checkBudget().reason, 'daily_limit')

  time = Date.parse('2026-03-10T23:59:59+09:00')
  assert.equal(tracker.checkBudget().withinBudget, false)
  // One second later it is midnight, and the calls of the day before no longer count.
  time += 1_000
  assert.equal(tracker.checkBudget('ada').spentUsd, 0)
  // A call booked while the clock was ahead lies in the future once the clock is set back. It must
  // not count towards today.
  time += DAY
  tracker.record(call({ costUsdOverride: 5 }))
  time -= DAY
  assert.equal(tracker.checkBudget().spentUsd, 0, 'the clock was a day ahead')
  // The session sum ignores timestamps, so it holds all calls of this run, also the one from the
  // future: 1 + 2 + 2 + 5 = 10.
  tracker.setBudgetPolicy({ sessionLimitUsd: 5 })
  assert.equal(tracker.checkBudget().reason, 'session_limit')
  tracker.setBudgetPolicy({ hardStop: false })
  assert.equal(tracker.checkBudget().withinBudget, true)
})

test('the ledger survives a restart and keeps thirty days', () => {
  const tracker = createTracker()
  tracker.initialize()
  tracker.record(call({ costUsdOverride: 1 }))
  tracker.flush()
  // The first entry is now one hour short of thirty days old, so it is still kept.
  time += 30 * DAY - HOUR
  tracker.record(call({ costUsdOverride: 2, agentId: 'ada' }))
  tracker.destroy()
  const stored = readFileSync(ledgerPath(), 'utf8')
  assert.match(stored, /^\{"entries":\[\{"timestamp":/)

  assert.equal(createTracker().getSummary().totalCostUsd, 3)
  assert.deepEqual(createTracker().getSummary().byAgent, { ada: { calls: 1, tokens: 0, costUsd: 2 } })
  // Now the first entry is thirty days and one hour old and is dropped when the file is read,
  // which leaves the 2.
  time += 2 * HOUR
  assert.equal(createTracker().getSummary().totalCostUsd, 2)
})

test('a call is booked with the account that has made it, also when another is signed in at its end', () => {
  let account = 'ada'
  const tracker = createCreditTracker(folder, { locateFile: () => join(folder, `${account}.json`) })
  // The ledger is chosen here, while ada is signed in. The function that comes back keeps it,
  // whatever locateFile answers later.
  const record = tracker.beginCall()
  tracker.destroy()
  account = 'bob'
  record(call({ costUsdOverride: 2 }))
  assert.equal(tracker.getSummary().totalCostUsd, 0)
  // All ledgers opened so far are saved, not just that of the current account, so ada's entry
  // reaches her file.
  tracker.flush()
  assert.equal(JSON.parse(readFileSync(join(folder, 'ada.json'), 'utf8')).entries.length, 1)
})

test('two runs of the app on one account book in the same ledger, each with a session of its own', () => {
  const desktop = createTracker()
  const headless = createTracker()
  desktop.setBudgetPolicy({ sessionLimitUsd: 3 })
  // Each save finds a file that the other tracker has changed, reads it again and adds its own
  // unsaved entry. Overwriting it with what is in memory would lose the other's call.
  for (const tracker of [desktop, headless, desktop]) {
    tracker.record(call({ costUsdOverride: 2 }))
    tracker.flush()
  }
  // Reading the sums does not look for changes in the file. This flush has nothing to save, but it
  // takes in the desktop's last entry.
  headless.flush()
  for (const tracker of [desktop, headless, createTracker()]) assert.equal(tracker.getSummary().totalCostUsd, 6)
  assert.equal(headless.getSessionSummary().totalCostUsd, 2)
  // Its session limit is reached as well, with 2 of 1, but the daily limit is checked first.
  assert.equal(headless.checkBudget().reason, 'daily_limit')

  // With the file gone, a ledger in memory counts as changed, so the flush writes all its entries
  // again.
  rmSync(ledgerPath())
  headless.flush()
  assert.equal(createTracker().getSummary().totalCostUsd, 6)
})

test('entries that cannot be true leave the ledger, and a damaged one is kept beside the new one', () => {
  const entry = { ...call(), timestamp: time, inputTokens: 2e6, outputTokens: 1, cachedTokens: 0, totalTokens: 2e6 + 1 }
  // The same token count stays believable under another provider; only user-google entries above
  // two million are dropped. The entry without costUsd and the null fail the check of their shape.
  const miscounted = { ...entry, providerId: 'user-google', costUsd: 1 }
  writeFileSync(ledgerPath(), JSON.stringify({ entries: [miscounted, entry, null, { ...entry, costUsd: 1 }] }))
  const tracker = createTracker()
  assert.equal(tracker.getSummary().totalCostUsd, 1)
  tracker.destroy()
  assert.equal(JSON.parse(readFileSync(ledgerPath(), 'utf8')).entries.length, 1)

  writeFileSync(ledgerPath(), '{"entries":[')
  // The ledger was closed, so this call waits in memory. The save in destroy then reads the file,
  // finds it damaged and renames it before writing a new one.
  tracker.record(call())
  tracker.destroy()
  assert.equal(createTracker().getEntries().length, 1)
  const damaged = readdirSync(folder).find((name) => name.includes('damaged'))!
  assert.equal(readFileSync(join(folder, damaged), 'utf8'), '{"entries":[')
})

test('a ledger that cannot be read for a moment loses nothing', () => {
  const earlier = createTracker()
  earlier.record(call({ costUsdOverride: 1 }))
  earlier.destroy()
  const tracker = createTracker()
  renameSync(ledgerPath(), `${ledgerPath()}.sound`)
  // A folder in place of the file makes reading fail without the content being damaged, so nothing
  // may be set aside or overwritten.
  mkdirSync(ledgerPath())
  tracker.record(call({ costUsdOverride: 2 }))
  assert.equal(tracker.getSummary().totalCostUsd, 2)
  // The flush gives up before writing and keeps the new entry as unsaved. Once the file is back,
  // it is added to the stored one: 1 + 2 = 3.
  tracker.flush()
  rmdirSync(ledgerPath())
  renameSync(`${ledgerPath()}.sound`, ledgerPath())
  assert.equal(tracker.getSummary().totalCostUsd, 3)
  tracker.destroy()
  assert.equal(createTracker().getSummary().totalCostUsd, 3)
})

test('the pages read sums, the newest entries and what an agent used, also as a table', async () => {
  time -= DAY
  let tracker = createTracker()
  tracker.record(call({ agentId: 'ada', model: 'a "b", c', inputTokens: 5, cachedTokens: 2, outputTokens: 1 }))
  tracker.record(call({ agentId: 'local', model: 'llama3.1:8b', inputTokens: 5 }))
  time += DAY
  tracker.destroy()
  // A new tracker begins a new session, so the session holds the two calls below while the ledger
  // holds four.
  tracker = createTracker()
  const deepseek = { model: 'deepseek-chat', providerId: 'custom-api:deepseek-1' }
  tracker.record(call({ agentId: 'ada', inputTokens: 10, ...deepseek }))
  tracker.record(call({ agentId: 'ada', model: 'llama3.1:8b', inputTokens: 100 }))

  const pageCalls = new PageCallRegistry()
  answerUsageRequests(pageCalls.answer, { creditTracker: tracker, now: () => time })
  const ask = (channel: string, ...args: unknown[]) => pageCalls.request({} as never, channel, args)

  const calls = async (period?: string) =>
    ((await ask('dori:get-usage-summary', period)) as { totalCalls: number }).totalCalls
  assert.deepEqual([await calls('today'), await calls('session'), await calls()], [2, 2, 4])
  assert.partialDeepStrictEqual(await ask('dori:get-usage-entries', 1), [{ inputTokens: 100 }])
  // Zero needs a case of its own, as slice(-0) would return the whole list.
  assert.deepEqual(await ask('dori:get-usage-entries', 0), [])

  // Cached tokens are part of the input, so the total is 5 + 1 = 6. The 100 tokens of ada's llama
  // call appear in none of her sums, because that call is local.
  const old = { inputTokens: 5, outputTokens: 1, cachedTokens: 2, totalTokens: 6, calls: 1 }
  const today = { inputTokens: 10, outputTokens: 0, cachedTokens: 0, totalTokens: 10, calls: 1 }
  assert.partialDeepStrictEqual(await ask('tarvio:telemetry-get-agent-tokens', 'ada'), {
    today,
    total: { inputTokens: 15, outputTokens: 1, cachedTokens: 2, totalTokens: 16, calls: 2 },
    byModel: { 'a "b", c': old, 'deepseek-chat': today },
    localOnly: false,
  })
  assert.partialDeepStrictEqual(await ask('tarvio:telemetry-get-agent-tokens', 'local'), { localOnly: true })
  const [columns, ...rows] = String(await ask('tarvio:telemetry-export-agent-tokens-csv', 'ada')).split('\n')
  // Noon in Tokyo is 03:00 in UTC. The empty last item comes from the line break that ends the
  // table.
  assert.deepEqual(rows, [
    '2026-03-09T03:00:00.000Z,"a ""b"", c",user-openai,chat,5,1,2,6',
    '2026-03-10T03:00:00.000Z,deepseek-chat,custom-api:deepseek-1,chat,10,0,0,10',
    '',
  ])
  assert.equal(await ask('tarvio:telemetry-export-agent-tokens-csv', 'local'), `${columns}\n`)
})
