/*
 * Checks two helpers that work on top of a memory service: the staging of memories, and the links
 * that `EngagementTracker` makes between memories when the user returns. Both use a fixture
 * service, whose clock the second group moves by hand so that no test has to wait.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { EngagementTracker } from './engagement-tracker.ts'
import { createTestMemories } from './memory-fixture.ts'
import { StagedMemoryService } from './staged-memory-service.ts'

test('a key may be staged several times, and the newest stands first', (t) => {
  const { service } = createTestMemories(t)
  const staged = new StagedMemoryService(service)
  const first = staged.setStaged('agent', 'a1', 'city', 'Lisbon', { createdBy: 'flush', tags: ['staged', 'fact'] })
  const second = staged.setStaged('agent', 'a1', 'city', 'Porto', { createdBy: 'flush' })
  assert.deepEqual(staged.listStaged('agent', 'a1'), [second, first])
  // A staged memory must not be visible as an ordinary one.
  assert.equal(service.get('agent', 'a1', 'city'), null)
  staged.deleteStaged('agent', 'a1', second.id)
  assert.deepEqual(staged.listStaged('agent', 'a1'), [first])
})

const MINUTE_MS = 60_000
/**
 * Two memories give two links, one in each direction, hence two weights. The cases at 4 and 6
 * minutes enclose the time limit.
 */
const engagements = [
  { rule: 'memories count twice when the user comes back soon', keys: ['k1', 'k2'], after: 4, weights: [0.6, 0.6] },
  { rule: 'they do not when the user comes back late', keys: ['k1', 'k2'], after: 6, weights: [] },
  { rule: 'one memory alone has no links', keys: ['k1'], after: 1, weights: [] },
]
for (const { rule, keys, after, weights } of engagements) {
  test(rule, (t) => {
    const { service, clock } = createTestMemories(t)
    const tracker = new EngagementTracker(service)
    // Replaced by the next batch: links between these keys would add weights that no case expects.
    tracker.recordBatch('a1', 'user', 'user', ['old', 'older'])
    tracker.recordBatch('a1', 'user', 'user', keys)
    clock.now += after * MINUTE_MS
    tracker.markEngagement('a1')
    // The second call must change nothing, as the first has used up the batch.
    tracker.markEngagement('a1')
    const edges = service.getDb('user', 'user').prepare('SELECT weight FROM edges').all()
    assert.deepEqual(
      edges.map(({ weight }) => weight),
      weights,
    )
  })
}
