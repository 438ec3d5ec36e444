/*
 * Checks when planCuaSubtasks asks a model for a plan and what it falls back to when no plan
 * comes. A fake transport stands in for the model: it either answers with a fixed text or waits
 * until its signal aborts. Since the planner catches whatever goes wrong and returns the whole
 * task, the log is what tells a task that was never sent from one whose plan failed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { planCuaSubtasks } from './task-planner.ts'

/**
 * At 37 characters this is under the 80 that make a task long, and it begins with "Open ". It is
 * planned only because "Open" and "save" stand more than ten characters apart.
 */
const TASK = 'Open TextEdit, type hello and save it'

/**
 * `answer` runs inside the fake completion, so an error it throws reaches the planner as a
 * rejected request.
 */
async function plan(instruction: string, answer: () => string) {
  const logged: string[] = []
  const completionTransport = {
    resilientCompletion: async () =>
      ({ response: { choices: [{ message: { content: answer() } }] }, model: 'm', providerId: 'p' }) as never,
  }
  const log = (line: string) => logged.push(line)
  const { signal } = new AbortController()
  const subtasks = await planCuaSubtasks({ completionTransport, isMac: true, log }, instruction, 'gpt-4o', signal)
  return { subtasks, logged }
}

test('a task of several actions is split by the planner', async () => {
  const { subtasks } = await plan(TASK, () => '```JSON\n["Type hello", "Save file"]\n```')
  assert.deepEqual(subtasks, ['Type hello', 'Save file'])
})

test('a task stays whole when it is one action, and when no plan can be read', async () => {
  // The planner would swallow this failure and still return the whole task. The loop below
  // therefore compares the log, which would hold a "Planner failed" line had the model been asked.
  const neverAsked = () => assert.fail('no model is asked')
  // 7 + 8 × 14 = 119 characters: long enough to be planned, but kept whole because it begins with
  // "Search ".
  const longSearch = `Search ${'for something '.repeat(8)}`
  for (const task of ['Open Safari', longSearch]) assert.deepEqual((await plan(task, neverAsked)).logged, [])
  for (const answer of ['[]', '{"steps":[]}', '']) assert.deepEqual((await plan(TASK, () => answer)).subtasks, [TASK])
  // Prose without any JSON counts as a failure and is logged, while an empty answer falls back
  // without an error.
  const failed = await plan(TASK, () => 'First I open it')
  assert.deepEqual(failed.subtasks, [TASK])
  assert.match(failed.logged[0]!, /^Planner failed: /)
})

test('no plan is waited for once the user has stopped the task', async () => {
  const user = new AbortController()
  // Never resolves, so the test can end only if the planner hands the user's signal on to the
  // request.
  const resilientCompletion = ({ signal }: { signal: AbortSignal }) =>
    new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
  const services = { completionTransport: { resilientCompletion } as never, isMac: true, log() {} }
  const planning = planCuaSubtasks(services, TASK, 'gpt-4o', user.signal)
  // The planner runs up to its request before it first waits, so the abort listener is already in
  // place here.
  user.abort(new Error('User pressed escape'))
  assert.deepEqual(await planning, [TASK])
})
