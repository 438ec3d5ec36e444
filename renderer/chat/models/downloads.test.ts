/*
 * Checks the pure functions behind the downloader: how a progress report becomes status, share and
 * size, and how installed names and typed text narrow the recommended list.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeDownload, findModels, modelsToDownload } from './downloads.ts'

test('a download shows how far it is, once that is known', () => {
  // A total of 0 counts as an unknown size, and a missing completed as 0 bytes.
  const steps = [
    [{ status: '' }, { status: 'starting', share: undefined, size: '' }],
    [
      { status: 'pulling', total: 0 },
      { status: 'pulling', share: undefined, size: '' },
    ],
    [
      { status: 'pulling', total: 4.8e9 },
      { status: 'pulling', share: 0, size: '0 GB / 4.8 GB' },
    ],
    [
      { status: 'pulling', total: 4.8e9, completed: 1.2e9 },
      { status: 'pulling', share: 0.25, size: '1.2 GB / 4.8 GB' },
    ],
    [{ status: 'error' }, null],
    [undefined, null],
  ] as const
  for (const [progress, shown] of steps) assert.deepEqual(describeDownload(progress), shown)
})

test('models are found by id and label, without those that are installed', () => {
  const missing = modelsToDownload([{ name: 'gemma4:e2b' }])
  // The spaces and capitals must not matter, since findModels trims and lowercases what was typed.
  const found = findModels(missing, ' GEMMA ').map(({ id }) => id)
  assert.deepEqual(found, ['gemma4:e4b', 'gemma4:26b', 'gemma4:31b'])
})
