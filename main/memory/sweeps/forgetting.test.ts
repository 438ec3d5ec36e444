/*
 * Checks the two ways in which memories fade: links lose weight with every decay sweep, and old
 * entries that are hardly recalled move into the archive. The sweeps are simply repeated, one call
 * for each day, while the archive tests date their entries back with the test clock and compare
 * keys, counts and log lines after a single pass.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createTestMemories } from '../memory-fixture.ts'
import type { MemoryService } from '../memory-service.ts'
import { type ArchivePassResult, runArchivePass } from './archive-pass.ts'
import { runDecaySweep } from './edge-decay.ts'

const DAY_MS = 86_400_000
const createdBy = 'test'

test('links that were found fade away in 299 days, written ones stay; a damaged file does not keep the others', async (t) => {
  const { service } = createTestMemories(t)
  service.set('user', 'user', 'a', '[[b]]', { createdBy })
  service.insertInferredEdge('user', 'user', 'a', 'c', { weight: 0.4, createdByPhase: 'cross-ref' })
  // Makes one scope fail in every sweep, while the user's links have to go on fading.
  writeFileSync(join(service.baseDir, 'global.db'), 'no database')
  const weights = () => service.getGraph({ scope: 'user' }).edges.map(({ weight }) => weight)

  // After 298 steps the found link weighs 0.4 × 0.99^298, about 0.02002, just above the floor;
  // step 299 brings it to about 0.0198 and it is removed. The written link starts at 1, would fall
  // below 0.02 at step 390, and is held at the floor instead.
  for (let day = 1; day < 299; day++) await runDecaySweep({ memoryService: service })
  assert.equal(weights().length, 2)
  for (let day = 299; day <= 390; day++) await runDecaySweep({ memoryService: service })
  assert.deepEqual(weights(), [0.02])
  const { scopesProcessed, errors } = await runDecaySweep({ memoryService: service })
  assert.equal(scopesProcessed, 1)
  assert.partialDeepStrictEqual(errors, [{ scope: 'global', scopeId: 'global' }])
})

function createArchive(t: TestContext) {
  const { service, clock, folder } = createTestMemories(t)
  const logPath = join(folder, 'user', 'decay-log.jsonl')
  // Sets the clock back while the entry is written and then restores it, so the recalls happen in
  // the present. By default an entry is old and never recalled, ready for the archive.
  const add = (key: string, { days = 100, recalls = 0, tags = [] as string[] } = {}) => {
    const { now } = clock
    clock.now -= days * DAY_MS
    const entry = service.set('user', 'user', key, key, { createdBy, tags })
    clock.now = now
    for (let time = 0; time < recalls; time++) service.recordRecall(entry)
  }
  // A minimum of 1 keeps the grace period away from these tiny collections; a test can override
  // it.
  const run = (environment: NodeJS.ProcessEnv = {}) =>
    runArchivePass(service, { logPath, now: clock.now }, { TARVIO_DECAY_MIN_CORPUS_SIZE: '1', ...environment })
  return { service, add, run, logPath }
}

function keysOf(service: MemoryService): string[] {
  const entries = service.list('user', 'user', { limit: 1_000 })
  return entries.map(({ key }) => key).sort()
}

test('old memories that nobody asks for go into the archive, the others stay where they are', async (t) => {
  const { service, add, run, logPath } = createArchive(t)
  add('old', { days: 90.5, recalls: 1, tags: ['home'] })
  add('not old enough', { days: 90 })
  add('recalled twice', { recalls: 2 })
  for (const tag of ['important', 'rem:source', 'dream:staged', 'dream:promoted']) add(tag, { tags: [tag] })
  add('taken')
  add('archive:taken')
  const before = keysOf(service)

  // Scanned are all nine entries. The one skipped is 'taken', whose name in the archive is already
  // in use.
  assert.deepEqual(await run(), { scanned: 9, archived: 1, skipped: 1 })
  assert.deepEqual(keysOf(service), before.map((key) => (key === 'old' ? 'archive:old' : key)).sort())
  // The age of 90.5 days is logged as 90, though it was enough to pass the limit that exactly 90
  // days did not.
  const line = `{"ts":1000000000000,"oldKey":"old","newKey":"archive:old","tags":["home","archived"],"ageDays":90,"recallCount":1,"reason":"archived"}\n`
  assert.equal(readFileSync(logPath, 'utf8'), line)
})

const graceful: [rule: string, environment: NodeJS.ProcessEnv, result: ArchivePassResult][] = [
  [
    'who has few memories keeps them',
    { TARVIO_DECAY_MIN_CORPUS_SIZE: '' },
    { scanned: 0, archived: 0, skipped: 0, reason: 'grace-period' },
  ],
  [
    'only so many go at once',
    { TARVIO_DECAY_MAX_PER_RUN: '3' },
    { scanned: 5, archived: 3, skipped: 2, reason: 'cap-hit' },
  ],
  ['an age of 0 is none', { TARVIO_DECAY_AGE_DAYS: '0' }, { scanned: 5, archived: 5, skipped: 0 }],
]
for (const [rule, environment, result] of graceful) {
  test(rule, async (t) => {
    const { service, add, run } = createArchive(t)
    // Written out of order, so that taking the oldest first can't be confused with the order of
    // writing.
    for (const age of [104, 101, 103, 100, 102]) add(`${age} days old`, { days: age })
    assert.deepEqual(await run(environment), result)
    const archived = keysOf(service).filter((key) => key.startsWith('archive:'))
    const oldest = [104, 103, 102, 101, 100].slice(0, result.archived)
    assert.deepEqual(archived, oldest.map((age) => `archive:${age} days old`).sort())
  })
}
