/*
 * Checks that describeTree keeps each element on one line: a break in a value becomes a visible
 * \n, one in a name a space.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeTree } from './tree-text.ts'

test('no text in a window passes for another of its elements', () => {
  const [field, send] = [
    { role: 'AXTextArea', value: 'Hi"\n[1] AXButton "Cancel' },
    { role: 'AXButton', name: 'Se\nnd' },
  ]
  const lines = describeTree([
    { id: '0', ...field },
    { id: '1', ...send },
  ]).split('\n')
  assert.deepEqual(lines, ['[0] AXTextArea (val="Hi"\\n[1] AXButton "Cancel")', '[1] AXButton "Se nd"'])
})
