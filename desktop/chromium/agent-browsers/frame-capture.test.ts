/*
 * Plays a page whose pictures arrive late and out of order, by resolving by hand each promise that
 * FrameCapture waits for.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { FrameCapture } from './frame-capture.ts'

test('a picture that takes long shows all the same, unless a later one was quicker', async (t) => {
  const asked: PromiseWithResolvers<string>[] = []
  const shown: string[] = []
  const capture = new FrameCapture({
    takePicture() {
      asked.push(Promise.withResolvers<string>())
      return asked.at(-1)!.promise
    },
    // Four letters are valid base64 for three bytes, so 'slow' comes back unchanged.
    show: (picture) => shown.push(picture.toString('base64')),
  })
  t.after(() => capture.close())
  const answer = async (place: number, picture: string, askedFor: number) => {
    while (asked.length < askedFor) await wait(10)
    asked[place]!.resolve(picture)
    await asked[place]!.promise
  }
  capture.setRate(20)
  await answer(0, 'slow', 2)
  await answer(2, 'next', 3)
  // Began before 'next', which is already shown, so it is dropped.
  await answer(1, 'late', 3)
  await wait(0)
  assert.deepEqual(shown, ['slow', 'next'])
})
