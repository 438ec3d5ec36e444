/** Agents of one account in a whole app, with the tools that they are really offered. Their models are scripted. */
import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { type Answer, type ChatStep, chat } from '../../../test/fakes/outside.ts'
import type { ApprovalRequest } from '../../../window-bridge/agents.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { RunJobOptions } from '../manager/queue/run-job.ts'
import type { CreateAgentInput } from '../manager/record/create-agent.ts'
import { createTestRuntime, type ModelRequest } from '../runtime/run/runtime-fixture.ts'
import type { AgentToolName } from './tool-table.ts'

const MODEL_ROUTE = 'POST api.openai.com/v1/chat/completions'

/** What a model answers to a run whose task holds `task`, one answer for each of its calls. */
type Script = { task: string; steps: ChatStep[][] }

export async function openTestOffice(t: TestContext) {
  let close = () => {}
  t.after(() => close()) // before the files go
  const { services, outside, ...device } = await createTestRuntime(t)
  const { agentManager } = services
  close = () => agentManager.shutdown()
  await agentManager.loadAll()

  const scripts: Script[] = []
  const requests: ModelRequest[] = []
  const answer: Answer = (call, response) => {
    const request = call.body as ModelRequest & { stream?: boolean }
    if (!request.stream) return chat([''])(call, response)
    requests.push(request)
    const prompt = request.messages.findLast(({ role }) => role === 'user')?.content ?? ''
    // Memories of earlier tasks stand there too.
    const steps = scripts.findLast(({ task }) => JSON.stringify(prompt).includes(task))?.steps.shift()
    return chat(steps ?? ['Noted.'])(call, response)
  }
  outside.on(MODEL_ROUTE, answer)

  /** Agents wake each other, and their runs take a while. */
  async function until<Value>(look: () => Value): Promise<NonNullable<Value>> {
    for (;;) {
      const value = look()
      if (value) return value
      await pause(5, undefined, { signal: t.signal })
    }
  }

  let calls = 0
  let decisions = 0
  return {
    ...device,
    ...services,
    requests,
    script: (task: string, ...steps: ChatStep[][]) => void scripts.push({ task, steps }),
    hire: (name: string, record: Partial<CreateAgentInput> = {}): Promise<AgentConfig> =>
      agentManager.records.createAgent({ name, role: 'Works', model: 'gpt-5.4', isManager: false, ...record }),
    /** What the tool answers the agent, whose model calls it in a run of its own. */
    async call(agent: { id: string }, name: AgentToolName, args: object = {}, options?: RunJobOptions) {
      const task = `Call number ${++calls}.`
      scripts.push({ task, steps: [[{ name, args }], ['Everything is done now.']] })
      // A run that another's end has caused is told of that in place of its task.
      await agentManager.executeAgent(agent.id, task, { ...options, upstreamFinalReply: task })
      const told = requests.findLast(({ messages }) => {
        const last = messages.findLast(({ role }) => role === 'user')
        return messages.at(-1)?.role === 'tool' && JSON.stringify(last).includes(task)
      })
      assert.ok(told, `${name} was not called`)
      return told.messages.at(-1)!.content
    },
    until,
    /** The user answers what an agent asks next. */
    async decide(approved: boolean): Promise<ApprovalRequest> {
      const asked = await until(() => device.pushed<ApprovalRequest>('tarvio:agent-approval-request')[decisions])
      decisions++
      agentManager.resolveApproval(asked.approvalId, approved)
      return asked
    },
  }
}
