/** The setting of a run in which the tools of one subject are tried. `runtime-fixture.ts` has a whole agent. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { AgentRun } from '../runtime/run/agent-run.ts'
import type { ApprovalSubject } from '../runtime/run/approvals.ts'
import type { RuntimeRunOptions } from '../runtime/run/run-options.ts'
import { createTestConfig } from '../runtime/run/runtime-fixture.ts'
import type { ToolSetting } from '../runtime/run/tools/tool-setting.ts'
import type { ToolAnswer } from './agent-tool-executor.ts'

/** The user denies everything. */
export function createTestSetting(t: Pick<TestContext, 'after'>, options: RuntimeRunOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-agent-tools-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const run = new AgentRun({ id: 'run-1', task: 'Try it', options, startedAt: 0 })
  const approvals: ApprovalSubject[] = []
  const setting = {
    run,
    parts: { agent: { config: createTestConfig(), agentDir: folder } },
    currentCwd: folder,
    workspaceDir: folder,
    requestApproval: async (subject: ApprovalSubject) => {
      approvals.push(subject)
      return 'denied by user'
    },
  } as unknown as ToolSetting
  return {
    /** The agent's own, in which it also works. */
    folder,
    setting,
    approvals,
    stop: () => run.endNow({ isFailure: false }),
    textOf: (answer: ToolAnswer) => {
      if (typeof answer === 'string') return answer
      return answer.content.map((block) => (block.type === 'text' ? block.text : block.mimeType)).join('\n')
    },
  }
}
