import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { CuaSessionOptions } from '../../../computer-use/loop/cua-session.ts'
import { createTestSetting } from '../tool-fixture.ts'
import { createScreenTool } from './screen-tool.ts'

function open(t: TestContext, { runCuaSession, screenClis = [] }: Partial<Parameters<typeof createScreenTool>[0]>) {
  const { setting, textOf } = createTestSetting(t)
  setting.getAutomationTraceOwner = () => ({ ownerKind: 'agent', agentId: 'ada', agentName: 'Ada' })
  const { control_screen } = createScreenTool({
    runCuaSession: runCuaSession ?? (() => assert.fail('Nobody else is to work there')),
    safety: {
      findMissingDesktop: async () => null,
      hasScreenRecordingPermission: async () => true,
      hasAccessibilityPermission: async () => true,
    },
    screenClis,
    automationTraces: {
      save: () => ({ id: 'cua-1', path: '/cua-1.json' }),
      buildAutomationTraceContext: async () => ({}),
    } as never,
    extractAccessibilityTree: async () => '',
    providerManager: { getClient: (model) => (model ? null : ({ model: 'served' } as never)) },
    log: () => {},
  })
  return async (instruction: string) => textOf(await control_screen({ instruction }, setting))
}

test('an agent whose model no provider lists works at the desktop with one that is served', async (t) => {
  const asked: Partial<CuaSessionOptions>[] = []
  const control = open(t, {
    runCuaSession: async ({ model, plannerModel }) => {
      asked.push({ model, plannerModel })
      return { success: true, steps: [], summary: 'Saved.', interactionTrace: [], metrics: {} as never }
    },
  })
  assert.match(await control('Save it'), /^Summary: Saved\./)
  assert.deepEqual(asked, [{ model: 'served', plannerModel: 'served' }])
})

test('a task that a coding CLI takes over is shown in its tab, and not told as done', async (t) => {
  const shown: string[][] = []
  const manager = { findIdleTabId: () => 'tab-1', sendMessage: async () => true }
  const showTask = (...task: string[]) => void shown.push(task)
  const control = open(t, { screenClis: [{ label: 'Codex', model: 'codex', manager, showTask }] })
  assert.match(await control('Save it'), /^Desktop task routed to Codex\..* It has only begun\./)
  assert.deepEqual(shown, [['tab-1', 'Save it']])
})
