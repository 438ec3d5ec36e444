/*
 * Checks the order in which ReplaySource fetches pictures and the limits of the time texts, using
 * a hand-made bridge that logs each file it is asked for.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ReplaySource } from './replay-source.ts'
import { formatElapsed, formatRelative, runsChanged } from './replay-texts.ts'

test('what is looked at comes first, what has gone out of sight not at all, and each picture once', async () => {
  const asked: string[] = []
  // Holding back the answer for 'a' keeps the queue busy, so the later wishes pile up and their
  // order can be seen.
  const first = Promise.withResolvers<string>()
  const source = new ReplaySource('ada', {
    browserRecordingGetRun: async () => [],
    browserRecordingGetScreenshot(_agentId, file) {
      asked.push(file)
      return file === 'a' ? first.promise : Promise.resolve(file === 'broken' ? null : `picture of ${file}`)
    },
  })
  const shown: string[] = []
  const wish = (file: string, isNext = false, signal = new AbortController().signal) =>
    source.wishPicture(file, isNext, signal, (picture) => shown.push(picture))
  for (const file of ['a', 'broken', 'b', 'b']) wish(file)
  wish('gone', false, AbortSignal.abort())
  // 'c' goes to the front of the queue but cannot overtake 'a', whose fetch has already begun.
  wish('c', true)
  first.resolve('picture of a')
  // Lets the promise callbacks of the whole queue run before the results are compared.
  await new Promise(setImmediate)
  // 'b' is kept by now, so it is shown at once without another request.
  wish('b')
  // The second queued 'b' finds the picture of the first, and 'gone' was aborted before its turn,
  // so neither is asked for. 'broken' is asked for but yields null and is never shown.
  assert.deepEqual(asked, ['a', 'c', 'broken', 'b'])
  assert.deepEqual(
    shown,
    ['a', 'c', 'b', 'b', 'b'].map((file) => `picture of ${file}`),
  )
})

test('times and changes of recorded runs', () => {
  const ago = (seconds: number) => formatRelative(0, seconds * 1_000)
  assert.deepEqual([59, 60, 86_399].map(ago), ['just now', '1m ago', '23h ago'])
  assert.deepEqual([-5, 75_000, 3_725_000].map(formatElapsed), ['0:00', '1:15', '62:05'])
  const run = { runId: 'a', startedAt: 1, endedAt: 2, actionCount: 1, firstScreenshot: null }
  // A changed screenshot alone does not count as a change.
  assert.equal(runsChanged([run], [{ ...run, firstScreenshot: 'x' }]), false)
  assert.equal(runsChanged([run], [{ ...run, actionCount: 2 }]), true)
})
