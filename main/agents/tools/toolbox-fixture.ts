/*
 * Runs a test agent once so that the runtime hands its tool setting to the tools callback, then
 * lets a test call tool executors with that setting. The model gets no tools, since the callback
 * returns an empty list. Both getSetting and caller read the shared setting when they are called,
 * so after another beginRun the same caller works with the newer run.
 */
import type { TestContext } from 'node:test'
import { chat } from '../../../test/fakes/outside.ts'
import { createTestRuntime } from '../runtime/run/runtime-fixture.ts'
import type { ToolSetting } from '../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from './agent-tool-executor.ts'
import type { AgentToolName } from './tool-table.ts'

type Options = Omit<NonNullable<Parameters<typeof createTestRuntime>[1]>, 'tools'>
type Agent = Awaited<ReturnType<typeof createTestRuntime>>
type Run = Parameters<Agent['runtime']['run']>[1]

/** An agent in a run whose tools the test calls in place of its model. Answers are texts. */
export async function createTestToolbox(t: Pick<TestContext, 'after'>, options: Options = {}) {
  let setting: ToolSetting | undefined
  const agent = await createTestRuntime(t, {
    ...options,
    tools: (given) => {
      setting = given
      return []
    },
  })
  // Queued before the first run, which asks the model for an answer.
  agent.modelAnswers(chat(['Done.']))
  const beginRun = (run?: Run) => agent.runtime.run('Work', run)
  await beginRun()
  return {
    ...agent,
    beginRun,
    getSetting: () => setting!,
    caller:
      (executors: AgentToolExecutors) =>
      async (name: AgentToolName, params: Record<string, unknown> = {}): Promise<string> => {
        const answer = await executors[name]!(params, setting!)
        if (typeof answer === 'string') return answer
        // A block other than text leaves an empty line in its place.
        return answer.content.map((block) => (block.type === 'text' ? block.text : '')).join('\n')
      },
  }
}
