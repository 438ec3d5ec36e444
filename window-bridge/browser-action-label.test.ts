/*
 * Checks the labels of recorded browser actions, above all where parameters are missing or of the
 * wrong type.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { actionLabel } from './browser-action-label.ts'

test('what an agent did in its browser, in a few words', () => {
  // The long text keeps 33 letters: `type '` takes 6 of the 40 places and the ellipsis one.
  const cases: [string, unknown, string][] = [
    ['navigate', { url: 'https://www.example.com/shoes' }, 'navigate → example.com'],
    ['open', { url: 'about:blank' }, 'navigate → unknown'],
    ['open', undefined, 'navigate → unknown'],
    ['type', { text: 'x'.repeat(60) }, `type '${'x'.repeat(33)}…`],
    ['click', { index: '3' }, 'click'],
    ['close_tab', {}, 'close_tab'],
  ]
  for (const [action, params, label] of cases) assert.equal(actionLabel(action, params), label)
})
