/*
 * Runs the note and memory tools against a test toolbox and checks the exact texts that an agent
 * would read. Each test makes its own toolbox, then calls tools by name through caller, so what
 * one test writes does not reach the next. Where a tool also changes something outside its answer,
 * the test looks there too: in the organisation's memories, the index file, the settings or the
 * playbook. Within a test the order matters, since later calls build on what earlier ones stored.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { toLocalDay } from '../../../local-day.ts'
import { createMemoryTools } from '../memories/memory-tools.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createNoteTools } from './note-tools.ts'

test('an agent finds what it remembered, and forgotten facts are gone from the shared memories too', async (t) => {
  const { caller, services, config } = await createTestToolbox(t)
  const call = caller(createNoteTools())
  // Reads the shared memories directly and not through a tool, to show that each fact also stands
  // there under the prefix remember:.
  const listFacts = () =>
    services.organisationMemories
      .getMemoryServiceForOrg(config.orgId)
      .list('agent', 'ann', { prefix: 'remember:' })
      .map(({ key, tags }) => [key, tags])
  const content = 'Bob meets at 10:30'
  assert.equal(
    await call('remember', { content, tags: 'work, ,bob' }),
    `Remembered in bob-meets-at-10-30.md: ${content}`,
  )
  // The added exclamation mark does not change the file name, so the second fact gets the ending
  // -2 instead of replacing the first.
  assert.match(await call('remember', { content: `${content}!` }), /bob-meets-at-10-30-2\.md/)
  // Nothing in this text can form a file name, so the note gets a general one.
  assert.match(await call('remember', { content: '!!!' }), /reference-memory\.md/)
  const today = toLocalDay(new Date())
  // The padded query in capitals still matches, and of two equal scores the newer note comes
  // first.
  assert.equal(
    await call('recall', { query: ' MEETS' }),
    `## Structured Memory
1. bob-meets-at-10-30-2.md | reference | ${today} | score: 6\n${content}!

2. bob-meets-at-10-30.md | reference | ${today} | score: 6\n${content}`,
  )
  // Whole questions and words in another order must find the fact too, not just its exact wording.
  assert.match(await call('recall', { query: 'when does Bob meet' }), /\n1\. bob-meets-at-10-30/)
  assert.match(await call('recall', { query: 'meets bob' }), /\n1\. bob-meets-at-10-30/)
  assert.equal(await call('recall', { query: '  ' }), 'No memories found matching your query.')

  // The list starts with the newest, so the first fact stands last. The blank tag between the
  // commas is dropped.
  assert.deepEqual(listFacts().at(-1), ['remember:bob-meets-at-10-30', ['remember', 'agent-tool', 'work', 'bob']])
  const missing = 'Error: Could not delete memory. The target was not found.'
  // In turn: a name without its ending, no name, the index and a file outside the notes. None may
  // be deleted, and all get the same answer.
  for (const memoryId of ['bob-meets-at-10-30', '', 'MEMORY.md', '../config.md']) {
    assert.equal(await call('forget', { memoryId }), missing, memoryId)
  }
  // The spaces are trimmed for the search, but the answer repeats the name as it was given.
  const memoryId = ' bob-meets-at-10-30.md '
  assert.equal(await call('forget', { memoryId }), `Structured memory ${memoryId} deleted.`)
  await call('delete_memory', { filename: 'bob-meets-at-10-30-2.md' })
  // One fact went by forget and the other by delete_memory, and both must take the shared copy
  // with them.
  assert.deepEqual(
    listFacts().map(([key]) => key),
    ['remember:reference-memory'],
  )
})

test('whoever forgets something is told which other memories still tell it', async (t) => {
  const { caller, services, config } = await createTestToolbox(t)
  const memories = services.organisationMemories.getMemoryServiceForOrg(config.orgId)
  const note = 'Roses And The Garage\n\nThe code for the garage is 8842-X. Roses are cut in March.'
  // Written by another hand and in another scope, so forget does not remove it but has to point it
  // out.
  memories.set('user', 'user', 'conversation:ann:1', note, { createdBy: 'distiller', tags: ['distill'] })
  const call = caller(createNoteTools())
  await call('remember', { content: 'Garage code: 8842-X' })
  // The words compared are Garage, code and 8842, since X is shorter than three characters. The
  // other memory holds all three.
  assert.match(await call('forget', { memoryId: 'garage-code-8842-x.md' }), /deleted\.\n.*"key":"conversation:ann:1"/)
})

test('a topic is a file of its own, never the index or one elsewhere', async (t) => {
  const { caller, agentDir } = await createTestToolbox(t)
  const call = caller(createNoteTools())
  const topic = { name: 'Roses', description: 'Red: all of them', type: 'project', content: 'Cut in March' }
  assert.equal(await call('save_memory', { ...topic, filename: 'roses.md' }), 'Saved memory topic roses.md.')
  await call('save_memory', { ...topic, filename: 'unlisted' })
  // The topic saved as "unlisted" lacks the ending .md and does not appear, though read_memory
  // still finds it below. The second line is the ledger of the agent's runs.
  const [newest, ofItsRuns, ...rest] = (await call('list_memory')).split('\n')
  assert.deepEqual([newest, rest], ['- roses.md | project | Red: all of them', []])
  assert.match(ofItsRuns!, /^- continuity-ledger\.md /)
  assert.match(await call('read_memory', { filename: 'roses.md' }), /^---\nname: Roses\n(.*\n)+Cut in March$/)
  assert.match(await call('read_memory', { filename: 'unlisted' }), /Cut in March/)
  // With its head the topic is longer than 20,000 characters, so one reading of 12,000 cannot hold
  // it.
  await call('save_memory', { ...topic, filename: 'long.md', content: `${'a'.repeat(20_000)}end` })
  assert.match(
    await call('read_memory', { filename: 'long.md' }),
    /a\n\[truncated\]\nRead on with skip 12000 of \d+\.$/,
  )
  // The second reading starts exactly where the first stopped: only the rest of the body is left,
  // down to its end.
  assert.match(await call('read_memory', { filename: 'long.md', skip: 12_000 }), /^a+end$/)

  // Taken before the refused calls and compared after them, to show that the index stayed as it
  // was.
  const index = readFileSync(join(agentDir, 'memory', 'MEMORY.md'), 'utf8')
  // "memory.MD" is refused as well, so other capitals do not open a way to the index.
  for (const filename of ['MEMORY.md', 'memory.MD', '../config.json', '.hidden', '']) {
    assert.match(await call('save_memory', { ...topic, filename }), /^Error: .*cannot name a memory topic/, filename)
    assert.match(await call('delete_memory', { filename }), /^Error: /, filename)
  }
  assert.equal(readFileSync(join(agentDir, 'memory', 'MEMORY.md'), 'utf8'), index)
  assert.equal(await call('read_memory', { filename: '../config.json' }), 'Error: Memory "../config.json" not found')
  assert.equal(await call('delete_memory', { filename: 'never.md' }), 'Error: Memory "never.md" not found')
})

test('an agent sets its goal and adds what it has learned to its playbook', async (t) => {
  const { caller, config, getSetting } = await createTestToolbox(t)
  const call = caller(createNoteTools())
  assert.equal(await call('set_goal', { goal: 'Roses' }), 'Goal updated: Roses')
  const tooLong = 'Error: The goal is too long (max 10000 characters)'
  // One character above the limit. The next check shows that the earlier goal still stands.
  assert.equal(await call('set_goal', { goal: 'x'.repeat(10_001) }), tooLong)
  assert.equal(config.goal, 'Roses')
  const { playbook } = getSetting().parts.stores
  playbook.changePlaybookText(() => 'Earlier')
  const lesson = { what_worked: 'Rain', what_failed: 'Snow', adjustment: 'Wait' }
  // The same lesson twice must be added twice, behind what stood there before.
  for (let time = 0; time < 2; time++) {
    assert.equal(await call('reflect', lesson), 'Reflection recorded in playbook.')
  }
  // Each block ends with a line break and the next starts with one, which leaves a blank line
  // between them.
  const block = `### Reflection: ${new Date().toISOString().slice(0, 10)}\n**Worked:** Rain\n**Failed:** Snow\n**Adjustment:** Wait\n`
  assert.equal(playbook.readPlaybookText(), `Earlier\n${block}\n${block}`)
})

test('an agent reaches the shared memories of its own places only', async (t) => {
  // With the section empty and the department set, the refusal below names a department but no
  // section.
  const { caller } = await createTestToolbox(t, { config: { sectionId: '', departmentId: 'garden' } })
  const call = caller(createMemoryTools())
  const inGarden = { scope: 'department', scopeId: 'garden' }
  // 7 and 243 characters make 250, which is 50 more than memory_list shows.
  const value = `tulips ${'x'.repeat(243)}`
  const written = JSON.parse(await call('memory_write', { ...inGarden, key: 'plan/a', value, tags: ' spring,, red' }))
  assert.partialDeepStrictEqual(written, { key: 'plan/a', ...inGarden })
  assert.partialDeepStrictEqual(JSON.parse(await call('memory_read', { ...inGarden, key: 'plan/a' })), {
    value,
    createdBy: 'ann',
    tags: ['agent-tool', 'spring', 'red'],
  })
  assert.equal(await call('memory_read', { ...inGarden, key: 'plan/b' }), 'Not found')
  // The limit of 0.5 is rounded up to 1, so the entry still appears.
  assert.deepEqual(JSON.parse(await call('memory_list', { ...inGarden, prefix: 'plan/', limit: 0.5 })), [
    { key: 'plan/a', value: `${value.slice(0, 200)}...`, ...inGarden },
  ])
  const own = { scope: 'agent', scopeId: 'ann' }
  await call('memory_write', { ...own, key: 'fair', value: 'May' })
  // Entries of the ledger are held back from a plain list. The next line finds one by asking for
  // its prefix.
  assert.deepEqual(JSON.parse(await call('memory_list', own)), [{ key: 'fair', value: 'May', ...own }])
  assert.equal(JSON.parse(await call('memory_list', { ...own, prefix: 'continuity-ledger:' })).length, 1)
  // The first two places are incomplete, so the search covers all that ann may read. The third
  // names the garden in full.
  for (const place of [{}, { scope: 'user' }, inGarden]) {
    const [hit] = JSON.parse(await call('memory_search', { query: "Which tulips, what's new?", ...place }))
    assert.equal(hit?.key, 'plan/a', JSON.stringify(place))
  }
  const refused = { scope: 'user', scopeId: 'bob' }
  const refusal =
    'Error: Access denied: you cannot access scope user:bob. Yours are user:user, agent:ann, global:global, department:garden.'
  // The refusal comes before the other parameters are used, so one set of them serves all four
  // tools.
  for (const tool of ['memory_read', 'memory_write', 'memory_search', 'memory_list'] as const) {
    assert.equal(await call(tool, { ...refused, key: 'a', value: 'b', query: 'c' }), refusal, tool)
  }
})
