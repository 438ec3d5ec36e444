/*
 * Drives AgentDreams with a MemoryDreamer and memory services on a test folder, while the model
 * and the list of deliveries are faked. Each question to the model stays an open promise in
 * `answers`, so the test decides how long a dream lasts and can count how often the model was
 * asked.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestMemories } from '../../../memory/memory-fixture.ts'
import { StagedMemoryService } from '../../../memory/staged-memory-service.ts'
import { MemoryDreamer } from '../../../memory/sweeps/memory-dreamer.ts'
import { NOOP_SPAN } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { AgentDreams } from './agent-dreams.ts'

test('every fifth run of an agent is followed by one dream, however long that takes', async (t) => {
  const { service, folder } = createTestMemories(t)
  mkdirSync(join(folder, 'ann'))
  const memoryDreamer = new MemoryDreamer({ agentsDir: () => folder, now: Date.now, log: () => {} })
  const answers: ((reply: string) => void)[] = []
  const staged = new StagedMemoryService(service)
  let deliveries = ['The door is blue.']
  const dreams = new AgentDreams({
    memoryDreamer,
    organisationMemories: {
      getMemoryServiceForOrg: () => service,
      getStagedMemoryServiceForOrg: () => staged,
    },
    agentDeliveries: { listRecentContents: () => deliveries } as never,
    outputVerification: { callModelForVerification: () => new Promise((answer) => answers.push(answer)) } as never,
    log: assert.fail,
  })
  const run = (times: number) => {
    for (let time = 0; time < times; time++)
      dreams.maybeDream({ config: { id: 'ann', name: 'Ann' } } as LoadedAgent, NOOP_SPAN)
  }
  // The counter falls to 0 while the dream finishes. One more turn lets `finally` take the agent
  // out of the dreaming set; without it the next runs could still be held off.
  const end = async () => {
    while (memoryDreamer.readCounter('ann') > 0) await new Promise(setImmediate)
    await new Promise(setImmediate)
  }
  run(4)
  assert.equal(answers.length, 0)
  // Runs 5, 6 and 7: the fifth starts the dream, and the other two find it still open, so one
  // question stands instead of three.
  run(3)
  assert.equal(answers.length, 1)
  answers[0]!('[{"key":"door","value":"blue"}]')
  await end()
  assert.equal(service.get('agent', 'ann', 'dream:door')?.value, 'blue')

  // An agent that only talks: what it saved is taken over, and no model is paid for the old deliveries.
  staged.setStaged('agent', 'ann', 'flush:wall', 'The user wants the wall to be white. '.repeat(2), {
    createdBy: 'pre-compaction-flush',
  })
  run(5)
  await end()
  assert.ok(service.get('agent', 'ann', 'flush:wall'))
  assert.equal(answers.length, 1)
  deliveries = ['The wall is white.', 'The door is blue.']
  // Changed deliveries give another hash, so the model is asked again. That question stays
  // unanswered, as only its being asked counts here.
  run(5)
  assert.equal(answers.length, 2)
})
