/*
 * Checks the text that describeWindow() makes of a hand-built element tree, without a desktop or a
 * bus. One tree covers the choice of window, indentation, cutting and repeated values.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ElementNode } from '../../computer-use/desktop/elements.ts'
import { describeWindow } from './linux-window.ts'

test('the front window is told by its names and values, whatever lies around them', () => {
  const element = (role: string, more: Partial<ElementNode>): ElementNode => ({ id: '0', role, ...more })
  const form = [
    element('AXStaticText', { name: 'Town', value: 'Town' }),
    element('AXTextField', { value: 'Paris' }),
    element('AXTextArea', { value: 'long '.repeat(50) }),
    element('AXButton', { name: 'Send' }),
  ]
  const window = element('AXWindow', {
    name: 'Sign in',
    states: ['active'],
    children: [element('AXList', { children: [element('AXGroup', { name: 'Place', children: form })] })],
  })
  // The list has no text, so the group inside it stays at level 0 and its fields at level 1. The
  // text area's 250 characters are cut to 10.
  const lines = [
    'Window: Sign in',
    'Group: Place',
    '  StaticText: Town',
    '  TextField = Paris',
    '  TextArea = long long ',
    '[truncated]',
    '  Button: Send',
  ]
  assert.equal(describeWindow([element('AXWindow', { name: 'Inbox' }), window], 10), lines.join('\n'))
  assert.equal(describeWindow([], 10), 'No windows')
})
