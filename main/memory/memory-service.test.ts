/*
 * Runs the memory service as its callers do: each test gets a service of its own, writes memories
 * under one or two scopes, and compares what reading, searching and archiving then give. Time
 * stands still unless a test moves `clock.now`, so expiry and creation times can be compared
 * exactly. Recall counts and links from use are only scheduled by a read or a search, so tests
 * must await `backgroundWork()` before they look at them. Links are read straight from the `edges`
 * table.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { backgroundWork, checkIntegrity, createTestMemories } from './memory-fixture.ts'
import type { MemorySearchOptions } from './memory-search.ts'
import type { MemoryService } from './memory-service.ts'

const by = { createdBy: 'test' }
const inUser: MemorySearchOptions = { scope: 'user', scopeId: 'user' }
const keys = (found: { entry: { key: string } }[]) => found.map(({ entry }) => entry.key)

/**
 * Gives one line for each link, as "source > title = target, phase". A link whose memory does not
 * exist shows "null" as its target. The sorting makes the lists comparable whatever the order of
 * writing was.
 */
function edgesOf(service: MemoryService) {
  const rows = service.getDb('user', 'user').prepare('SELECT * FROM edges ORDER BY source_id, target_title').all()
  return rows.map((row) => `${row.source_id} > ${row.target_title} = ${row.target_id}, ${row.created_by_phase}`)
}

test('a memory that is written again starts afresh, and its old words are no longer found', async (t) => {
  const { service, clock } = createTestMemories(t)
  const first = service.set('user', 'user', 'pet', 'a dog', { ...by, tags: ['home'] })
  service.get('user', 'user', 'pet')
  await backgroundWork()
  // This shows 1, not 2: the read above has been counted in the background, while this one has
  // only scheduled its own count.
  assert.equal(service.get('user', 'user', 'pet')?.recallCount, 1)

  clock.now += 5
  // For the user scope the id makes no difference: "anything" reaches the same memory as "user",
  // so this write replaces the dog.
  const second = service.set('user', 'anything', 'pet', 'a cat', by)
  assert.notEqual(second.id, first.id)
  assert.deepEqual(service.list('user', 'user'), [{ ...second, scopeId: 'user', recallCount: 0, createdAt: clock.now }])
  assert.deepEqual(keys(service.search('dog', inUser)), [])
  assert.deepEqual(keys(service.search('cat', inUser)), ['pet'])
  checkIntegrity(service)
})

test('an expired memory is gone for readers, but can still be tagged', (t) => {
  const { service, clock } = createTestMemories(t)
  service.set('user', 'user', 'offer', 'ends soon', { ...by, expiresAt: clock.now + 10 })
  assert.equal(service.get('user', 'user', 'offer')?.value, 'ends soon')
  // The clock now equals `expiresAt` exactly. A memory is found only while its expiry is greater
  // than now, so it is already gone at that moment.
  clock.now += 10
  assert.equal(service.get('user', 'user', 'offer'), null)
  assert.deepEqual(service.list('user', 'user'), [])
  assert.deepEqual(service.search('ends', inUser), [])
  // Reading leaves the expired row in place, and tagging looks for it without regard to its
  // expiry.
  assert.equal(service.addTag('user', 'user', 'offer', 'old'), true)
  assert.equal(service.addTag('user', 'user', 'missing', 'old'), false)
})

test('tags decide what a search finds', (t) => {
  const { service } = createTestMemories(t)
  const tagged = { plain: [], archive: ['archived'], staged: ['dream:staged', 'rem'], talk: ['distill'] }
  for (const [key, tags] of Object.entries(tagged)) service.set('user', 'user', key, 'word', { ...by, tags })
  // Without tags, or with an empty list, archived and staged memories stay hidden; naming any tag
  // lifts that. A part of a tag is enough, so "dist" finds "distill", but one memory must hold all
  // the tags asked for: "rem" and "distill" are on different ones.
  const searches: { tags?: string[]; found: string[] }[] = [
    { found: ['plain', 'talk'] },
    { tags: [], found: ['plain', 'talk'] },
    { tags: ['archived'], found: ['archive'] },
    { tags: ['dist'], found: ['talk'] },
    { tags: ['rem', 'distill'], found: [] },
  ]
  for (const { tags, found } of searches) {
    assert.deepEqual(keys(service.search('word', { ...inUser, tags })).sort(), found, `${tags}`)
  }
  assert.equal(service.removeTag('user', 'user', 'talk', 'distill'), true)
  assert.equal(service.get('user', 'user', 'talk')?.tags, null)
  // Listing by tag hides nothing, so the staged memory that a plain search leaves out appears
  // here.
  assert.deepEqual(
    service.listByTag('user', 'user', 'rem').map(({ key }) => key),
    ['staged'],
  )
})

test('a search without a whole scope looks in the global file', (t) => {
  const { service } = createTestMemories(t)
  service.set('global', 'global', 'shared', 'word', by)
  service.set('agent', 'a1', 'own', 'word', by)
  // A scope without its id does not count, and neither does an empty list of scopes, so the global
  // file is searched.
  assert.deepEqual(keys(service.search('word', { scope: 'agent', accessibleScopes: [] })), ['shared'])
  const both: MemorySearchOptions = {
    accessibleScopes: [
      { scope: 'agent', scopeId: 'a1' },
      { scope: 'global', scopeId: 'global' },
    ],
  }
  // Both hits tie in rank and in time, so they keep the order in which the scopes are given. With
  // a limit of 1 the agent's own memory therefore wins.
  assert.deepEqual(keys(service.search('word', both)), ['own', 'shared'])
  assert.deepEqual(keys(service.search('word', { ...both, limit: 1 })), ['own'])
})

test('links follow their memories through writing, archiving and deleting', (t) => {
  const { service } = createTestMemories(t)
  service.set('user', 'user', 'home', 'See [[Acme Corp]], [[alpha]] and `[[code]]`.', by)
  // Both targets are still missing, so the links dangle; brackets within backticks make no link.
  assert.deepEqual(edgesOf(service), ['home > Acme Corp = null, wikilink', 'home > alpha = null, wikilink'])
  service.set('user', 'user', 'alpha', 'First.', by)
  service.set('user', 'user', 'acme-corp', 'A customer.', by)
  service.set('user', 'user', 'home', 'See [[Acme Corp]] and [[alpha]].', by)
  const linked = ['home > Acme Corp = acme-corp, wikilink', 'home > alpha = alpha, wikilink']
  assert.deepEqual(edgesOf(service), linked)

  // The order matters, since each step works on what the earlier ones left. Archiving "alpha"
  // twice gives a collision, because "archive:alpha" is taken by then. The bare prefix "archive:"
  // names no memory and is refused before any lookup.
  const steps: [expected: string, run: () => string][] = [
    ['ok', () => service.archive('user', 'user', 'alpha')],
    ['ok', () => service.archive('user', 'user', 'acme-corp')],
    ['collision', () => service.archive('user', 'user', 'alpha')],
    ['not-found', () => service.archive('user', 'user', 'beta')],
    ['not-archived', () => service.unarchive('user', 'user', 'archive:')],
    ['not-found', () => service.unarchive('user', 'user', 'archive:beta')],
  ]
  for (const [expected, run] of steps) assert.equal(run(), expected, String(run))
  // A title that equals the key is renamed with the memory, while "Acme Corp", which only resolves
  // to its key, keeps its title and gets a new target.
  assert.deepEqual(edgesOf(service), [
    'home > Acme Corp = archive:acme-corp, wikilink',
    'home > archive:alpha = archive:alpha, wikilink',
  ])
  assert.equal(service.unarchive('user', 'user', 'archive:alpha'), 'ok')
  assert.equal(service.unarchive('user', 'user', 'archive:acme-corp'), 'ok')
  assert.deepEqual(edgesOf(service), linked)
  assert.equal(service.get('user', 'user', 'alpha')?.tags, null)

  const fromUse = { weight: 1, createdByPhase: 'co-activation' } as const
  service.insertInferredEdge('user', 'user', 'acme-corp', 'alpha', fromUse)
  assert.equal(service.delete('user', 'user', 'alpha'), true)
  assert.equal(service.delete('user', 'user', 'alpha'), false)
  // Deleting takes away the link that came from use, but the one written in the text of "home"
  // stays and dangles again.
  assert.deepEqual(edgesOf(service), [linked[0], 'home > alpha = null, wikilink'])
})

test('only a caller who asks for it keeps the links that came from use', (t) => {
  const { service } = createTestMemories(t)
  const learned = { weight: 0.6, createdByPhase: 'import-llm' } as const
  // Neither memory exists yet: a proposed link may come before both its ends.
  service.insertInferredEdge('user', 'user', 'home', 'later', learned)
  service.set('user', 'user', 'home', '[[old]]', { ...by, keepLearnedLinks: true })
  service.set('user', 'user', 'home', '[[new]]', { ...by, keepLearnedLinks: true })
  service.set('user', 'user', 'later', 'now it is there', by)
  // The learned link has outlived two writes of "home" and found its target once "later" was
  // written, whereas "old" went with the text that named it.
  assert.deepEqual(edgesOf(service), ['home > later = later, import-llm', 'home > new = null, wikilink'])
  // Once the text itself names "later", the learned link turns into a wikilink instead of standing
  // beside it.
  service.set('user', 'user', 'home', '[[new]] [[later]]', { ...by, keepLearnedLinks: true })
  assert.deepEqual(edgesOf(service), ['home > later = later, wikilink', 'home > new = null, wikilink'])
  service.set('user', 'user', 'home', '[[new]]', by)
  assert.deepEqual(edgesOf(service), ['home > new = null, wikilink'])
})

test('a search counts its hits and links them, each file for itself', async (t) => {
  const { service } = createTestMemories(t)
  for (const key of ['one', 'two']) service.set('user', 'user', key, 'word', by)
  service.set('global', 'global', 'three', 'word', by)
  const everywhere = {
    accessibleScopes: [{ scope: 'user', scopeId: 'user' } as const, { scope: 'global', scopeId: 'global' } as const],
  }
  // The first two differ only in case and spacing and count as one query: three recalls, but two
  // distinct queries.
  for (const query of ['  WORD OR   word ', 'word OR word', 'wo*']) service.search(query, everywhere)
  await backgroundWork()
  assert.deepEqual(service.getRecallSignals('global', 'global', 'three'), {
    recall_count: 3,
    last_read_at: 1_000_000_000_000,
    unique_queries_json: '["word or word","wo*"]',
  })
  // Links go both ways, and none leads to "three", which lies in another file.
  assert.deepEqual(edgesOf(service), ['one > two = two, co-activation', 'two > one = one, co-activation'])

  const entry = service.get('user', 'user', 'one')!
  service.recordRecall(entry, 'hi')
  // Unlike a search, `recordRecall` writes at once. The count is 3 searches + 1 + 51 = 55; the
  // `get` above is still waiting to be counted. Of the queries the latest 50 are kept, from "query
  // 2" to "query 51".
  for (let query = 1; query <= 51; query++) service.recordRecall(entry, `query ${query}`)
  const { recall_count, unique_queries_json } = service.getRecallSignals('user', 'user', 'one')!
  const queries = JSON.parse(unique_queries_json!)
  assert.deepEqual([recall_count, queries.length, queries[0], queries[49]], [55, 50, 'query 2', 'query 51'])
})

test('of very many hits only the best are linked', async (t) => {
  const { service } = createTestMemories(t)
  for (let number = 0; number < 60; number++) service.set('user', 'user', `${number}`, 'word', by)
  const hits = service.search('word', { scope: 'user', scopeId: 'user', limit: 1_000 })
  await backgroundWork()
  // All 60 hits are returned, but only the first 50 are linked, each with the 49 others: 2,450
  // links.
  assert.deepEqual([hits.length, edgesOf(service).length], [60, 50 * 49])
})

test('closed memories stay closed for work that was still under way', async (t) => {
  let answer = (_vector: number[]) => {}
  // The model's answer is held back until the test calls `answer`, so the embedding that `set`
  // began is still pending when the files are closed.
  const { service } = createTestMemories(t, () => new Promise((resolve) => (answer = resolve)))
  service.set('user', 'user', 'pet', 'a dog', by)
  service.get('user', 'user', 'pet')
  service.closeAll()
  answer([1])
  await backgroundWork()
  assert.throws(() => service.get('user', 'user', 'pet'), /are closed/)
})
