/*
 * Checks the two memory tools on real stores in a test folder: a write is kept as a note and as a
 * fact, and a read joins notes with the pages of the user's memories. The pages have a root of
 * their own and are filled directly through their service, since the write tool does not reach
 * them. All steps add to the same stores, so later results depend on earlier writes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MemorySync, OrganisationMemories } from '../../memory/index.ts'
import { ChatMemory } from '../chat-memory.ts'
import { createMemoryTools } from './memory-tools.ts'
import { createTestDevice } from './tools-fixture.ts'

test('what is saved is found again as a note, and known as a fact of the user', async (t) => {
  const { homeFolder } = createTestDevice(t)
  const common = { now: Date.now, log: () => {} }
  const accounts = { getAccountTarvioPath: (...segments: string[]) => [homeFolder, ...segments].join('/') }
  const memory = new ChatMemory({ accounts, memorySync: new MemorySync(common), ...common })
  const pageFolder = { getAccountTarvioRoot: () => `${homeFolder}/pages` }
  const pages = new OrganisationMemories({ accounts: pageFolder, ...common })
  t.after(() => {
    memory.close()
    pages.close()
  })
  const { memory_read, memory_write } = createMemoryTools(memory, pages)

  assert.deepEqual(await memory_read({ query: '  ' }), { entries: [], message: 'Missing memory query.' })
  const nothing = { query: 'tea', entries: [], message: 'No matching memories found.' }
  assert.deepEqual(await memory_read({ query: 'tea' }), nothing)
  assert.partialDeepStrictEqual(await memory_write({ key: 'Drink' }), { saved: false })

  const first = await memory_write({ key: ' Drink ', content: 'Likes tea' })
  assert.partialDeepStrictEqual(first, { saved: true, entry: { key: 'Drink', filename: 'drink.md' } })
  // The same key again: the notes keep both texts under different file names, while the fact is
  // replaced.
  const second = await memory_write({ key: 'Drink', content: 'Likes green tea' })
  assert.partialDeepStrictEqual(second, { entry: { source: 'structured', filename: 'drink-2.md' } })
  const { entries } = await memory_read({ query: 'TEA' })
  assert.equal(entries.length, 2)
  assert.match(entries[0]!.createdAt, /^\w{3} \w{3} \d\d \d{4} /)
  await memory_write({ key: 'Book', content: 'x'.repeat(100_000) })
  // Newest first, with a long fact cut at 4,000 characters. `Likes tea` is gone.
  assert.deepEqual(memory.listNewestFacts(), [`${'x'.repeat(4_000)} [truncated]`, 'Likes green tea'])

  for (const day of Array(30).keys()) await memory_write({ key: `Day ${day}`, content: `Walked for ${day} minutes` })
  assert.equal(memory.listNewestFacts().at(-1), 'Likes green tea')

  pages.memoryService.set('user', 'user', 'Project Atlas', 'Ends in March', { createdBy: 'user' })
  assert.partialDeepStrictEqual((await memory_read({ query: 'atlas' })).entries, [{ content: 'Ends in March' }])

  // 8 + 1,200 + 11 = 1,219 characters. Five of them take 6,095 of the 7,000 there is room for,
  // which leaves 905: too little for a sixth. Notes six and seven therefore come as excerpts, and
  // the page, which is last, is cut to what remains.
  const recipe = `Goulash\n${'Stir. '.repeat(200)}Then serve.`
  for (const number of [1, 2, 3, 4, 5, 6, 7]) await memory_write({ key: `Recipe ${number}`, content: recipe })
  pages.memoryService.set('user', 'user', 'Goulash', recipe, { createdBy: 'user' })
  const lengths = (await memory_read({ query: 'goulash' })).entries.map(({ content }) => content.length)
  assert.deepEqual(
    lengths.map((length) => length === recipe.length),
    [true, true, true, true, true, false, false, false],
  )
})
