/*
 * Checks which pairs of memories get linked, in which direction and under which limits. Each test
 * that needs a store sets up its own, fills it through `add` and runs the search through `link` or
 * `linkAll`. Links stay in the store between calls, so a second run shows that only pairs still
 * without a link are added. The last test needs no store: it holds the table-based pair search
 * against a plain comparison of each text with each other.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { MemoryScope } from '../../../window-bridge/memory.ts'
import { createTestMemories } from '../memory-fixture.ts'
import { findCoOccurrences } from './co-occurrences.ts'
import { createCrossRefSynthesis, synthesizeCrossRefEdges } from './cross-references.ts'

function createStore(t: TestContext) {
  const { service, clock } = createTestMemories(t)
  const add = (key: string, value: string, tags: string[] = [], scope: MemoryScope = 'user', scopeId = 'user') =>
    service.set(scope, scopeId, key, value, { createdBy: 'test', tags })
  // Searches the user's file only and turns each new link into one line, so that a single
  // comparison covers source, target, shared words and order.
  const link = async (maxPairs = 50) => {
    const { created } = await synthesizeCrossRefEdges({ service, scope: 'user', scopeId: 'user', maxPairs })
    return created.map(({ source, target, shared }) => `${source} > ${target}: ${shared.join(' ')}`)
  }
  // `linkAll` makes a new synthesis for each call, so a second call never joins the report of a
  // first.
  return { service, clock, add, link, linkAll: () => createCrossRefSynthesis()(service) }
}

test('memories that share two keywords are linked once, the earlier to the later', async (t) => {
  const { service, add, link } = createStore(t)
  add('flat', 'The flat in Lisbon has a garden.')
  add('tax', 'Taxes are due.')
  add('plants', 'Roses for the garden of the Lisbon flat')
  // This text and the next both contain users, like, memory, old and cat. That they stay unlinked
  // requires that fewer than two of these count as keywords.
  add('words', 'The users like their memory and the old cat')
  add('more words', 'Users really like memory; a cat is old')
  const edges = () => service.getGraph().edges.map(({ source, target, weight }) => [source, target, weight])
  // The shared words stand in the order of the source text, not in that of the target, which has
  // garden first.
  assert.deepEqual(await link(), ['flat > plants: flat lisbon garden'])
  assert.deepEqual(edges(), [['user:user:flat', 'user:user:plants', 0.4]])
  assert.deepEqual(await link(), [])
})

test('a pair that is linked by hand gets no second link, whichever way it goes and however the title is written', async (t) => {
  const { add, link } = createStore(t)
  add('acme-corp', 'Sells garden furniture')
  // The title is compared as written and as a slug, so [[Acme Corp]] counts as a link to
  // acme-corp. Bob's link to ann below rules out ann > bob, though it runs the other way.
  add('ann', 'Buys garden furniture at [[Acme Corp]]')
  add('bob', 'Garden furniture, see [[ann]]')
  assert.deepEqual(await link(), ['acme-corp > bob: garden furniture'])
})

test('transcripts, playbooks, ledgers and what has expired take no part', async (t) => {
  const { service, clock, add, link } = createStore(t)
  const text = 'garden furniture'
  for (const kind of ['transcript', 'playbook', 'research-ledger', 'continuity-ledger']) add(`${kind}:1`, text)
  // The word is looked for anywhere in the stored tags, so a tag that merely contains it is
  // enough.
  add('tagged', text, ['old transcript'])
  // Expiry at this very moment counts as expired, because the search asks for a time later than
  // now.
  service.set('user', 'user', 'expired', text, { createdBy: 'test', expiresAt: clock.now })
  add('a', text)
  add('b', text)
  add('c', text)
  // The limit takes pairs in order of first and then second memory, so b > c is left for the next
  // run.
  assert.deepEqual(await link(2), ['a > b: garden furniture', 'a > c: garden furniture'])
  assert.deepEqual(await link(), ['b > c: garden furniture'])
})

test('across files a link lies with the first memory, and each file says how many it got', async (t) => {
  const { service, add, linkAll } = createStore(t)
  add('offer', 'garden furniture', [], 'agent', 'a1')
  add('shop', 'garden furniture')
  add('offer', 'garden furniture') // a link to it from the agent's file would lead back to the agent's own
  add('tax', 'Taxes are due', [], 'global', 'global')
  assert.deepEqual(await linkAll(), {
    totalCreated: 2,
    perScope: [
      { scope: 'agent', scopeId: 'a1', created: 1 },
      { scope: 'global', scopeId: 'global', created: 0 },
      { scope: 'user', scopeId: 'user', created: 1 },
    ],
  })
  // The agent's file has no memory called shop, so the link keeps the title and leaves the id
  // null.
  const stored = service.getDb('agent', 'a1').prepare('SELECT target_title, target_id FROM edges').all()
  assert.deepEqual(
    stored.map((edge) => ({ ...edge })),
    [{ target_title: 'shop', target_id: null }],
  )
  assert.equal((await linkAll()).totalCreated, 0)
})

test('the table finds the same pairs as comparing each with each', () => {
  // The words follow no order; some are common, most are rare.
  const texts = Array.from({ length: 200 }, (_, text) =>
    Uint32Array.from(new Set([1, 2, 3, 4, 5].map((word) => ((text * 7919 * word) % 211) % (word * 40)))),
  ).filter((words) => words.length > 1)
  // Counting is enough here, since the set above leaves each word once per text.
  const sharesTwo = (a: Uint32Array, b: Uint32Array) => a.filter((word) => b.includes(word)).length > 1
  const pairs = texts.flatMap((a, first) =>
    texts.flatMap((b, second) => (second > first && sharesTwo(a, b) ? [[first, second]] : [])),
  )
  // Without enough pairs the comparison below could pass with next to nothing to find.
  assert.ok(pairs.length > 100)
  // The words are remainders of 211, hence below the vocabulary size given here. The order is
  // compared too: by first, then by second.
  assert.deepEqual([...findCoOccurrences(texts, 211)], pairs)
})
