/*
 * Runs `CloudRequests.send` against a scripted `fetch` and checks two things: which delivery it
 * reports and how often it asked. Each row of the table becomes one test, and mocked timers let
 * the waits between tries pass at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { CloudRequests } from './cloud-requests.ts'

/**
 * A status of 0 makes `fetch` throw, as when there is no network. The fourth status of the last
 * row must stay unused.
 */
const answers: { rule: string; statuses: number[]; delivery: string; requests: number }[] = [
  { rule: 'a refused token is not tried again', statuses: [401], delivery: 'failed', requests: 1 },
  { rule: 'a request that is refused for good is not tried again', statuses: [404], delivery: 'refused', requests: 1 },
  { rule: 'an outage of a moment is waited for', statuses: [503, 0, 200], delivery: 'accepted', requests: 3 },
  { rule: 'a longer outage ends the third try', statuses: [503, 503, 503, 200], delivery: 'failed', requests: 3 },
]
for (const { rule, statuses, delivery, requests } of answers) {
  test(rule, async (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] })
    for (const level of ['warn', 'error'] as const) t.mock.method(console, level, () => {})
    let asked = 0
    const cloud = new CloudRequests({
      getConfig: async () => ({ workerBaseUrl: 'http://worker' }),
      getToken: async () => 'token',
      fetch: async () => {
        const status = statuses[asked++]!
        if (status === 0) throw new TypeError('fetch failed')
        return new Response(null, { status })
      },
    })
    let outcome: string | undefined
    void cloud.send('ada', 'POST', '/sync/chats', {}, 'chats').then((answer) => {
      outcome = answer
    })
    // The retry timer exists only once the failed answer has been handled, so each round lets
    // promises settle before it fires timers.
    while (!outcome) {
      await turn()
      t.mock.timers.runAll()
    }
    assert.deepEqual([outcome, asked], [delivery, requests])
  })
}
