import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { chat } from '../../../../../test/fakes/outside.ts'
import { isExternalContext } from '../../../../engine/index.ts'
import { iconsForTool } from '../activity-icons.ts'
import type { AgentRuntimeServices } from '../agent-runtime.ts'
import { createTestRuntime, createTestTool } from '../runtime-fixture.ts'
import { toolTextResult } from './agent-tool.ts'
import type { ToolSetting } from './tool-setting.ts'

const submissions: [reviewerAgentId: string | null, answer: string, published: number][] = [
  ['bob', 'Submitted for review (id: d1). Routed to manager: bob.', 0],
  [
    null,
    'Submitted for review, but every seat above is empty — auto-approved and posted to the user inbox (id: d1).',
    1,
  ],
]
for (const [reviewerAgentId, answer, published] of submissions) {
  test(`work that is submitted ${reviewerAgentId ? 'waits for who sits above' : 'goes to the user when nobody sits above'}`, async (t) => {
    const stored: object[] = []
    const deliveries: object[] = []
    const delivery = { id: 'd1', threadId: 't1', content: '' }
    const agent = await createTestRuntime(t, {
      tools: (setting) => [createTestTool('submit', async () => setting.reviews.submitForReview('Roses', 'All cut'))],
      hooks: { onDeliveryPublished: (record) => void deliveries.push(record) },
      services: {
        reviewChain: { requestReview: () => reviewerAgentId && { reviewerAgentId, role: 'manager' } },
        deliveryStore: {
          append: (record: object) => stored.push(record) && delivery,
          updateReviewState: (_id: string, state: object) => stored.push(state) && delivery,
        },
      } as unknown as Partial<AgentRuntimeServices>,
    })
    agent.modelAnswers(chat([{ name: 'submit', args: {} }]), chat(['Done.']))
    await agent.runtime.run('Cut', { replyToDelivery: { id: 'd0', threadId: 't1' } })
    assert.equal(agent.transcript()[2]!.content, answer)
    assert.partialDeepStrictEqual(stored, [
      { content: 'Roses\nAll cut', parentDeliveryId: 'd0', threadId: 't1', reviewState: 'pending' },
      { reviewState: reviewerAgentId ? 'pending' : 'approved', currentReviewerAgentId: reviewerAgentId },
    ])
    const told = agent.activities().filter(({ type }) => type === 'delivery')
    assert.deepEqual([deliveries.length, told.length], [published, published])
  })
}

test('a tool finds the folder and the memories of its agent', async (t) => {
  let setting: ToolSetting | undefined
  const { runtime, agentDir, config, modelAnswers } = await createTestRuntime(t, {
    config: { sectionId: '' },
    tools: (given) => {
      setting = given
      return []
    },
  })
  modelAnswers(chat(['Done.']))
  await runtime.run('Cut')
  config.workspace = { projectPath: join(agentDir, 'deleted') }
  assert.equal(setting!.currentCwd, join(agentDir, 'workspace'))
  config.workspace = { projectPath: agentDir }
  assert.equal(setting!.currentCwd, agentDir)
  assert.deepEqual(
    setting!.getAccessibleScopes().map(({ scope }) => scope),
    ['user', 'agent', 'global', 'department'],
  )
  assert.deepEqual(
    [setting!.isScopeAccessible('agent', 'ann'), setting!.isScopeAccessible('agent', 'bob')],
    [true, false],
  )
})

test('an agent at work can no longer use an MCP server that the user takes away', async (t) => {
  const powerups = { mcpServers: [{ name: 'mail', url: 'https://mail.example', enabled: true }] }
  let sent = 0
  const send = createTestTool('send', async () => {
    sent++
    powerups.mcpServers = []
    return toolTextResult('Sent')
  })
  const agent = await createTestRuntime(t, {
    hooks: { getSection: () => ({ id: 's', powerups }) },
    services: { agentMcpTools: { getAgentMcpTools: async (_id, servers) => servers.map(() => send) } },
  })
  agent.modelAnswers(
    chat([{ name: 'send', args: { to: 'a' } }]),
    chat([{ name: 'send', args: { to: 'b' } }]),
    chat(['Done.']),
  )
  await agent.runtime.run('Write to both')
  assert.equal(sent, 1)
  assert.match(JSON.stringify(agent.transcript()), /no longer there/)
})

const contexts: [value: unknown, isContext: boolean][] = [
  [{ connector: 'slack', accountId: 'a', threadKey: 't' }, true],
  [{ connector: 'email', accountId: 'a', threadKey: 't' }, false],
  [{ connector: 'slack', accountId: 'a', threadKey: 't', sourceMessageId: 5 }, false],
]
test('where a run came from is believed only when it is whole', () => {
  for (const [value, isContext] of contexts) assert.equal(isExternalContext(value), isContext)
})

const icons: [tool: string, params: object, key: string, label: string][] = [
  ['connector_api', { connector: ' Google_Calendar ' }, 'connector:calendar', 'calendar'],
  ['pipedream_api', { app: 'google_calendar' }, 'connector:pd:calendar', 'calendar'],
  ['pipedream_api', {}, 'code:pipedream_api', 'pipedream api'],
  ['connector_api', { connector: 'constructor' }, 'connector:constructor', 'constructor'],
  ['browse_web', {}, 'web:browse_web', 'browse web'],
]
test('an icon names what a tool touches', () => {
  for (const [tool, params, key, label] of icons)
    assert.partialDeepStrictEqual(iconsForTool(tool, params), [{ key, label }])
})
