import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { AutomationPlace, AutomationTraceRequest } from '../../computer-use/traces/automation-traces.ts'
import { inferLocalAdapterAutomationSource, persistLocalAdapterAutomationTrace } from './automation-source.ts'

const text = (value: string): NormalizedEvent => ({ type: 'text_chunk', text: value })
const call = (toolName: string): NormalizedEvent => ({ type: 'tool_call', toolName, toolId: '1', index: 0 })

const runs = [
  { events: [text('I wrote the report.')], source: null },
  { events: [call('cua_click')], source: null },
  { events: [text("I'll click the Save button in the window")], source: 'control_screen' },
  { events: [call('browser_click')], source: 'control_browser' },
  { events: [text('A click in Safari')], source: 'control_browser' },
]
for (const { events, source } of runs) {
  test(`${JSON.stringify(events)} speaks for ${source}`, () => {
    assert.equal(inferLocalAdapterAutomationSource(events), source)
  })
}

test('a run that drove a browser is kept as one of that browser, also when another window is in front', async () => {
  const begun: AutomationTraceRequest[] = []
  const desktop: AutomationPlace = {
    ...{ frontmostApp: 'Mail', windowOwner: 'Mail', windowTitle: 'Inbox', browserTabId: null },
    ...{ displayId: 1, displayOrigin: { x: 0, y: 0 }, displaySize: { width: 800, height: 600 } },
    visibleWindows: [{ ownerName: 'Mail', title: 'Inbox' }],
  }
  const input = { instruction: 'Buy milk', summary: 'Done', model: 'm', agentId: 'ada', agentName: 'Ada' }
  const save = () => ({ type: 'automation_trace' as const, source: '', traceId: 't', tracePath: '/t', summary: '' })
  const trace = await persistLocalAdapterAutomationTrace(
    { ...input, events: [call('browser_open'), text('Opened in Firefox')], runner: 'codex' },
    {
      buildAutomationTraceContext: async () => desktop,
      begin(request) {
        begun.push(request)
        return { record() {}, isEmpty: false, save }
      },
    },
  )
  assert.deepEqual(trace, { id: 't', path: '/t' })
  assert.partialDeepStrictEqual(begun, [
    {
      ...{ source: 'control_browser', ownerKind: 'agent', agentId: 'ada', displayId: 1 },
      ...{ frontmostApp: 'Firefox', visibleWindows: [{ ownerName: 'Firefox', title: 'Inbox' }] },
    },
  ])
})
