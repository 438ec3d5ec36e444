/*
 * Checks the texts made from automation results and the placing of agent windows, without starting
 * a browser.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatAutomationToolResult, formatCuaActionLog } from '../../../computer-use/traces/automation-texts.ts'
import { agentBrowserWindowGeometry } from './launch-chrome.ts'

test('the result of a control of the screen says what is known', () => {
  const actionLog = formatCuaActionLog([
    {
      stepNumber: 1,
      actions: [
        { type: 'click', x: 3, y: 4 },
        { type: 'type', text: 'a'.repeat(60) },
      ],
    },
    { stepNumber: 2, actions: [{ type: 'key_combo', keys: ['ctrl', 's'] }, { type: 'scroll' }], error: 'no window' },
  ])
  // The empty summary leaves no line in the text, and 0.666 is rounded to 67%.
  const result = { summary: '', stepCount: 2, verificationRate: 0.666, recoveryEvents: 0, actionLog }
  assert.equal(
    formatAutomationToolResult(result),
    `Steps taken: 2
Verification rate: 67%
Recovery events: 0
Action log:
Step 1: clicked at (3,4), typed "${'a'.repeat(50)}…"
Step 2: pressed ctrl+s, scrolled down (FAILED: no window)`,
  )
})

test('the windows of the agents lie beside each other', () => {
  // An empty id hashes to 0 and gives the lowest corner, 80 and 90. The hash of the last id is
  // -2147483648, whose absolute value is still positive in a JavaScript number.
  for (const agentId of ['', 'a', 'agent-1767225600000', 'polygenelubricants']) {
    const { x, y } = agentBrowserWindowGeometry(agentId)
    assert.ok(x >= 80 && x < 260 && y >= 90 && y < 230, agentId)
  }
  // 'ab' hashes to 97 * 31 + 98 = 3105, and 3105 / 11 rounds down to 282, so the window lies at x
  // 125 and y 92.
  assert.partialDeepStrictEqual(agentBrowserWindowGeometry('ab'), { x: 80 + (3_105 % 180), y: 90 + (282 % 140) })
})
