/*
 * Checks the lint report from end to end: memories are written to a test service, createVaultLint
 * reads them back through its thread, and the lists are compared in their exact order. The clock
 * is moved by hand where age matters. The last test skips the service and holds findNearDuplicates
 * against a plain comparison of all pairs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cosineSimilarity, type MemoryService } from '../../memory/index.ts'
import { createTestMemories } from '../../memory/memory-fixture.ts'
import { findNearDuplicates } from './near-duplicates.ts'
import { createVaultLint } from './vault-lint.ts'

const DAY_MS = 86_400_000

function write(memories: MemoryService, key: string, value: string) {
  memories.set('user', 'user', key, value, { createdBy: 'test' })
}

/**
 * The empty environment keeps a threshold set on the developer's computer out of the tests.
 */
function lint(memories: MemoryService, environment: NodeJS.ProcessEnv = {}) {
  return createVaultLint({ environment, log: () => {} })(memories)
}

test('orphans are the memories that no link touches, unresolved links those to nowhere', async (t) => {
  const { service, clock } = createTestMemories(t)
  write(service, 'acme-corp', 'a customer')
  write(service, 'older', 'alone')
  // One millisecond is enough to put "newer" before "older", as orphans are sorted by their last
  // update.
  clock.now += 1
  write(service, 'newer', 'alone')
  write(service, 'b', '[[Acme Corp]] [[Shared]] [[Own]]')
  write(service, 'a', '[[Shared]]')
  service.getDb('user', 'user').exec('UPDATE edges SET target_id = NULL') // as older versions have left them

  const { orphans, unresolved } = await lint(service)
  assert.deepEqual(
    orphans.map(({ key }) => key),
    ['newer', 'older'],
  )
  // "Shared" leads with two links, and its sources follow in alphabetical order. "Acme Corp" is
  // absent although its id was wiped, because its slug leads to "acme-corp".
  assert.deepEqual(unresolved, [
    { source: 'a', targetTitle: 'Shared', sourceCount: 2 },
    { source: 'b', targetTitle: 'Shared', sourceCount: 2 },
    { source: 'b', targetTitle: 'Own', sourceCount: 1 },
  ])
})

test('memories are stale after 90 days, or as the user has set it', async (t) => {
  const { service, clock } = createTestMemories(t)
  write(service, 'a', 'text')
  clock.now += 1
  write(service, 'b', 'text')
  // Now "a" is 90 days and one millisecond old and "b" exactly 90 days, so the default threshold
  // catches only "a".
  clock.now += 90 * DAY_MS
  const staleWith = async (days?: string) => {
    const { stale } = await lint(service, { TARVIO_STALE_THRESHOLD_DAYS: days })
    return stale.map(({ key, daysOld }) => `${key} ${daysOld}`)
  }
  for (const unusable of [undefined, ' ', '-5', 'never']) assert.deepEqual(await staleWith(unusable), ['a 90'])
  assert.deepEqual(await staleWith('0.5'), ['a 90', 'b 90'])
  // Zero does not mean at once: it turns staleness off.
  assert.deepEqual(await staleWith('0'), [])
})

test('memories that say nearly the same are found by their embeddings', async (t) => {
  // Cat and kitten have a cosine of 0.99 / √(0.99² + 0.1²) ≈ 0.995, above the limit of 0.92; train
  // is far from both.
  const meanings: Record<string, number[]> = { cat: [1, 0], kitten: [0.99, 0.1], train: [0, 1] }
  const { service } = createTestMemories(t, async (text) => meanings[text]!)
  for (const text of Object.keys(meanings)) {
    write(service, text, text)
    // Awaited, so that the vectors are in the file before the thread reads it.
    await service.generateEmbedding('user', 'user', text)
  }
  const { duplicates, note } = await lint(service)
  assert.deepEqual(
    duplicates.map(({ a, b, similarity }) => [a.key, b.key, similarity.toFixed(3)]),
    [['cat', 'kitten', '0.995']],
  )
  assert.match(note, /^Lint scanned user:user in \d+ms — 3 orphans, 0 unresolved, 0 stale, 1 duplicate pairs\.$/)
})

test('of many near duplicates the best are kept, as a full comparison finds them', () => {
  // All numbers lie between 1 and 2, so the vectors point in similar directions and compete
  // closely. With a length of 100 they fill the head of 64 and leave a tail.
  const vectors = Array.from({ length: 60 }, (_, item) => ({
    item,
    vector: Float32Array.from({ length: 100 }, (_, index) => 1 + (Math.abs(Math.sin(item * 100 + index) * 10_000) % 1)),
  }))
  // The copy of the first vector must come out on top with 1. The zero vector leads to 0 / 0, and
  // NaN passes no comparison, so it must not show up in any pair.
  vectors.push({ ...vectors[0]!, item: 60 }, { item: 61, vector: new Float32Array(100) })
  const all = vectors.flatMap((a, index) =>
    vectors.slice(index + 1).map((b) => ({ pair: [a.item, b.item], similarity: cosineSimilarity(a.vector, b.vector) })),
  )
  const best = all.sort((a, b) => b.similarity - a.similarity).slice(0, 100)
  const found = findNearDuplicates(vectors, 0.9, 100)
  assert.deepEqual(found[0], { a: 0, b: 60, similarity: 1 })
  assert.deepEqual(
    found.map(({ a, b }) => [a, b]),
    best.map(({ pair }) => pair),
  )
})
