import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createWindowTool } from './window-tool.ts'

test('a window is found by a part of its name, and read', async () => {
  const windows = Array.from({ length: 12 }, (_, n) => ({ ownerName: `App ${n}`, title: `Title ${n}`, ownerPID: n }))
  const extractAccessibilityTree = async (name: string, pid: number) => `${name} ${pid}`
  const { read_window } = createWindowTool({ listWindows: async () => windows, extractAccessibilityTree })
  const { available_windows, total } = await read_window({})
  assert.deepEqual([available_windows?.length, available_windows?.[0], total], [10, 'App 0: Title 0', 12])
  const found = { window: 'App 11: Title 11', content: 'App 11 11' }
  assert.deepEqual(await read_window({ window_name: 'title 11' }), found)
  const owners = 'App 0, App 1, App 2, App 3, App 4'
  const missing = { error: `Window "Slack" not found. Available: ${owners}` }
  assert.deepEqual(await read_window({ window_name: 'Slack' }), missing)
})
