/*
 * Pins the order in which permissions are asked for, and which row stays lit once nothing holds
 * the user. Every test changes its own object from unknownPermissions in place, so that function
 * must hand out a new one each time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { unknownPermissions } from '../../window-bridge/onboarding-defaults.ts'
import { listPermissions, nextRequiredPermission } from './permissions.ts'

/**
 * In the last row the two answers part: nothing holds the user, yet secure-storage is still
 * missing and so stays lit.
 */
const cases = [
  { granted: [], lit: 'accessibility', next: 'accessibility' },
  { granted: ['accessibility', 'automation'], lit: 'screen-recording', next: 'screen-recording' },
  { granted: ['accessibility', 'screenRecording'], lit: 'automation', next: 'automation' },
  { granted: ['accessibility', 'screenRecording', 'automation'], lit: 'secure-storage', next: null },
] as const

test('a permission that cannot be read is asked for last and holds nobody', () => {
  const permissions = unknownPermissions()
  // Not required but still not granted: the search passes over both and stops at automation. Once
  // that is granted, the lit row falls back to the first missing one, accessibility.
  permissions.accessibility.required = permissions.screenRecording.required = false
  assert.equal(nextRequiredPermission(permissions), 'automation')
  permissions.automation.state = 'granted'
  assert.equal(nextRequiredPermission(permissions), null)
  assert.equal(listPermissions(permissions).find((row) => row.lit)?.kind, 'accessibility')
})

for (const { granted, lit, next } of cases) {
  test(`with ${granted.join(', ') || 'nothing'} granted, the user is led to ${next ?? 'the next step'}`, () => {
    const permissions = unknownPermissions()
    for (const field of granted) permissions[field].state = 'granted'
    assert.equal(listPermissions(permissions).find((row) => row.lit)?.kind, lit)
    assert.equal(nextRequiredPermission(permissions), next)
  })
}
