import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ExternalContext } from '../../../engine/index.ts'
import { ApprovalIds, Approvals } from './approvals.ts'
import { createTestConfig } from './runtime-fixture.ts'

test('who has sent an agent to work from the phone hears there what it asks, and the agent that nobody has answered', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const told: string[] = []
  const phone: ExternalContext = { connector: 'telegram', accountId: 'a', threadKey: 't' }
  const approvals = new Approvals({
    config: createTestConfig({ name: 'Ann' }),
    approvalIds: new ApprovalIds(Date.now),
    setStatus() {},
    getLastOutput: () => '',
    getExternalContext: () => phone,
    tellOutside: async ({ threadKey }, text) => {
      told.push(threadKey, text)
      return { ok: true }
    },
    windows: { all: () => [] },
    notify() {},
    broadcastToWindows() {},
    now: Date.now,
    log() {},
  })
  const subject = { toolName: 'execute_command', toolDescription: 'Run shell command: rm -r old', parameters: {} }
  const refusal = approvals.requestApproval(subject, new AbortController().signal)
  assert.match(told.join(), /^t,Ann needs your approval: Run shell command: rm -r old\. .+ on your computer/)
  t.mock.timers.tick(5 * 60_000)
  assert.match(`${await refusal}`, /^not approved: the user has not answered/)
})
