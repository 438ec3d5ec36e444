/*
 * Pins down how a search weighs words against meaning, and what it does when the model is missing,
 * slow or overtaken by changes in the file. Instead of a model, most tests that need meaning use
 * `embedAngles`, which turns a number in the text into a direction, so scores can be worked out by
 * hand. Embedding runs after a write, which is why `backgroundWork` is awaited before searching by
 * meaning.
 */
import assert from 'node:assert/strict'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { EmbeddingModelMissing } from './embedding/embedding-function.ts'
import { backgroundWork, createTestMemories } from './memory-fixture.ts'

const inUser = { scope: 'user', scopeId: 'user' } as const
const by = { createdBy: 'test' }

/** Texts that name an angle lie that many degrees from the query. */
async function embedAngles(text: string): Promise<number[]> {
  // The first number in the text counts. A text without one, such as the query cat, lies at 0
  // degrees, so a memory's number is its angle to the query.
  const angle = (Number(/\d+/.exec(text)?.[0] ?? 0) * Math.PI) / 180
  return [Math.cos(angle), Math.sin(angle), 0]
}

async function remember(t: Parameters<typeof createTestMemories>[0], values: Record<string, string>) {
  const memories = createTestMemories(t, embedAngles)
  for (const [key, value] of Object.entries(values)) memories.service.set('user', 'user', key, value, by)
  await backgroundWork()
  return memories
}

test('words and meaning add up, and what is less than alike is left out', async (t) => {
  const { service } = await remember(t, {
    both: 'cat at 45',
    meaning: 'dog at 45',
    nearer: 'dog at 10',
    words: 'cat at 90',
    alike: 'dog at 72',
    unlike: 'dog at 73',
  })
  const found = await service.search('cat', { ...inUser, semantic: true })
  const scores = found.map(({ entry, rank }) => [entry.key, Number((-rank).toFixed(2))])
  // Ranks are negative with the best lowest, hence the sign. Nearer gets 0.7 × cos 10° = 0.69 by
  // meaning alone. Alike and unlike stand on either side of the cut: cos 72° is 0.31 and gives
  // 0.22, while cos 73° is 0.29 and is left out.
  assert.deepEqual(scores, [
    ['both', 0.79], // 0.3 for the best hit by words, 0.7 × 0.71 for its meaning
    ['nearer', 0.69],
    ['meaning', 0.49],
    ['words', 0.3],
    ['alike', 0.22],
  ])
  const best = await service.search('cat', { ...inUser, semantic: true, limit: 2 })
  assert.deepEqual(
    best.map(({ entry }) => entry.key),
    ['both', 'nearer'],
  )
})

test('what shares only "the" with a question does not push out what is meant', async (t) => {
  const { service } = await remember(t, {
    house: 'the house at 90',
    vet: 'Dr Lind treats our cat at 66',
    café: 'Café at 90',
  })
  const find = async (query: string) => {
    const found = await service.search(query, { ...inUser, semantic: true })
    return found.map(({ entry, rank }) => [entry.key, Number((-rank).toFixed(2))])
  }
  // The vet shares no word with the question and scores 0.7 × cos 66° = 0.28. The house shares one
  // word of seven, 0.3 / 7 = 0.04. By the same measure café gets 0.3 / 2 = 0.15 below.
  assert.deepEqual(await find("what's the name of my pet healer?"), [
    ['vet', 0.28],
    ['house', 0.04], // one of seven words
  ])
  assert.deepEqual((await find('any cafe'))[1], ['café', 0.15]) // found without its accent too
})

test('a search by meaning keeps up with what is written, tagged, deleted and written by others', async (t) => {
  const { service } = await remember(t, { one: 'dog at 10', two: 'dog at 20', three: 'dog at 30' })
  const find = async (tags?: string[]) => {
    const found = await service.search('cat', { ...inUser, semantic: true, tags })
    return found.map(({ entry }) => entry.key)
  }
  assert.deepEqual(await find(), ['one', 'two', 'three'])
  service.delete('user', 'user', 'one')
  service.set('user', 'user', 'three', 'dog at 5', by)
  service.addTag('user', 'user', 'two', 'archived')
  await backgroundWork()
  assert.deepEqual(await find(), ['three'])
  assert.deepEqual(await find(['archived']), ['two'])

  // A second connection changes the file without the service being told. Vectors kept in memory
  // without a look at the file would still bring up three.
  const otherProcess = new DatabaseSync(service.resolvePath('user', 'user'))
  otherProcess.exec("DELETE FROM memories WHERE key = 'three'")
  otherProcess.close()
  assert.deepEqual(await find(), [])
})

test('without a model any text still finds by its words', async (t) => {
  // Two ways to have no model: no function at all, or one that rejects each time. Both must fall
  // back to words with the same results.
  const missing = () => Promise.reject(new EmbeddingModelMissing('fetch failed'))
  for (const embedFn of [undefined, missing]) {
    const { service } = createTestMemories(t, embedFn)
    service.set('user', 'user', 'ann', "Ann's e-mail is ann@example.com 🎉", by)
    // The numbers are the hits expected. Plain questions have to survive quotes, brackets,
    // operators and a NUL that full-text syntax would stumble over, and an article of 700,000
    // characters. Texts without a word to look for give nothing instead of an error.
    const queries = {
      "what's Ann's e-mail?": 1,
      "where does the example's owner live?": 1,
      'Which address does Ann have': 1,
      'Ann AND (': 1,
      '"Ann': 1,
      'key: NEAR/2 ann*': 1,
      'Ann\0': 1,
      ['ann has a dog '.repeat(50_000)]: 1, // a pasted article
      '🎉 party': 0,
      '" "': 0,
      '': 0,
      '???': 0,
    }
    for (const [query, hits] of Object.entries(queries)) {
      const found = await service.search(query, { ...inUser, semantic: true })
      assert.equal(found.length, hits, query)
    }
    // Without `semantic` the query is taken as full-text syntax, so the same text that found Ann
    // above is an error here. It is thrown at once, not through a promise.
    assert.throws(() => service.search('Ann AND (', inUser), /syntax error/)

    service.getDb('user', 'user').exec('DROP TABLE memories_fts')
    await assert.rejects(service.search('Ann', { ...inUser, semantic: true }), /memories_fts/) // not "nothing found"
  }
})

test('what the user has said is found beside however many runs of an agent', async (t) => {
  for (const embedFn of [undefined, embedAngles]) {
    const { service } = createTestMemories(t, embedFn)
    service.set('user', 'user', 'rivals', 'Their competitors are Gardena and Wolf', by)
    for (let run = 1; run <= 30; run++) {
      service.set('agent', 'ann', `research-ledger:${run}`, 'Task: report on our competitors', by)
    }
    await backgroundWork()
    const scopes = [inUser, { scope: 'agent', scopeId: 'ann' } as const]
    const find = async (query: string, accessibleScopes = scopes, limit = 8) => {
      const found = await service.search(query, { accessibleScopes, semantic: true, limit })
      return found.map(({ entry }) => entry.key.replace(/:.*/, ''))
    }
    const keys = await find('report on our competitors')
    // No value here holds a number, so all are alike in meaning, and the runs match more words
    // than rivals does. Still, the runs get two places of eight beside the user's memory, and with
    // a limit of 1 the user's comes first. Alone, as below, they may fill all eight.
    assert.deepEqual(keys.sort(), ['research-ledger', 'research-ledger', 'rivals'])
    assert.deepEqual(await find('report on our competitors', scopes, 1), ['rivals'])
    assert.equal((await find('report on our competitors', scopes.slice(1))).length, 8)
  }
})

test('words are found within sentences of scripts that put no spaces between them', async (t) => {
  const { service } = createTestMemories(t)
  const values = { tea: '用户喜欢喝绿茶', dog: '我的狗叫小白，用户很爱它', home: 'ผู้ใช้อยู่ที่เชียงใหม่' }
  for (const [key, value] of Object.entries(values)) service.set('user', 'user', key, value, by)
  // The question about the dog's name finds dog first, and tea too because both speak of the user.
  // In the last query the word that matters follows 350 characters of repeated text, so cutting
  // long queries short would lose it.
  const queries = {
    绿茶: ['tea'],
    '用户的狗叫什么名字？': ['dog', 'tea'],
    'เชียงใหม่, weather': ['home'],
    咖啡: [],
    [`${'请写一篇文章，'.repeat(50)}从绿茶开始(第1章)`]: ['tea'],
  }
  for (const [query, keys] of Object.entries(queries)) {
    const found = await service.search(query, { ...inUser, semantic: true, limit: 2 })
    const foundKeys = found.map(({ entry }) => entry.key)
    assert.deepEqual(foundKeys, keys, query)
  }
  // Here the quoted text must be held as a whole; dog shares its first word and is still not
  // found.
  const holdingAll = service.ftsSearch('"用户喜欢喝绿茶"', inUser).map(({ entry }) => entry.key)
  assert.deepEqual(holdingAll, ['tea'], 'to forget one says nothing of the others about the user')
})

test('of two memories that are found alike, the newer comes first', (t) => {
  const { service, clock } = createTestMemories(t)
  for (const city of ['Paris', 'Lyon']) {
    // Both sentences match equally well, so the time of writing decides. Without the step both
    // would carry the same time.
    clock.now++
    service.set('user', 'user', city, `Ann lives in ${city}`, by)
  }
  const keys = service.search('lives', inUser).map(({ entry }) => entry.key)
  assert.deepEqual(keys, ['Lyon', 'Paris'])
})

test('a model that is still being fetched holds up the first search only, and not for long', async (t) => {
  // Each call for an embedding replaces `arrive` with its own resolver, so the test decides when
  // the latest vector comes.
  let arrive = (_vector: number[]) => {}
  const { service } = createTestMemories(t, () => new Promise((resolve) => (arrive = resolve)))
  service.set('user', 'user', 'pet', 'a dog', by)
  const search = () => service.search('dog', { ...inUser, semantic: true })
  // From here time moves by `tick` alone. The first search gives up on the model after three
  // seconds and answers by words; the second has to answer without any tick, or it would hang.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const first = search()
  t.mock.timers.tick(3_000)
  assert.equal((await first).length, 1)
  assert.equal((await search()).length, 1)
  arrive([1])
  await backgroundWork()
  const later = search()
  arrive([1])
  // 0.3 is the full share for words, with nothing added for meaning.
  assert.equal((await later)[0]?.rank, -0.3) // weighed against its meaning
})
