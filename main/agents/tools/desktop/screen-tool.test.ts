import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CuaSessionOptions } from '../../../computer-use/loop/cua-session.ts'
import { createTestSetting } from '../tool-fixture.ts'
import { createScreenTool } from './screen-tool.ts'

test('an agent whose model no provider lists works at the desktop with one that is served', async (t) => {
  const { setting, textOf } = createTestSetting(t)
  setting.getAutomationTraceOwner = () => ({ ownerKind: 'agent', agentId: 'ada', agentName: 'Ada' })
  const asked: Partial<CuaSessionOptions>[] = []
  const { control_screen } = createScreenTool({
    runCuaSession: async ({ model, plannerModel }) => {
      asked.push({ model, plannerModel })
      return { success: true, steps: [], summary: 'Saved.', interactionTrace: [], metrics: {} as never }
    },
    safety: {
      findMissingDesktop: async () => null,
      hasScreenRecordingPermission: async () => true,
      hasAccessibilityPermission: async () => true,
    },
    screenClis: [],
    automationTraces: { save: () => ({ id: 'cua-1', path: '/cua-1.json' }) } as never,
    extractAccessibilityTree: async () => '',
    providerManager: { getClient: (model) => (model ? null : ({ model: 'served' } as never)) },
    log: () => {},
  })
  assert.match(textOf(await control_screen({ instruction: 'Save it' }, setting)), /^Summary: Saved\./)
  assert.deepEqual(asked, [{ model: 'served', plannerModel: 'served' }])
})
