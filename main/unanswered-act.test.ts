/*
 * Runs tellingDoubt against a mocked clock, once with an immediate answer and once with none, and
 * keeps the signals it hands out to see which of them were aborted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toFriendlyErrorMessage } from './providers/failure-texts.ts'
import { tellingDoubt } from './unanswered-act.ts'

test('a service that is silent is not told as a missing network, but a long document may take its time', async (t) => {
  // Only setTimeout is mocked, so the tick below moves the wait for an answer and not the longer
  // AbortSignal.timeout.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const signals: AbortSignal[] = []
  const ask = (answer: Promise<Response>) => {
    const send = (signal: AbortSignal) => {
      signals.push(signal)
      // Fails as fetch does, with the reason of the abort.
      const silence = new Promise<never>((_resolve, reject) => {
        signal.onabort = () => reject(signal.reason)
      })
      return Promise.race([answer, silence])
    }
    return tellingDoubt(send, { service: 'GitHub' })
  }
  await ask(Promise.resolve(new Response('The beginning')))
  const unanswered = ask(new Promise(() => {}))
  t.mock.timers.tick(15_000)
  await assert.rejects(unanswered, (error) => {
    assert.equal(toFriendlyErrorMessage(error), 'GitHub gave no answer.')
    return true
  })
  // The first signal outlives the tick because its timer was cleared when the answer began.
  assert.deepEqual(
    signals.map(({ aborted }) => aborted),
    [false, true],
  )
})
