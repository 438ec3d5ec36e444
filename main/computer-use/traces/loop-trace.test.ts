import assert from 'node:assert/strict'
import { test } from 'node:test'
import { observe, windowOf } from '../observation/observation-fixture.ts'
import { buildInteractionTraceEntry, summarizeRecentTrace } from './loop-trace.ts'

test('a step is noted with the windows that the model saw, and told in a line', () => {
  const dialog = windowOf('TextEdit', 'Save As')
  const before = observe({ visibleWindows: [dialog, windowOf('TextEdit', 'Notes.txt')] })
  const actions = [{ type: 'click' as const }, { type: 'type' as const, text: 'a' }]
  const step = { stepNumber: 4, before, actions }
  const worked = buildInteractionTraceEntry({
    ...step,
    verification: { verified: true, changedSignals: ['a11y_tree'] },
    failureKind: undefined,
  })
  assert.partialDeepStrictEqual(worked, {
    appFamily: 'editor',
    windowTitle: 'Save As',
    primaryWindow: { ownerName: 'TextEdit', title: 'Notes.txt' },
    workspaceSummary:
      'attention=TextEdit:Save As | primary=TextEdit:Notes.txt | modal=TextEdit:Save As | transition=initial',
    taskFlowKind: 'local',
  })
  const failed = buildInteractionTraceEntry({
    ...step,
    verification: { verified: false, changedSignals: [] },
    failureKind: 'modal_blocking',
  })
  assert.equal(
    summarizeRecentTrace([failed, worked, failed], 2),
    '4. click, type — verified via a11y_tree\n4. click, type — unverified (modal_blocking)',
  )
})
