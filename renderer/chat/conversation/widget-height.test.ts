/*
 * Drives `WidgetHeight` on mocked timers, with a fake frame that can report back after a change as
 * a real widget would. The tests cover plain following, a widget that keeps outgrowing its frame,
 * and slow unfolding.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { WidgetHeight } from './widget-height.ts'

function createFrame(t: TestContext) {
  // The clock starts far from 0, because `#changedAt` begins at 0 and a first report within 250 ms
  // of it would count as an answer.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
  const frame = { height: 150, answer: (_height: number) => {} }
  const reports = new WidgetHeight((height) => {
    frame.height = height
    setTimeout(() => frame.answer(height), 16)
  })
  return {
    frame,
    reports,
    pass: (ms: number) => {
      // Small steps let a timer that was set inside a callback fire at its own time.
      for (let at = 0; at < ms; at += 16) t.mock.timers.tick(16)
    },
  }
}

test('a frame is as high as its widget', (t) => {
  const { frame, reports } = createFrame(t)
  reports.follow(240.2)
  assert.equal(frame.height, 241)
  reports.follow(180)
  assert.equal(frame.height, 180)
})

// From 170 the eight answers lead to 330, the delayed report sets 350, and the answer to that one
// is ignored.
test('a widget that is always higher than its frame stops growing', (t) => {
  const { frame, reports, pass } = createFrame(t)
  frame.answer = (height) => reports.follow(height + 20)
  reports.follow(170)
  pass(10_000)
  assert.ok(frame.height < 400, `${frame.height}`)
})

// 200 to 280 are followed at once and 290 to 430 are put off; 440 comes 256 ms after the last
// change, so the count starts afresh.
test('a widget that unfolds slowly ends at its full height', (t) => {
  const { frame, reports, pass } = createFrame(t)
  for (let height = 200; height <= 500; height += 10) {
    reports.follow(height)
    pass(16)
  }
  pass(500)
  assert.equal(frame.height, 500)
})
