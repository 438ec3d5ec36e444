/*
 * Exercises writing, linking, reading, searching and the graph of the vault through a client and a
 * real socket. Each test builds its own vault, so entries of one test are not seen by another.
 * Tests often prepare or inspect entries directly in `memories`, past the socket, to tell what was
 * stored from what was answered. The tables of keys and refusals feed loops, so a new case is a
 * new row.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { MemoryEntry } from '../../window-bridge/memory.ts'
import type { VaultSearchHit } from './read-methods.ts'
import { createTestVault } from './vault-fixture.ts'

/**
 * A given key wins over a title, and a title over the value. 'Two  Words' becomes 'two-words', its
 * two spaces making one hyphen, while 'Отпуск 2024' keeps only its number and gets a suffix. The
 * suffixes are written out here, so they have to come out the same in every run.
 */
const writtenKeys = [
  { given: { key: '  My Key! ', title: 'unused' }, key: 'my-key' },
  { given: { title: 'Two  Words' }, key: 'two-words' },
  { given: { title: 'Отпуск 2024' }, key: '2024-c6dd7b' },
  { given: { value: 'Ok' }, key: 'ok-b0a982' },
  { given: { value: '!?' }, key: 'untitled' },
  { given: { value: `${' '.repeat(80)}text` }, key: 'memory-9ca513dd' },
]

for (const { given, key } of writtenKeys) {
  test(`${JSON.stringify(given)} is stored as ${key}`, async (t) => {
    const { client } = await createTestVault(t)
    // `given` is spread last, so that a row can replace the default value. The scope id sent here
    // must not come back: the user scope answers with 'user'.
    const write = () => client.call('vault.write', { value: 'text', scopeId: 'ignored', ...given })
    assert.partialDeepStrictEqual(await write(), {
      id: `user:user:${key}`,
      scope: 'user',
      scopeId: 'user',
      created: true,
    })
    // The same write again has to arrive at the same key and update that entry instead of adding
    // one.
    assert.partialDeepStrictEqual(await write(), { key, created: false })
  })
}

test('texts that no word tells apart do not replace each other', async (t) => {
  const { client, memories } = await createTestVault(t)
  // Punctuation, emoji and words that differ only in an accented letter: each could lose, in a
  // key, just what sets it apart.
  const values = ['!?', '...', '🎉', '👍', 'Müller', 'Möller']
  for (const value of values) await client.call('vault.write', { value })
  // Both sides are sorted for the comparison, since the order of the list is not what is tested.
  const stored = memories.list('user', 'user').map(({ value }) => value)
  assert.deepEqual(stored.toSorted(), values.toSorted())
})

test('a memory is found by a title of which its key holds nothing', async (t) => {
  const { client, memories } = await createTestVault(t)
  // The second round writes over the entry of the first, and the title must still stand only once
  // before the text.
  for (let time = 0; time < 2; time++) {
    await client.call('vault.write', { title: 'Рецепт борща', value: 'свёкла' })
  }
  const [hit] = (await client.call('vault.search', { query: 'борща' })) as VaultSearchHit[]
  assert.equal(hit?.snippet, 'Рецепт борща\n\nсвёкла')
  assert.equal(memories.getGraph().nodes[0]?.title, 'Рецепт борща')

  // A value that is JSON must be stored unchanged, since a title put before it would make it
  // unparsable.
  const data = { title: 'Café plan', value: '{"a":1}' }
  const { key } = (await client.call('vault.write', data)) as { key: string }
  assert.equal(memories.get('user', 'user', key)?.value, data.value) // whoever reads it back parses it
})

/**
 * Names the entry that the tests below store under the key 'source', and is spread into the
 * parameters of their link calls.
 */
const source = { scope: 'user', scopeId: 'user', sourceKey: 'source' }
/**
 * The rows run in order against one vault. A message given as a pattern is matched, and one given
 * as text must be equal.
 */
const refusals = [
  { method: 'vault.write', params: { value: '' }, code: -32002, message: 'value must be a non-empty string' },
  {
    method: 'vault.write',
    params: { value: 'x', scope: 'agent' },
    code: -32004,
    message: 'External writes are only allowed to scopes: user, global',
  },
  { method: 'vault.write', params: { value: 'x', tags: [{}] }, code: -32010, message: 'tags must be strings' },
  {
    method: 'vault.link',
    params: { ...source, scope: 'section', targetTitle: 'x' },
    code: -32004,
    message: 'External links can only be applied to source memories in: user, global',
  },
  {
    method: 'vault.link',
    params: { ...source, sourceKey: 'none', targetTitle: 'x' },
    code: -32005,
    message: 'source memory not found: user:user:none',
  },
  ...['a]b', 'a|b', 'a\nb', ' '].map((targetTitle) => ({
    method: 'vault.link',
    params: { ...source, targetTitle },
    code: -32002,
    message: 'targetTitle cannot be written as a link',
  })),
  { method: 'vault.search', params: { query: 'a"b', semantic: false }, code: -32010, message: /fts5|unterminated/ },
]

test('what may not be written or asked is refused with a reason', async (t) => {
  const { client, memories } = await createTestVault(t)
  // The refused links point at this entry, so those with a bad title fail for the title and not
  // because the source is missing.
  const { id } = memories.set('user', 'user', 'source', 'text', { createdBy: 'test' })
  for (const { method, params, code, message } of refusals) {
    await assert.rejects(client.call(method, params), { name: 'VaultRpcClientError', code, message })
  }
  // After all the refusals the entry must still be there under the id it was given.
  assert.equal(memories.get('user', 'user', 'source')?.id, id)
})

test('a link is added once, and costs the memory nothing', async (t) => {
  const { client, memories, clock, logged } = await createTestVault(t)
  const expiresAt = clock.now + 1_000
  // The expiry lies one second ahead of the test's clock, so the entry is still alive when it is
  // linked, and a lost expiry or tag would show below.
  memories.set('user', 'user', 'source', 'text\n', { createdBy: 'test', tags: ['kept'], expiresAt })
  memories.set('user', 'user', 'acme-corp', 'a customer', { createdBy: 'test' })
  // An edge that does not come from the text. Rewriting the text must leave it and its weight in
  // place.
  const learned = { weight: 0.6, createdByPhase: 'import-llm' } as const
  memories.insertInferredEdge('user', 'user', 'source', 'learned', learned)

  // The client's name holds a line break, to show further down that it cannot split a line of the
  // log.
  const link = async (targetTitle: string) => {
    const { updated, appended } = (await client.call('vault.link', { ...source, targetTitle, client: 'a\nb' })) as {
      updated: MemoryEntry
      appended: boolean
    }
    return { value: updated.value, appended }
  }
  // The first link opens a "Related:" line after a blank one. The same title again changes nothing
  // and reports `appended: false`, and 'B' then joins the existing line.
  const once = 'text\n\nRelated: [[Acme Corp]]'
  assert.deepEqual(await link('Acme Corp'), { value: once, appended: true })
  assert.deepEqual(await link('Acme Corp'), { value: once, appended: false })
  assert.deepEqual(await link('B'), { value: `${once} [[B]]`, appended: true })

  assert.partialDeepStrictEqual(memories.get('user', 'user', 'source'), { tags: ['kept'], expiresAt })
  // 'Acme Corp' leads to the id of the entry stored above, while 'B' has no entry and keeps its
  // title as the target.
  const targets = memories.getGraph().edges.map(({ target, weight }) => ({ target, weight }))
  assert.deepEqual(targets, [
    { target: 'learned', weight: 0.6 },
    { target: 'user:user:acme-corp', weight: 1 },
    { target: 'B', weight: 1 },
  ])
  assert.ok(logged.every((line) => !line.includes('\n')))

  // Each round stores the text without a link, so that one is really added. A link by the client
  // replaces the writer 'test', but 'graph-edit' stays as it was.
  for (const [writer, after] of Object.entries({ test: 'external-agent:a\nb:link', 'graph-edit': 'graph-edit' })) {
    memories.set('user', 'user', 'source', 'text', { createdBy: writer })
    await link('Acme Corp')
    assert.equal(memories.get('user', 'user', 'source')?.createdBy, after)
  }
})

test('links to a title lead to its memory as soon as that is written', async (t) => {
  const { client, memories } = await createTestVault(t)
  // The link is stored before its page exists; the later write has to turn it into a resolved edge
  // without 'a' being written again.
  memories.set('user', 'user', 'a', 'See [[Later Page]].', { createdBy: 'test' })
  await client.call('vault.write', { title: 'Later Page', value: 'text' })
  const edges = [{ target: 'user:user:later-page', resolved: true }]
  assert.partialDeepStrictEqual(await client.call('vault.graph'), {
    nodes: [{ key: 'a' }, { key: 'later-page' }],
    edges,
  })
  // A scope without memories gives an empty graph, not an error.
  assert.deepEqual(await client.call('vault.graph', { scope: 'agent' }), { nodes: [], edges: [] })
})

test('a link never ends up in code, where it would be none', async (t) => {
  const { client, memories } = await createTestVault(t)
  // The text has a "Related:" line, but code follows it and the text ends with the closing fence.
  // The link has to go on a new line below the fence: joined to the fence, it would break the end
  // of the code block.
  memories.set('user', 'user', 'source', 'Related: none\n```\ncode\n```', { createdBy: 'test' })
  await client.call('vault.link', { ...source, targetTitle: 'A' })
  assert.equal(memories.get('user', 'user', 'source')?.value, 'Related: none\n```\ncode\n```\nRelated: [[A]]')
})

test('a search finds memories of all scopes, also beside a file that cannot be opened', async (t) => {
  const { client, memories, logged } = await createTestVault(t)
  const createdBy = 'test'
  // "Ann's " has 6 characters and 153 follow, so the emoji takes the 160th and 161st code units. A
  // cut after 160 would halve it; the expected snippet leaves it out whole.
  memories.set('agent', 'a1', 'long', `Ann's ${'x'.repeat(153)}😀 and more`, { createdBy })
  // More notes than the largest number of results, so that the cap can be seen.
  for (let number = 0; number < 60; number++)
    memories.set('user', 'user', `k${number}`, `note ${number}`, { createdBy })
  // A folder with the name of a database cannot be opened as one; the search has to log that and
  // go on with the rest.
  mkdirSync(join(memories.baseDir, 'agents', 'folder.db'))

  const search = async (params: object) => (await client.call('vault.search', params)) as VaultSearchHit[]
  // The apostrophes, the hyphen and the question mark must not be taken for query syntax.
  const [hit] = await search({ query: "what's Ann's e-mail?" })
  assert.partialDeepStrictEqual(hit, { id: 'agent:a1:long', title: 'long', snippet: `Ann's ${'x'.repeat(153)}…` })
  assert.ok(logged.some((line) => line.includes('search leaves out agent:folder')))

  // 500 is capped at 50, 2.5 is cut to 2 and 0.5 is raised to 1, while 0 and a text fall back to
  // the default of 8.
  const counts = [500, 2.5, 0.5, 0, 'many'].map(async (limit) => (await search({ query: 'note', limit })).length)
  assert.deepEqual(await Promise.all(counts), [50, 2, 1, 8, 8])
  assert.deepEqual(await search({ query: 'note', scope: 'agent' }), [])
  mkdirSync(join(memories.baseDir, 'global.db')) // the only one of its scope
  await assert.rejects(search({ query: 'note', scope: 'global' }), /can be opened/) // not "nothing found"
})

test('a read creates no files and leaves the memory folder only for nothing', async (t) => {
  const { client, memories, folder } = await createTestVault(t)
  writeFileSync(join(folder, 'chats.db'), '')
  // The first id tries to climb out of the memory folder and the second names no agent. Both are
  // answered with null, as for a missing entry.
  for (const scopeId of ['../../chats', 'mistyped']) {
    assert.equal(await client.call('vault.read', { scope: 'agent', scopeId, key: 'k' }), null)
  }
  // Opening a database for an unknown agent would have left this folder behind.
  assert.ok(!existsSync(join(memories.baseDir, 'agents')))
  // The key holds a colon, and the read below names the scope id 'x', yet the entry of 'user' is
  // found.
  memories.set('user', 'user', 'k:1', 'text', { createdBy: 'test' })
  assert.partialDeepStrictEqual(await client.call('vault.read', { scope: 'user', scopeId: 'x', key: 'k:1' }), {
    scopeId: 'user',
    value: 'text',
  })
})
