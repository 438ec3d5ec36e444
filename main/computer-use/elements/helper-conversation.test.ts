/*
 * Runs HelperConversation against real Node child processes, with setTimeout mocked so that answer
 * timeouts and restart delays pass only when a test ticks the clock. converse builds one
 * conversation, counts its launches and gathers its log lines. The first test takes a single
 * conversation through timeout, abort, crash and close, so its steps depend on their order. The
 * second gives it a script that exits at once and follows the restarts through the log.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { HelperConversation } from './helper-conversation.ts'

/** Answers each request with it, but for those that tell it to be silent or to end. */
const HELPER = `
  console.log('{"ready":true}')
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { ends, isSilent } = JSON.parse(line)
    if (ends) process.exit(1)
    if (!isSilent) console.log(line)
  })`

function converse(script = HELPER) {
  const lines: string[] = []
  let starts = 0
  const helper = new HelperConversation({
    name: 'AX bridge',
    environment: {},
    log: (line) => lines.push(line),
    launch: async () => {
      starts++
      return { command: process.execPath, args: ['-e', script], env: {} }
    },
  })
  return { helper, lines, countStarts: () => starts }
}

test('an answer that never comes is not taken from the next request, nor does an ended program stay away', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { helper, countStarts } = converse()
  await assert.rejects(helper.ask({}, ''), /AX bridge not running/)
  await helper.start()
  // Both requests are under way at once; the echoed numbers show that answers are handed out in
  // sending order.
  assert.deepEqual(await Promise.all([helper.ask({ at: 1 }, ''), helper.ask({ at: 2 }, '')]), [{ at: 1 }, { at: 2 }])

  // The rejection is awaited only after the tick, so its handler has to be attached here.
  const silent = assert.rejects(
    helper.ask({ isSilent: true }, 'AX command timeout: click on 0.1'),
    /timeout: click on 0\.1/,
  )
  t.mock.timers.tick(3_000)
  await silent
  // Giving up has already begun a new launch, which can not be ready yet; the start() below joins
  // it instead of launching twice.
  assert.equal(helper.isReady, false)
  await helper.start()
  assert.deepEqual(await helper.ask({ at: 3 }, ''), { at: 3 })

  const user = new AbortController()
  const pressing = helper.ask({ isSilent: true }, '', user.signal)
  user.abort(new Error('User pressed escape'))
  await assert.rejects(pressing, /escape/)
  assert.equal(helper.isReady, false, 'it would press the button all the same')
  await helper.start()

  await assert.rejects(helper.ask({ ends: true }, ''), /AX bridge process crashed/)
  // The crash rejects the request and sets the restart timer in one go, so the timer exists by
  // now. Readiness had reset the count, hence 500 ms.
  t.mock.timers.tick(500)
  await helper.start()
  assert.deepEqual(await helper.ask({ at: 4 }, ''), { at: 4 })
  // One launch at first, then one each after the timeout, the abort and the crash.
  assert.equal(countStarts(), 4)

  const last = assert.rejects(helper.ask({ isSilent: true }, ''), /AX bridge shutting down/)
  helper.close()
  await last
  await helper.start()
  assert.equal(countStarts(), 4)
})

test('a program that can not stay is started three times more, and then left alone', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { helper, lines, countStarts } = converse('process.exit(1)')
  // Exits of real processes arrive through the event loop, which the mocked clock does not move.
  const until = async (isTrue: () => boolean) => {
    while (!isTrue()) await setImmediate()
  }
  await helper.start()
  // No launch gets ready, so the count is never reset and the delay doubles: 500 * 2 ** 0, 2 ** 1,
  // 2 ** 2.
  for (const [attempt, delayMs] of [500, 1_000, 2_000].entries()) {
    await until(() => lines.includes(`[ax-bridge] Restarting in ${delayMs}ms (attempt ${attempt + 1}/3)`))
    t.mock.timers.tick(delayMs)
  }
  await until(() => lines.filter((line) => line.includes('Process exited')).length === 4)
  // Far beyond any delay: a fifth launch would be counted within this tick.
  t.mock.timers.tick(60_000)
  assert.equal(countStarts(), 4)
  assert.equal(helper.isReady, false)
})
