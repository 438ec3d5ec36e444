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
  const memoryDreamer = new MemoryDreamer({ agentsDir: () => folder, now: Date.now, log: assert.fail })
  const answers: ((reply: string) => void)[] = []
  const dreams = new AgentDreams({
    memoryDreamer,
    organisationMemories: {
      getMemoryServiceForOrg: () => service,
      getStagedMemoryServiceForOrg: () => new StagedMemoryService(service),
    },
    agentDeliveries: { listRecentContents: () => ['The door is blue.'] } as never,
    outputVerification: { callModelForVerification: () => new Promise((answer) => answers.push(answer)) } as never,
    log: assert.fail,
  })
  const run = (times: number) => {
    for (let time = 0; time < times; time++)
      dreams.maybeDream({ config: { id: 'ann', name: 'Ann' } } as LoadedAgent, NOOP_SPAN)
  }
  run(4)
  assert.equal(answers.length, 0)
  run(3)
  assert.equal(answers.length, 1)
  answers[0]!('[{"key":"door","value":"blue"}]')
  while (memoryDreamer.readCounter('ann') > 0) await new Promise(setImmediate)
  assert.equal(service.get('agent', 'ann', 'dream:door')?.value, 'blue')
  await new Promise(setImmediate)
  run(5)
  assert.equal(answers.length, 2)
})
