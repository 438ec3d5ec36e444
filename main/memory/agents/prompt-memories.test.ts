/*
 * Checks what an agent is told from memory before it works, and what is put into memory from a
 * delivery thread. The first tests search the shared memories by task and role and compare the
 * text meant for the prompt. Those about the garden share a helper that stores notes of a chosen
 * length and age, then asks for them as a chat reply would. The last one needs no store, since it
 * looks only at the record that is built.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { toLocalDay } from '../../local-day.ts'
import { backgroundWork } from '../memory-fixture.ts'
import { createTestAgent } from './agent-fixture.ts'
import { rememberDeliveryMessage } from './delivery-memory.ts'
import { retrieveUserMemory } from './user-memory-retriever.ts'
import { buildMemoryRules, searchWikiMemory } from './wiki-memory.ts'

const agent = { id: 'ann-1', name: 'Ann', role: 'run every task' }
const by = { createdBy: 'test' }

test('an agent is given the memories that match its task or what it is', (t) => {
  const { service, clock } = createTestAgent(t)
  // Without its leading space the value has 901 characters: 899 x's, a space and a y. The expected
  // text ends right after the x's, so no space is left before the mark that it was cut.
  service.set('user', 'user', 'taxes', ` ${'x'.repeat(899)} y`, { ...by, tags: ['money', 'home'] })
  service.set('department', 'sales', 'follow-up', 'Call on Mondays', by)
  // This matches the search for taxes as well, but belongs to another agent. The exact comparison
  // below fails if it gets in.
  service.set('agent', 'bob', 'taxes', 'of another agent', by)
  service.set('global', 'global', 'погода', 'дождь', by)
  // The prompt tells of earlier runs elsewhere.
  service.set('agent', 'ann-1', 'continuity-ledger:1', 'taxes', { ...by, tags: ['continuity-ledger', 'run-history'] })
  const search = (text: string, role = '') => searchWikiMemory(service, { ...agent, role, departmentId: 'sales' }, text)
  assert.equal(
    search('Taxes and TAXES'),
    `## Relevant Wiki Memory
These memories come from Tarvio's shared wiki/vault. Treat them as persistent context, but verify stale operational facts when needed.

### user:user:taxes date=${toLocalDay(new Date(clock.now))} tags=money,home
${'x'.repeat(899)}...[truncated]`,
  )
  // The task is empty here, so only the role can lead to the memory. Its comma and its NOT in
  // capitals must not get in the way of the match.
  assert.match(search('', 'does the follow-up, NOT more'), /### department:sales:follow-up date=\S+\nCall on Mondays$/)
  // Words outside the Latin alphabet must be found too, even with a question mark attached.
  assert.match(search('какая погода?'), /дождь/)
  assert.equal(searchWikiMemory(service, agent, 'taxes', undefined, ['taxes']), '', 'the prompt tells of it already')
  assert.equal(searchWikiMemory(service, agent, 'taxes', undefined, [], search('taxes')), '', 'as do the instructions')
  // The task goes on for 4,000 characters of single letters and hyphens, and the one useful word
  // must still count.
  assert.match(search(`taxes ${'a-'.repeat(2_000)}`), /taxes/)
  // Short, common words and a two-letter name must not bring up anything.
  assert.equal(searchWikiMemory(service, { ...agent, name: 'Al' }, 'you and I'), '')
  // A key of 9,000 characters and 5,000 tags must not swell the prompt: the value is short, so the
  // heading has to be cut as well.
  service.set('user', 'user', 'k'.repeat(9_000), 'swans', { ...by, tags: Array(5_000).fill('bird') })
  assert.ok(search('swans').length < 1_000)
})

test('the rules for memories name only tools that the agent has', () => {
  // The s flag lets the dot run over line breaks, as the two tool names may stand in different
  // lines.
  assert.match(buildMemoryRules(['remember', 'recall']), /with recall when.*call remember\./s)
  assert.match(buildMemoryRules(['memory_search', 'memory_write']), /memory_search when.*call memory_write\./s)
})

const DAY_MS = 86_400_000
/** An agent that is asked about the garden. */
function createGardener(t: TestContext) {
  const { service, clock, logged } = createTestAgent(t)
  // The clock is set back while the note is stored and then restored, so the note carries an
  // earlier date while the search still runs at the present one.
  const remember = (key: string, length: number, daysAgo = 0) => {
    const now = clock.now
    clock.now -= daysAgo * DAY_MS
    service.set('user', 'user', key, 'garden '.padEnd(length, 'x'), { ...by, tags: ['distill'] })
    clock.now = now
  }
  // The message has a line break in it on purpose: the log line is expected to show it as a single
  // line.
  const options = {
    userMessage: 'How is the garden\nthese days?',
    isUserChatReply: true,
    agentId: 'ann-1',
    agentConfig: agent,
    memoryService: service,
    env: {},
    log: (line: string) => logged.push(line),
  }
  const retrieve = async (more: object = {}) => {
    const { block, metrics } = await retrieveUserMemory({ ...options, ...more })
    return { block, ...metrics }
  }
  return { service, logged, remember, retrieve }
}

test('an agent that answers its user is reminded of what they spoke about before', async (t) => {
  const { service, logged, remember, retrieve } = createGardener(t)
  assert.partialDeepStrictEqual(await retrieve(), { block: '', count: 0, tokens: 0 })
  // Each case changes one thing in a request that would otherwise pass. In the last, 23 characters
  // come down to 19 without the outer spaces, which is too short.
  const gates: [more: object, reason: string][] = [
    [{ env: { TARVIO_MEMORY_RETRIEVAL_ENABLED: 'false' } }, 'skip-env'],
    [{ isUserChatReply: false }, 'skip-not-user-chat'],
    [{ agentConfig: { ...agent, retrieveUserMemory: false } }, 'skip-opt-out'],
    [{ userMessage: `  ${'x'.repeat(19)}  ` }, 'skip-short'],
  ]
  for (const [more, reason] of gates) {
    assert.deepEqual((await retrieve(more)).gateResult, { ok: false, reason })
    assert.equal(logged.at(-1), `retriever: gate=${reason} agent=ann-1`)
  }

  // Both notes have the same words and length and differ only in key and age. The older is stored
  // first, so the expected order can't come from the order of storing.
  remember('old', 400, 60)
  remember('new', 400, 1)
  const { ids, block } = await retrieve()
  assert.deepEqual(ids, ['new', 'old'])
  assert.match(
    block,
    /^## Prior context from this user\n.*\n\n### new \(\S+\)\ngarden x+\n\n### old \(\S+\)\ngarden x+$/,
  )
  assert.match(logged.at(-1)!, /gate=pass agent=ann-1 q="How is the garden these days\?" count=2 .*ids=\[new,old\]$/)
  // The recall is counted in the background, so the test waits for that before it reads the count.
  await backgroundWork()
  assert.equal(service.getRecallSignals('user', 'user', 'new')?.recall_count, 2)
})

/**
 * The lengths are in order of rank. In the first case 3,000 and 3,500 make 6,500, more than the
 * 6,000 to which the last case is cut, while 3,000 and 400 fit.
 */
const budgets: [rule: string, lengths: number[], kept: number[]][] = [
  ['one that no longer fits is passed over', [3_000, 3_500, 400], [3_000, 400]],
  ['five at most', [100, 100, 100, 100, 100, 100, 100], [100, 100, 100, 100, 100]],
  ['the best is cut rather than left out', [8_000, 100], [6_000]],
]
for (const [rule, lengths, kept] of budgets) {
  test(`of the notes, as many are given as fit: ${rule}`, async (t) => {
    const { remember, retrieve } = createGardener(t)
    // Each note is 300 days older than the one before, which makes the rank follow the index.
    for (const [index, length] of lengths.entries()) remember(`note ${index}`, length, index * 300)
    // Splitting at the headings leaves the bare notes; the first piece is the introduction and is
    // dropped.
    const notes = (await retrieve()).block.split(/\n*### note \d .*\n/).slice(1)
    assert.deepEqual(
      notes.map(({ length }) => length),
      kept,
    )
  })
}

test('what the user writes in a delivery thread is remembered with what it is about', () => {
  // Without its spaces the content has 19 characters, one short of the 20 that are remembered
  // further down.
  const message = { deliveryId: 'd1', agentId: 'ann-1', agentName: 'Ann', content: ` ${'x'.repeat(19)} `, timestamp: 0 }
  assert.equal(rememberDeliveryMessage(message), null)
  const content = 'Send it by gmail, not by whatsApp'
  assert.deepEqual(rememberDeliveryMessage({ ...message, content }), {
    key: 'delivery:ann-1:d1',
    value: `User delivery message for Ann.
Time: 1970-01-01T00:00:00.000Z

Related: [[Gmail]], [[whatsApp]]

${content}`,
    tags: ['delivery', 'user-message', 'agent:ann-1'],
  })
  // A thread and a parent turn the message into a reply, which changes the first line, adds two
  // more and swaps the second tag.
  const reply = rememberDeliveryMessage({ ...message, content: 'y'.repeat(20), threadId: 't', parentDeliveryId: 'd0' })
  const lines = [
    'User reply in delivery thread for Ann.',
    'Time: 1970-01-01T00:00:00.000Z',
    'Thread: t',
    'Parent delivery: d0',
  ]
  assert.equal(reply?.value, [...lines, '', 'y'.repeat(20)].join('\n'))
  assert.equal(reply.tags[1], 'user-reply')
})
