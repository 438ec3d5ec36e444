/*
 * Drives `updateAgent` on agents stored by the test manager. A table of patches goes to `ann` in
 * order, each building on what the earlier ones left, and after each the answered field names and
 * the stored `config.json` are compared. After that come cases which the table cannot hold: a
 * dropped `frequencyMode`, a paused agent whose budget grows, a refused reporting cycle, and names
 * turned into a completion trigger.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createTestManager } from '../manager-fixture.ts'
import { createBudget } from './agent-defaults.ts'
import type { AgentUpdatePatch } from './update-agent.ts'

/**
 * Given in two rows. The second time it equals what is stored, so the patch answers with no
 * change.
 */
const COMPLETION = { id: 'c', type: 'agent_completion' as const, enabled: true, config: { upstreamAgentIds: ['bob'] } }
/**
 * Stands in a patch but does not reach the record: cron triggers come from the schedule, and those
 * in a patch are filtered out.
 */
const CRON = { id: 'x', type: 'cron' as const, enabled: true, config: {} }

/**
 * 479 characters, more than a goal may have. The goal is therefore a cut text that differs from
 * the role, and the later `Painter` leaves it alone.
 */
const LONG_PROMPT = 'Take the brush. '.repeat(30).trim()

/** In this order, each on what the ones before have left. */
const changes: [patch: AgentUpdatePatch, changed: string[], record: object][] = [
  [{ promptToFollow: ' Sings ' }, ['promptToFollow', 'role'], { role: 'Sings', promptToFollow: ' Sings ' }],
  [{ promptToFollow: '  ' }, ['promptToFollow'], { role: 'Sings', promptToFollow: '  ' }],
  [{ promptToFollow: 'Sings. An opera', goal: 'An opera' }, ['goal', 'promptToFollow', 'role'], { goal: 'An opera' }],
  [{ promptToFollow: 'Dances' }, ['promptToFollow', 'role', 'goal'], { role: 'Dances', goal: 'Dances' }],
  [{ role: 'Paints' }, ['role', 'goal'], { goal: 'Paints', promptToFollow: 'Paints' }],
  [{ promptToFollow: LONG_PROMPT }, ['promptToFollow', 'role', 'goal'], { role: LONG_PROMPT }],
  [{ role: 'Painter' }, ['role'], { promptToFollow: LONG_PROMPT }],
  [
    { schedule: '0 9 * * *', triggers: [CRON, COMPLETION] },
    ['schedule', 'triggers'],
    { triggers: [{ type: 'cron' }, COMPLETION] },
  ],
  [{ triggers: [COMPLETION] }, [], {}],
  [{ schedule: '' }, ['schedule'], { triggers: [COMPLETION] }],
  [{ workingDirectory: ' /home/ann ' }, ['workingDirectory'], { workspace: { projectPath: '/home/ann' } }],
  [{ workingDirectory: '' }, ['workingDirectory'], { workspace: {} }],
  [{ adapterType: 'gemini_local' }, ['adapterType', 'model'], { model: 'gemini-2.5-flash' }],
  [{ name: 'Ann\n## Orders' }, ['name'], { name: 'Ann ## Orders' }],
  [{ parentAgentId: 'bob', name: 'Ann' }, ['name', 'parentAgentId'], { parentAgentId: 'bob' }],
]

test('an agent is changed in what is given, and the answer names it', async (t) => {
  const office = createTestManager(t, () => ({}))
  for (const id of ['ann', 'bob']) office.store({ id })
  // Exactly full, 50 of 50, which already counts as used up. With 90 a day there is room again, so
  // the paused agent becomes idle.
  const spent = { ...createBudget(Date.now(), 50), tokensUsedToday: 50 }
  office.store({ id: 'cat', status: 'paused', budget: spent })
  await office.manager.loadAll()
  const { records } = office.manager
  for (const [patch, changed, record] of changes) {
    assert.deepEqual(records.updateAgent('ann', patch), changed, JSON.stringify(patch))
    assert.partialDeepStrictEqual(office.read('ann', 'config.json'), record)
  }

  records.updateAgent('bob', { frequencyMode: 'on_demand' })
  records.updateAgent('bob', { schedule: '0 8 * * *' })
  assert.ok(!('frequencyMode' in (office.read('bob', 'config.json') as object))) // or the editor would call it on demand

  assert.deepEqual(records.updateAgent('cat', { budgetPerDay: 90 }), ['budgetPerDay'])
  const { status, budget } = office.manager.getAgentConfig('cat')!
  assert.deepEqual([status, budget], ['idle', { ...spent, perDayTokens: 90 }])

  const cycle = { message: 'Cannot set parent: would create a reporting cycle' }
  // The last row of the table put `ann` under `bob`, so this would close the circle. The name is
  // in the patch to show that the check comes before the first field is set.
  assert.throws(() => records.updateAgent('bob', { name: 'Changed', parentAgentId: 'ann' }), cycle)
  assert.equal(office.manager.getAgentConfig('bob')?.name, 'bob')

  const wake = (wakeOnAgents: string[]) => records.normalizeAgentUpdates('ann', { wakeOnAgents }).triggers
  // `' BOB '` is trimmed and found by name, `'bob'` by id, and both give one entry. An agent
  // cannot wake itself, and an unknown name is dropped.
  assert.partialDeepStrictEqual(wake([' BOB ', 'bob', 'ann', 'none']), [{ config: { upstreamAgentIds: ['bob'] } }])
  assert.deepEqual(wake(['none']), [])
})
