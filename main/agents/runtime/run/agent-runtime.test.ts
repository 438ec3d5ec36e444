import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chat } from '../../../../test/fakes/outside.ts'
import { createTestRuntime, createTestTool } from './runtime-fixture.ts'

const FROM_USER = { source: 'agent_message', requestedBy: 'user' } as const

test('the pages follow an answer to the user, and the transcript keeps it', async (t) => {
  const agent = await createTestRuntime(t, { tools: [createTestTool('look')] })
  agent.modelAnswers(chat(['Let me see.', { name: 'look', args: { what: 'roses' } }]), chat(['They bloom.']))
  const result = await agent.runtime.run('How are the roses?', FROM_USER)
  assert.partialDeepStrictEqual(result, { output: 'They bloom.', tokensUsed: 30 })
  assert.deepEqual(
    agent.activities().map(({ type }) => type),
    ['tool_start', 'tool_end', 'thought', 'tool_call', 'thought', 'run_done'],
  )
  assert.deepEqual(agent.outside.unexpected, [])
})
