/*
 * Sends requests about memories the way a page does and checks the answers and what they leave
 * behind in the files. `createPage` registers the real handlers on a call registry over a service
 * from the fixture, so a request passes through registry, handler and service. Tests prepare
 * memories directly on the service or the staged service, then use `ask`, and some move the shared
 * clock to fix the order of entries.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { createTestMemories } from './memory-fixture.ts'
import { answerMemoryRequests } from './memory-requests.ts'
import type { OrganisationMemories } from './organisation-memories.ts'
import { StagedMemoryService } from './staged-memory-service.ts'

function createPage(t: TestContext) {
  const { service, clock } = createTestMemories(t)
  const staged = new StagedMemoryService(service)
  // Stands in for the dependencies that these tests should not reach, so a request that is routed
  // to one of them fails the test at once.
  const unasked = () => assert.fail('no page here asks for it')
  const calls = new PageCallRegistry()
  answerMemoryRequests(calls.answer, {
    organisationMemories: { memoryService: service, stagedMemoryService: staged } as OrganisationMemories,
    mainChatMemory: { importMainChatMemoryText: unasked, writeUserMemory: unasked, searchUserMemory: unasked },
    lintUserMemories: unasked,
    synthesizeCrossRefs: unasked,
    editedNotes: { followMemory() {} },
  })
  // The payload travels as a list of arguments with one place. Without a payload that place holds
  // undefined, which is how the staging list gets asked for everything.
  const ask = (channel: string, payload?: unknown) =>
    calls.request({} as AppWindow, `tarvio:memory-${channel}`, [payload])
  return { service, staged, clock, ask }
}

test('a page for a title that links name joins them, and never replaces a memory', async (t) => {
  const { service, ask } = createPage(t)
  service.set('user', 'user', 'home', 'See [[Acme Corp]]', { createdBy: 'test' })
  const created = await ask('create-frontier', { title: ' Acme Corp ' })
  assert.partialDeepStrictEqual(created, { key: 'acme-corp', scope: 'user', scopeId: 'user', created: true })
  assert.equal(service.getGraph().edges[0]?.target, 'user:user:acme-corp')

  await ask('update', { scope: 'user', scopeId: 'user', key: 'acme-corp', value: 'A customer' })
  // Another spelling gives the same slug, so the existing memory comes back with the text from the
  // update. Its frontier tag is still there because that update named no tags.
  const again = await ask('create-frontier', { title: 'acme corp' })
  assert.partialDeepStrictEqual(again, { created: false, entry: { value: 'A customer', tags: ['frontier'] } })
  // A scope without an id gets the id default, while the user scope has one file and turns
  // whatever id is given into user.
  assert.partialDeepStrictEqual(await ask('create-frontier', { title: 'x', scope: 'section' }), { scopeId: 'default' })
  assert.partialDeepStrictEqual(await ask('create-frontier', { title: 'x', scopeId: 'any' }), { scopeId: 'user' })
})

test('the graph crosses packed, with its links by the places of their ends', async (t) => {
  const { service, ask } = createPage(t)
  service.set('user', 'user', 'home', 'See [[work]] and [[Atlas]]', { createdBy: 'test' })
  service.set('agent', 'iris', 'work', '', { createdBy: 'test' })
  const packed = Buffer.from((await ask('graph')) as string, 'base64')
  // Nodes are numbered through: work is 0, home is 1, and titles without a memory follow, so Atlas
  // is 2. Both links start at home, hence source [1, 1] and target [0, 2], with 1 and 0 telling
  // which one is resolved.
  assert.partialDeepStrictEqual(JSON.parse(gunzipSync(packed).toString()), {
    files: [{ scope: 'agent' }, { scope: 'user' }],
    nodes: { file: [0, 1], key: ['work', 'home'] },
    others: ['Atlas'],
    edges: { source: [1, 1], target: [0, 2], resolved: [1, 0] },
  })
})

test('an edit keeps what the page does not show: expiry, tags and learned links', async (t) => {
  const { service, clock, ask } = createPage(t)
  const memory = { scope: 'user', scopeId: 'user', key: 'offer' } as const
  const expiresAt = clock.now + 9
  service.set('user', 'user', 'offer', 'old', { createdBy: 'chat', tags: ['sale'], expiresAt })
  service.insertInferredEdge('user', 'user', 'offer', 'shop', { weight: 0.6, createdByPhase: 'import-llm' })
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'new' }), {
    createdBy: 'chat',
    tags: ['sale'],
    expiresAt,
  })
  // The new text names no link, so the edge to shop survives only because the update asks to keep
  // learned links.
  assert.equal(service.getGraph().edges.length, 1)
  // An empty list clears the tags, whereas leaving them out, as above, keeps them. The next
  // request shows that an empty text is a valid value and that a new memory is credited to the
  // page.
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'new', tags: [] }), { tags: null })
  assert.partialDeepStrictEqual(await ask('update', { ...memory, key: 'k', value: '' }), { createdBy: 'graph-edit' })
})

test('a theme that the user rewrites is no longer one that may be deleted again', async (t) => {
  const { service, ask } = createPage(t)
  const memory = { scope: 'user', scopeId: 'user', key: 'theme' } as const
  const tags = ['dream:staged', 'theme']
  service.set('user', 'user', 'theme', 'old', { createdBy: 'dream', tags })
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'old' }), { tags })
  // The page sends back both tags it was given, yet the staged one is dropped because the text
  // changed. With the same text, as above, both stay.
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'new', tags }), { tags: ['theme'] })
})

test('a fact that the user puts right is theirs from then on', async (t) => {
  const { service, ask } = createPage(t)
  const memory = { scope: 'user', scopeId: 'user', key: 'dream:cat' } as const
  service.set('user', 'user', memory.key, 'Mia', { createdBy: 'memory-dreamer' })
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'Mia' }), { createdBy: 'memory-dreamer' })
  // Saving the same text leaves the writer alone; a changed text makes it the page's. The memory
  // by chat in an earlier test kept its writer despite new text, so this depends on who wrote it.
  assert.partialDeepStrictEqual(await ask('update', { ...memory, value: 'Mio' }), { createdBy: 'graph-edit' })
})

test('reading what an agent knew does not bring back its file', async (t) => {
  const { service, ask } = createPage(t)
  const deleted = { scope: 'agent', scopeId: 'deleted' } as const
  assert.equal(await ask('graph-node', { ...deleted, key: 'k' }), null)
  assert.deepEqual(await ask('staging-list', deleted), [])
  assert.equal(existsSync(service.resolvePath(deleted.scope, deleted.scopeId)), false)
})

test('staged memories are listed across scopes, the newest first', async (t) => {
  const { staged, clock, ask } = createPage(t)
  for (const [scope, scopeId] of [
    ['agent', 'a1'],
    ['user', 'user'],
    ['agent', 'a2'],
  ] as const) {
    // Without a step of the clock the entries would share one creation time, and the expected
    // order, a2 before user before a1, would not be fixed.
    clock.now++
    staged.setStaged(scope, scopeId, scopeId, 'x', { createdBy: 'flush' })
  }
  const lists: [which: unknown, keys: string[]][] = [
    [undefined, ['a2', 'user', 'a1']],
    [{ scope: 'all' }, ['a2', 'user', 'a1']],
    [{ scope: 'agent' }, ['a2', 'a1']],
    [{ scope: 'agent', scopeId: 'a1' }, ['a1']],
  ]
  for (const [which, keys] of lists) {
    const found = (await ask('staging-list', which)) as { key: string }[]
    assert.deepEqual(
      found.map(({ key }) => key),
      keys,
    )
  }
})

/**
 * Each payload passes the checks before the one it is meant to fail: the update rows lack a key,
 * then a value, then have tags that are no list. The last row gives both scope and id, since the
 * type check for staging lists applies to that pair.
 */
const refused: [channel: string, payload: unknown, message: RegExp][] = [
  ['graph-node', { scope: 'user', scopeId: 'user', key: 1 }, /requires \{scope, scopeId, key\}$/],
  ['create-frontier', { title: ' ' }, /requires a non-empty title/],
  ['update', { scope: 'user' }, /requires \{scope, scopeId, key, value, tags\?\}/],
  ['update', { scope: 'user', scopeId: 'user', key: 'a' }, /requires a string value/],
  ['update', { scope: 'user', scopeId: 'user', key: 'a', value: 'b', tags: 'c' }, /requires strings as tags/],
  ['staging-list', { scope: 1, scopeId: 'a' }, /requires \{scope, scopeId\} or/],
]
test('what a page sends wrong is refused with the reason', async (t) => {
  const { ask } = createPage(t)
  for (const [channel, payload, message] of refused) await assert.rejects(ask(channel, payload), message)
})
