/*
 * Saves plans under a temporary agent and checks what the prompt gets back, then damages the
 * folder step by step. The steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict'
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestAgent } from './agent-fixture.ts'
import { extractPlanSection } from './implementation-plan.ts'
import { PlanStore } from './plan-store.ts'

const draft = { task: 'Bake\nrolls', plan: '1\n2\n3\n4\n5', model: 'm', durationMs: 1, costUsd: 0, approved: true }

test('plans are kept, and the newest stand in the prompt', (t) => {
  const { agentDir, now, logged, writeFile } = createTestAgent(t)
  const store = new PlanStore({ agentDir, now, log: (message) => logged.push(message) })
  assert.equal(store.formatRecentPlans(), '')
  const [first, second] = [store.save(draft), store.save({ ...draft, sourceRunId: 'run-1' })]
  assert.match(first.id, /^plan-1000000000000-[0-9a-z]{6}$/)
  // Both saves see the same clock time, so the store moves the second on by 1 ms, which keeps the
  // newest first.
  assert.equal(second.createdAt - first.createdAt, 1)
  assert.deepEqual(store.list(), [second, first])
  assert.equal(store.formatRecentPlans(1), '\n\n## Recent Plans\n- 2001-09-09T01:46:40.001Z | Bake rolls | 1 2 3 4')

  // This parses but isn't a plan, so it is passed over and the two plans remain.
  writeFile('plans/of-the-user.json', ['{"createdAt": "soon"}'])
  assert.equal(store.list().length, 2)
  // This doesn't parse, so the whole list comes back empty with one logged line.
  writeFile('plans/cut-off.json', ['{'])
  assert.deepEqual([store.list(), logged.length], [[], 1])
  rmSync(agentDir, { recursive: true })
  store.save(draft)
  // Saving after the deletion must not bring the folder back.
  assert.deepEqual(readdirSync(join(agentDir, '..')), [])
})

const replies: [reply: string, plan: string][] = [
  ['Well.\n## Plan \n1. Look\n2. Do\n## Notes\nNone', '1. Look\n2. Do'],
  ['## Plan\n1. Look\n---\nDone', '1. Look'],
  ['## Plan\n\n', ''],
  ['1. Look', '1. Look'],
]
test('the plan is what stands under its heading', () => {
  for (const [reply, plan] of replies) assert.equal(extractPlanSection(reply), plan)
})
