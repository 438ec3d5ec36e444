import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ReplayPictures } from './replay-pictures.ts'
import { formatElapsed, formatRelative, runsChanged } from './replay-texts.ts'

test('pictures come one after the other, first the one that is looked at, and each is fetched once', async () => {
  const asked: string[] = []
  let loading = 0
  const pictures = new ReplayPictures(async (file) => {
    asked.push(file)
    assert.equal(++loading, 1)
    await new Promise(setImmediate)
    loading--
    return file === 'gone' ? null : `picture of ${file}`
  })
  const shown = await Promise.all([pictures.get('a'), pictures.get('b'), pictures.get('gone'), pictures.get('c', true)])
  assert.deepEqual(shown, ['picture of a', 'picture of b', null, 'picture of c'])
  await pictures.get('b')
  assert.deepEqual(asked, ['a', 'c', 'b', 'gone'])
})

test('times and changes of recorded runs', () => {
  const ago = (seconds: number) => formatRelative(0, seconds * 1_000)
  assert.deepEqual([59, 60, 86_399].map(ago), ['just now', '1m ago', '23h ago'])
  assert.deepEqual([-5, 75_000, 3_725_000].map(formatElapsed), ['0:00', '1:15', '62:05'])
  const run = { runId: 'a', startedAt: 1, endedAt: 2, actionCount: 1, firstScreenshot: null }
  assert.equal(runsChanged([run], [{ ...run, firstScreenshot: 'x' }]), false)
  assert.equal(runsChanged([run], [{ ...run, actionCount: 2 }]), true)
})
