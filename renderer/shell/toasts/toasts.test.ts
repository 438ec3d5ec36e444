/*
 * Tests the update offer, the agent outcomes and the texts made of an agent's output. Both stores
 * get a real bridge over a fake page link, into which the tests push messages. Time is set by
 * hand: the offer reads a variable, the outcomes a mocked clock.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { FakePageLink } from '../../../test/fakes/page-link.ts'
import { createTarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { outcomeLabel, summarize } from './agent-outcome-texts.ts'
import { createAgentOutcomes } from './agent-outcomes.ts'
import { createUpdateOffer } from './update-offer.ts'

test('a downloaded update is offered, but not in the first minute', async () => {
  const link = new FakePageLink()
  let time = 0
  const offer = createUpdateOffer({ bridge: createTarvioBridge(link).update, now: () => time })
  const downloadAt = (seconds: number, version: unknown) => {
    time = seconds * 1_000
    link.push('update:downloaded', { version })
    return offer.getState().version
  }
  // The offer is created at 0 s, so its default grace ends at 60 s: 59 is too early, 61 counts.
  // The 7 is no string and leaves '2.0' in place.
  assert.deepEqual([downloadAt(59, '2.0'), downloadAt(61, '2.0'), downloadAt(62, 7)], [null, '2.0', '2.0'])
  offer.getState().dismiss()
  assert.deepEqual([offer.getState().version, downloadAt(70, '2.1')], [null, '2.1'])

  link.answer('update:install-now', () => ({ ok: false, reason: 'The disk is full' }))
  // Not awaited yet: installing is set before the first await, and can be seen only until the
  // refusal arrives.
  const installing = offer.getState().install()
  assert.equal(offer.getState().installing, true)
  await installing
  assert.partialDeepStrictEqual(offer.getState(), { version: null, installing: false })
})

test('agents that have ended their work are named for a while, one after the other', (t) => {
  mock.timers.enable({ apis: ['Date', 'setTimeout'] })
  t.after(() => mock.timers.reset())
  const link = new FakePageLink()
  const store = createAgentOutcomes({ bridge: createTarvioBridge(link), now: Date.now })
  const tell = (...runs: [at?: number, status?: string, source?: string, agentStatus?: string][]) =>
    link.push(
      'tarvio:agent-status-update',
      runs.map(([lastRunFinishedAt, lastRunStatus, lastRunSource, status = 'idle'], id) => {
        const run = { lastRunFinishedAt, lastRunStatus, lastRunSource, lastOutput: 'Three tulips.' }
        const blockedReason = lastRunStatus === 'blocked' ? 'No tokens are left.' : undefined
        return { id: `${id}`, name: `Agent ${id}`, status, ...run, blockedReason }
      }),
    )
  const named = () => store.getState().outcomes.map(({ agentName, hasFailed }) => `${agentName} ${hasFailed}`)
  // The first message only records when each agent last finished, so even a completed run is not
  // news.
  tell([], [1, 'completed'], [1, 'completed'], [], [])
  // Agent 2 has the same finishing time as before, agent 3 is blocked but not paused, and agent 4
  // completed a run from a quiet source: none of them is named.
  tell(
    [2, 'completed'],
    [2, 'blocked', 'direct', 'paused'],
    [1, 'completed'],
    [2, 'blocked'],
    [2, 'completed', 'review_request'],
  )
  assert.deepEqual(named(), ['Agent 0 false', 'Agent 1 true'])
  assert.equal(store.getState().outcomes[1]?.output, 'No tokens are left.')
  // A failure is told even from a quiet source. Agent 0 replaces its earlier outcome and moves to
  // the end.
  tell([3, 'failed', 'review_request'], [2, 'failed'])
  assert.deepEqual(named(), ['Agent 1 true', 'Agent 0 true'])
  mock.timers.tick(8_000)
  assert.deepEqual(named(), ['Agent 0 true'])
  // Both outcomes date from 0, but the second stays 500 ms longer than the first.
  mock.timers.tick(500)
  assert.deepEqual(named(), [])
})

/**
 * 200 characters without a sentence end. The cut at 150 ends in a space, which is trimmed, hence
 * the 149 below.
 */
const long = 'word '.repeat(40)
const outputs = [
  {
    output: 'Report sent. It has two pages. More later.',
    label: 'Report sent',
    summary: 'Report sent. It has two pages.',
  },
  { output: 'Ok. ', label: 'Done', summary: 'Ok.' },
  { output: 'Sold for $2.35. Good.', label: 'Sold for $2.35', summary: 'Sold for $2.35. Good.' },
  {
    output: `All of it went well today. ${long}`,
    label: 'All of it went well today',
    summary: 'All of it went well today.',
  },
  { output: long, label: 'Done', summary: `${long.slice(0, 149)}...` },
]
for (const { output, label, summary } of outputs) {
  test(`an output of ${output.length} characters is told as "${label}"`, () => {
    assert.equal(outcomeLabel({ hasFailed: false, output }), label)
    assert.equal(summarize(output, 150), summary)
  })
}
