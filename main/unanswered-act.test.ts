import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toFriendlyErrorMessage } from './providers/failure-texts.ts'
import { tellingDoubt } from './unanswered-act.ts'

test('a service that is silent is not told as a missing network', async () => {
  const timeout = Promise.reject(new DOMException('The operation was aborted due to timeout', 'TimeoutError'))
  await assert.rejects(tellingDoubt(timeout, 'GitHub'), (error) => {
    assert.equal(toFriendlyErrorMessage(error), 'GitHub gave no answer.')
    return true
  })
})
