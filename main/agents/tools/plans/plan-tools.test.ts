/*
 * Runs the plan and scratchpad tools through a test toolbox, whose caller takes a tool's name and
 * parameters and gives back the text that the agent would read. One test lets the model call fail,
 * one answers it with a fixed chat reply, and one delegates a task so that a shared folder comes
 * to exist. Errors are compared as text too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chat } from '../../../../test/fakes/outside.ts'
import { createScratchpadTools } from '../scratchpads/scratchpad-tools.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createPlanTools } from './plan-tools.ts'

test('a plan is kept, also when no model made one', async (t) => {
  const { caller, getSetting } = await createTestToolbox(t, {
    services: { completionTransport: { resilientCompletion: () => Promise.reject(new Error('offline')) } },
  })
  const call = caller(createPlanTools())
  assert.equal(await call('list_plans'), 'No saved plans yet.')
  const answer = await call('create_plan', { task: 'Roses' })
  assert.match(answer, /^Plan plan-\d+-\w{6}\n\n1\. Inspect/)
  const [plan] = getSetting().parts.stores.plans.list()
  assert.partialDeepStrictEqual(plan, { model: 'fallback', sourceRunId: getSetting().run.id! })
  // With the one for Roses, eleven plans have been made by now, yet ten lines are listed. The
  // newest comes first: the fourth column, after id, model and time, holds task "9".
  for (let number = 0; number < 10; number++) await call('create_plan', { task: `${number}` })
  const lines = (await call('list_plans')).split('\n')
  assert.deepEqual([lines.length, lines[0]!.split(' | ')[3]], [10, '9'])
})

test('a plan is what the model answers, not what it thinks before', async (t) => {
  // The heading inside the think block must not pass for the plan, nor may the notes after the
  // plan slip into it: the pattern below ends right after "1. Dig".
  const content = '<think>\n## Plan\nNone yet\n</think>\nHere it is.\n## Plan\n1. Dig\n## Notes\nBring a spade'
  const { caller, outside } = await createTestToolbox(t, {
    config: { model: 'gpt-5.5' }, // the lists of the providers leave it out
  })
  outside.on('POST api.openai.com/v1/chat/completions', chat([content]))
  assert.match(await caller(createPlanTools())('create_plan', { task: 'Roses' }), /^Plan \S+\n\n1\. Dig$/)
})

test('agents who work on a task share a folder, and nothing beside it', async (t) => {
  // The hook reads agentDir only when it is called. The constant has no value until the toolbox is
  // ready, so a call during the setup would throw.
  const { caller, getSetting, agentDir } = await createTestToolbox(t, { hooks: { getAgentDir: () => agentDir } })
  const call = caller(createScratchpadTools())
  assert.equal(await call('scratchpad_list'), 'No active scratchpads available.')
  assert.equal(await call('scratchpad_read', { path: 'a' }), 'Error: No matching scratchpad available.')
  const { tasks } = getSetting().parts
  const { taskId } = tasks.delegateTaskToAgent({ id: 'bob', name: 'Bob' }, { task: 'Cut', source: 'peer' })
  assert.match(await call('scratchpad_list'), new RegExp(`^- ${taskId}: .*${taskId}$`))

  const path = 'notes/a.txt'
  const written = await call('scratchpad_write', { path, content: 'é€', taskId })
  // In UTF-8 "é" takes two bytes and "€" three, so two characters count as 5.
  assert.equal(written, `Written 5 bytes to scratchpad ${path}.`)
  assert.equal(await call('scratchpad_read', { path }), 'é€')
  assert.equal(await call('scratchpad_read', { path: '../other/a' }), 'Error: Path traversal denied')
  // An empty path resolves to the scratchpad itself, and a folder reads as a list of what is in
  // it.
  assert.equal(await call('scratchpad_read', { path: '' }), 'notes/')
  // An unknown task is refused before the content is looked at, which is why none is given here.
  assert.equal(await call('scratchpad_write', { path, taskId: 'x' }), 'Error: No matching scratchpad available.')
})
