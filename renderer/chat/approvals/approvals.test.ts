/*
 * Runs the approvals store against a fake page link and mocked time, and checks the pure parameter
 * formatting beside it. The store test pushes events as the main process would, then reads the
 * waiting ids and the messages sent back. Its steps share one store and one clock, so their order
 * and the minutes passed matter.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { FakePageLink } from '../../../test/fakes/page-link.ts'
import { createTarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { countDown, createApprovals, describeParameters } from './approvals.ts'

const MINUTE_MS = 60_000

function openPage() {
  // This comes before the store is created, because Date.now is handed over there and must already
  // be the mocked one, moving in step with setTimeout.
  mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const link = new FakePageLink()
  link.answer('dori:respond-approval', () => ({ success: true }))
  const store = createApprovals({ bridge: createTarvioBridge(link), now: Date.now })
  const ask = (approvalId: string, waitedMs?: number) =>
    link.push('tarvio:agent-approval-request', {
      approvalId,
      agentId: 'a',
      agentName: 'Ada',
      toolName: 't',
      timestamp: 1,
      waitedMs,
    })
  return { link, ask, get: store.getState, waiting: () => store.getState().waiting.map(({ approvalId }) => approvalId) }
}

test('a request is answered once, and leaves when the main process no longer waits for it', (t) => {
  t.after(() => mock.timers.reset())
  const { link, ask, get, waiting } = openPage()
  ask('first')
  // If this duplicate were listed, the second respond below would find it and send another answer.
  ask('first', 1)
  mock.timers.tick(4 * MINUTE_MS)
  ask('second')
  assert.equal(countDown(get().waiting[0]!, Date.now()).text, '1:00')
  get().respond('first', true)
  get().respond('first', false)
  const sent = { approvalId: 'first', approved: true, agentId: 'a', agentName: 'Ada', toolName: 't', timestamp: 1 }
  assert.deepEqual(link.sent, [['dori:respond-approval', sent]])

  // Asked at minute 4 with 2 minutes already waited, it expires at minute 7, so 1:00 is left at
  // minute 6.
  ask('third', 2 * MINUTE_MS)
  mock.timers.tick(2 * MINUTE_MS)
  assert.equal(countDown(get().waiting[1]!, Date.now()).text, '1:00', 'it waited behind another')
  mock.timers.tick(3 * MINUTE_MS)
  // At minute 9 "second" has run out as well. Expiry sends nothing, so the count stays at 1.
  assert.deepEqual([waiting(), link.sent.length], [[], 1])

  ask('fourth')
  const tellStatus = (status: string) => link.push('tarvio:agent-status-update', [{ id: 'a', status }])
  tellStatus('pending_approval')
  assert.deepEqual(waiting(), ['fourth'])
  tellStatus('stopped')
  assert.deepEqual(waiting(), [])
})

test('a long value is cut short, but the user can see all of it', () => {
  const command = `${'x'.repeat(200)}; rm -r ~`
  const [shown, number] = describeParameters({ command, retries: 3 })
  assert.deepEqual(shown, { name: 'command', short: `${'x'.repeat(200)}...`, whole: command })
  assert.equal(number?.short, '3')
})

test('a command cannot pass for another one, nor hide its end below blank lines', () => {
  // The 30 line breaks and 300 spaces shrink only in the short form; the whole one keeps them.
  const [shown] = describeParameters({ command: `ls \u202etxt.a mr${'\n'.repeat(30)}rm -r ~${' '.repeat(300)}| sh` })
  assert.equal(shown?.short, 'ls \\u202etxt.a mr\nrm -r ~ | sh')
  assert.match(shown!.whole, /mr\n{30}rm/)
})
