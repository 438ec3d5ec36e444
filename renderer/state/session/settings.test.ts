/*
 * Checks the settings part of the session store: what is pushed to the cloud, who decides on the
 * hidden overlay, and how installed orbs share the quick slots. Each test opens a store of its
 * own, so no setting leaks into the next.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createOrbManifest } from '../../../window-bridge/orbs-fixture.ts'
import { pushSessionSettingsOnChange, sessionExtras } from '../session-settings.ts'
import { beginRun, openOverlay, say } from './session-fixture.ts'

test('only the choices that follow the user are pushed to the cloud, never the text of an answer', () => {
  const overlay = openOverlay()
  let pushes = 0
  const stop = pushSessionSettingsOnChange(overlay.store, () => pushes++)
  overlay.report(beginRun, say('Hello'), say(' there'))
  // The three events did change the store, so a push on any change would have been counted here.
  assert.equal(pushes, 0)
  overlay.store.getState().setAssistantMode('agent')
  assert.equal(pushes, 1)
  const extras = sessionExtras(overlay.store.getState())
  assert.partialDeepStrictEqual(extras, { assistantMode: 'agent', chatMode: 'chat', preferredModel: null })
  stop()
})

test('the hidden overlay is as the main process says', async () => {
  const overlay = openOverlay({ 'tarvio:set-ghost-mode': false })
  await overlay.store.getState().setGhostMode(true)
  // The page asked for true and was told false; the answer counts, not the wish.
  assert.equal(overlay.store.getState().ghostMode, false)
})

test('a new orb takes a free slot and comes first; a known one keeps its settings', () => {
  const { store } = openOverlay()
  const { installOrb, updateOrbSetting, uninstallOrb } = store.getState()
  const orb = (id: string) => ({ manifest: createOrbManifest({ id }), installedAt: 1, enabled: true })
  for (const id of ['a', 'b', 'c', 'd', 'e']) installOrb(orb(id))
  updateOrbSetting('a', 'city', 'Rome')
  installOrb(orb('a'))
  uninstallOrb('b')
  const { installedOrbs, orbQuickSlots } = store.getState()
  // Five orbs meet four slots, so 'e' gets none. Installing 'a' again takes no second slot, and
  // the gap left by 'b' is not filled with 'e'.
  assert.deepEqual(orbQuickSlots, { slot1: 'a', slot2: null, slot3: 'c', slot4: 'd' })
  assert.deepEqual(
    installedOrbs.map(({ manifest, settingValues }) => [manifest.id, settingValues.city]),
    [
      ['e', undefined],
      ['d', undefined],
      ['c', undefined],
      ['a', 'Rome'],
    ],
  )
})
