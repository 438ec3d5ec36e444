/*
 * Plays downloads and deletions through the store of local models, over a bridge that answers each
 * of them with one outcome fixed in advance. `openPickers` notes the calls that the store makes to
 * its surroundings, in their order, and hands out the progress callback that the store registered,
 * so that a test can report progress itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Done, ModelPullProgress } from '../../window-bridge/providers.ts'
import { createLocalModels } from './local-models.ts'

function openPickers(outcome: Done) {
  const installed = ['llama3.2:3b', 'qwen3-coder:480b-cloud', 'gpt-oss:20b'].map((name) => ({
    ...{ name, size: 1, modified: '' },
    quantization: null,
  }))
  const calls: string[] = []
  // Replaced while `createLocalModels` runs, as the store subscribes to the progress at once. The
  // function returned below therefore calls the store's own callback.
  let report = (_progress: ModelPullProgress) => {}
  const store = createLocalModels({
    bridge: {
      listLocalModels: async () => installed,
      pullLocalModel: async () => outcome,
      deleteLocalModel: async () => outcome,
      onModelPullProgress(run) {
        report = run
        return () => {}
      },
    },
    refreshAvailableModels: async () => void calls.push('refreshed'),
    modelDeleted: (name) => calls.push(`forgot ${name}`),
  })
  return { store, calls, report: (progress: ModelPullProgress) => report(progress) }
}

test('a download that fails is told, also to who comes back later', async () => {
  const { store, calls, report } = openPickers({ success: false, error: 'Disk full' })
  const pulling = store.getState().pullLocalModel('gemma4:e2b')
  // The pull is deliberately not awaited yet: its entry is already `starting`, and this report
  // replaces it while the download is under way.
  report({ modelName: 'gemma4:e2b', status: 'downloading', total: 10, completed: 5 })
  assert.partialDeepStrictEqual(store.getState().localModelPullProgress, { 'gemma4:e2b': { completed: 5 } })
  assert.deepEqual(await pulling, { success: false, error: 'Disk full' })
  const ended = { 'gemma4:e2b': { status: 'error', error: 'Disk full' } }
  // The error entry replaces the whole report, so `total` and `completed` are gone. The pickers
  // are refreshed even after a failure.
  assert.deepEqual([store.getState().localModelPullProgress, calls], [ended, ['refreshed']])
  assert.ok(!store.getState().localModels.some(({ name }) => name.endsWith('cloud')))
})

test('a deleted model is no longer chosen; one that could not be deleted stays', async () => {
  const deleted = openPickers({ success: true })
  await deleted.store.getState().deleteLocalModel('gpt-oss:20b')
  // The choice is dropped before the pickers refresh.
  assert.deepEqual(deleted.calls, ['forgot gpt-oss:20b', 'refreshed'])
  const kept = openPickers({ success: false, error: 'In use' })
  await kept.store.getState().deleteLocalModel('gpt-oss:20b')
  // A failed deletion returns before anything is listed anew or forgotten.
  assert.deepEqual(kept.calls, [])
})
