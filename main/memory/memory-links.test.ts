/*
 * Checks how links between memories are read from text, given keys, strengthened, faded and drawn
 * as a graph. Tables of samples drive the functions for links, slugs and node titles. The other
 * tests write through a service from the fixture and read the edges back, from the table or from
 * `getGraph`; their steps build on the same database, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decayEdges, reinforceCoActivation } from './co-activation.ts'
import { createTestMemories } from './memory-fixture.ts'
import { memoryNodeTitle } from './memory-graph.ts'
import type { MemoryService } from './memory-service.ts'
import { slugify } from './slug.ts'
import { parseWikilinks } from './wikilinks.ts'

const by = { createdBy: 'test' }
const userFile = (service: MemoryService) => ({ service, scope: 'user', scopeId: 'user' }) as const

/**
 * A link repeated in the same spelling counts once, but Alpha and alpha stay two. Tildes after
 * other text open no fence, or the second `[[code]]` of that sample would count. A fence or HTML
 * comment left open hides nothing, which is why b is found.
 */
const texts: { text: string; links: string[] }[] = [
  { text: '[[Alpha]], [[ Beta |the second]], [[Alpha]] and [[alpha]]', links: ['Alpha', 'Beta', 'alpha'] },
  { text: '```js\n[[code]]\n```\n[[a]] ~~~\n~~~\n[[code]]\n~~~ [[code]]', links: ['a'] },
  { text: '```\n[[a fence that never ends]]', links: ['a fence that never ends'] },
  { text: '<!-- [[x]]\n[[y]] --> [[a]] <!-- [[b]]', links: ['a', 'b'] },
  { text: '`[[x]]` ``[[y]]`` \\[[z]] [[]] [[ ]] [[a\nb]] [[c]d]]', links: [] },
]
test('only links that a reader would see count', () => {
  for (const { text, links } of texts) assert.deepEqual(parseWikilinks(text), links, text)
  const started = performance.now()
  // A parser that searched the rest of the text from each of 250,000 unclosed openers would need
  // billions of steps and miss the limit of one second.
  parseWikilinks('<!--'.repeat(250_000))
  parseWikilinks('[['.repeat(250_000))
  assert.ok(performance.now() - started < 1_000)
})

/**
 * Six hex digits are added where letters were lost, as in Café, or where an emoji was all there
 * was. Party 🎉 goes without them, since its word survives whole.
 */
const titles: [title: string, key: RegExp][] = [
  ['  Acme Corp!', /^acme-corp$/],
  ['a_b - c', /^a-b-c$/],
  ['Café', /^caf-[0-9a-f]{6}$/],
  ['?!', /^untitled$/],
  ['🎉', /^untitled-[0-9a-f]{6}$/],
  ['Party 🎉', /^party$/],
  ['Москва', /^untitled-[0-9a-f]{6}$/],
  ['2024 年', /^2024-[0-9a-f]{6}$/],
]
test('titles in any script get keys of their own', () => {
  for (const [title, key] of titles) assert.match(slugify(title), key)
  assert.notEqual(slugify('Москва'), slugify('Киев'))
  assert.notEqual(slugify('Müller'), slugify('Möller'))
  assert.equal(slugify('Москва'), slugify(' москва'))
})

test('links grow with use up to a limit, and fade unless somebody wrote them', async (t) => {
  const { service } = createTestMemories(t)
  const db = service.getDb('user', 'user')
  const weights = () => {
    const rows = db.prepare('SELECT source_id, target_title, weight FROM edges ORDER BY 1, 2').all()
    return rows.map((row) => `${row.source_id} ${row.target_title} ${(row.weight as number).toFixed(3)}`)
  }
  service.set('user', 'user', 'a', '[[b]]', by)
  reinforceCoActivation({ ...userFile(service), keys: ['a', 'b', 'a'] })
  assert.deepEqual(weights(), ['a b 1.100', 'b a 0.300'])
  for (let time = 0; time < 25; time++) reinforceCoActivation({ ...userFile(service), keys: ['a', 'b'], modulation: 2 })
  assert.deepEqual(weights(), ['a b 5.000', 'b a 5.000'])

  service.insertInferredEdge('user', 'user', 'a', 'c', { weight: 0.6, createdByPhase: 'import-llm' })
  await decayEdges({ ...userFile(service), factor: 0.002 })
  // Both links between a and b come to 5 × 0.002 = 0.01. The learned one from b is dropped there,
  // while the written one is held at 0.020. The link to c fades to 0.6 × 0.002 = 0.0012 and still
  // stays.
  assert.deepEqual(weights(), ['a b 0.020', 'a c 0.001'])
})

test('a link by title is the one that grows, and gets no twin', (t) => {
  const { service } = createTestMemories(t)
  service.set('user', 'user', 'acme-corp', 'A customer', by)
  service.set('user', 'user', 'ann', 'Works at [[Acme Corp]]', by)
  reinforceCoActivation({ ...userFile(service), keys: ['ann', 'acme-corp'] })
  // Use strengthens both directions, so the link back from acme-corp is filtered out. One edge at
  // 1.1 must remain; if the key did not match the written title, a second edge would start at 0.3.
  const fromAnn = service.getGraph().edges.filter(({ source }) => source === 'user:user:ann')
  assert.deepEqual(
    fromAnn.map(({ target, weight }) => [target, weight]),
    [['user:user:acme-corp', 1.1]],
  )
})

test('the graph joins the files: a title means the memory in the scope that comes first', (t) => {
  const { service, clock } = createTestMemories(t)
  service.set('department', 'd1', 'Alpha', 'the department’s', by)
  service.set('user', 'user', 'Alpha', 'the user’s', by)
  service.set('user', 'user', 'alpha-two', 'named by its title', by)
  service.set('user', 'user', 'transcript:1', 'long', by)
  service.set('user', 'user', 'gone', 'expired', { ...by, expiresAt: clock.now })
  service.set('agent', 'a1', 'memory:notes', 'First line\nsecond [[Alpha]] [[Alpha Two]] [[nowhere]]', {
    ...by,
    tags: ['x', 'y'],
  })

  const graph = service.getGraph()
  assert.deepEqual(
    graph.nodes.map(({ id, title, degree }) => [id, title, degree]),
    [
      ['agent:a1:memory:notes', 'First line', 2],
      ['department:d1:Alpha', 'Alpha', 0],
      ['user:user:Alpha', 'Alpha', 1],
      ['user:user:alpha-two', 'alpha-two', 1],
    ],
  )
  // `[[Alpha]]` goes to the user's memory though the department has the same key, whose degree
  // stays 0 above. A target without a memory keeps its bare title.
  assert.deepEqual(
    graph.edges.map(({ target, resolved }) => [target, resolved]),
    [
      ['user:user:Alpha', true],
      ['user:user:alpha-two', true],
      ['nowhere', false],
    ],
  )
  assert.equal(graph.nodes[2]?.qualityScore, 1.5 * 1 + 0 + 1 + 1) // one link to it, readable, new today
  assert.deepEqual(graph.nodes[0]?.tags, ['x', 'y'])
  assert.equal(service.getGraph({ scope: 'department' }).nodes.length, 1)
})

/**
 * The ledger's time is built from local parts and stored as UTC, so the expected title holds in
 * any time zone. In the last row a cut after 57 units would split the emoji, so 56 letters remain
 * before the ellipsis.
 */
const nodeTitles: [key: string, preview: string, title: string][] = [
  ['acme-corp', 'A customer', 'acme-corp'],
  ['trip-2024-05-01', '  To Lisbon \nby train', 'To Lisbon'],
  ['k'.repeat(31), ' ', 'k'.repeat(31)],
  ['untitled-ed038b', '東京に住んでいます', '東京に住んでいます'],
  ['what-we-decided-about-the-office', '# What we decided', 'What we decided'],
  [
    'ledger:run-1798902260899-uexp0d',
    `### ${new Date(2027, 0, 2, 15, 4).toISOString()} - Zoë`,
    'Jan 2, 2027, 3:04 PM - Zoë',
  ],
  ['deadbeef-1', 'x'.repeat(61), `${'x'.repeat(57)}…`],
  ['dream:1', `${'x'.repeat(56)}🎉${'x'.repeat(9)}`, `${'x'.repeat(56)}…`],
]
test('memories with a key made by a machine show their first line', () => {
  for (const [key, preview, title] of nodeTitles) assert.equal(memoryNodeTitle(key, preview), title)
})
