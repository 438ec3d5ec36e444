/*
 * Drives `ProviderStart` with a manager and a store held in memory, and judges it by the log lines
 * it leaves.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomApiProvider } from '../providers/custom-api-store.ts'
import { createAttempt } from './attempt.ts'
import { ProviderStart } from './provider-start.ts'

test('providers are prepared once for each account, and a faulty endpoint keeps no other back', () => {
  const lines: string[] = []
  const log = (line: string) => lines.push(line)
  const providerStart = new ProviderStart({
    providerManager: {
      initialize() {},
      registerCustomApi({ id }) {
        if (id === 'faulty') throw new Error('no address')
      },
    },
    customApiStore: {
      // The faulty endpoint comes first: if its error escaped its own attempt, the loop would end
      // before the good one.
      list: () => [endpoint('faulty', 'Old'), endpoint('good', 'New')],
    },
    attempt: createAttempt(log),
    log,
  })
  providerStart.initProvidersOnce('boot')
  const prepared = [
    '[providers] initializing (boot)',
    '[custom-api] register failed Old: no address',
    '[custom-api] registered New (good)',
  ]
  assert.deepEqual(lines, prepared)

  providerStart.initProvidersOnce('onboarding finish')
  assert.deepEqual(lines, prepared)

  providerStart.forget()
  providerStart.initProvidersOnce('profile switch')
  // The first call wrote three lines and the second none; after `forget` has cleared the flag, the
  // same three steps run again, which makes six.
  assert.equal(lines.length, 6)
})

function endpoint(id: string, name: string): CustomApiProvider {
  const address = { baseUrl: 'http://127.0.0.1:1', modelId: 'm', providerType: 'openai-compatible' } as const
  return { id, name, ...address, apiKey: 'key', kind: 'chat', iconUrl: null, addedAt: 1 }
}
