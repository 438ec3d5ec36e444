/*
 * Runs the assembled bridge against a fake link that records what is sent, answers where a test
 * has set an answer, and lets the test push messages as the main process would. Together the tests
 * fix the promises pages rely on: which arguments go out, when a request rejects or falls back,
 * and how subscriptions end. Each test gets a fresh link and bridge, so recorded messages and
 * answers don't carry over.
 */
import assert from 'node:assert/strict'
import test, { beforeEach, mock } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { FakePageLink } from '../test/fakes/page-link.ts'
import { createTarvioBridge, type TarvioBridge } from './tarvio-bridge.ts'

mock.method(console, 'warn', () => {})

let link: FakePageLink
let tarvio: TarvioBridge
beforeEach(() => {
  link = new FakePageLink()
  tarvio = createTarvioBridge(link)
})

const click = { type: 'click' }
/**
 * Each `sends` is the complete list of messages in order, so one too many fails the test as well.
 */
const sent: { rule: string; call: () => unknown; sends: unknown[][] }[] = [
  {
    rule: 'a request forwards its own arguments and no more',
    // The cast gets the stray fourth argument past the compiler. Pages can do the same unnoticed
    // by passing a method straight to an event handler.
    call: () => (tarvio.channelsAddMember as (...args: unknown[]) => unknown)('general', 'agent', 'user', click),
    sends: [['tarvio:channels-add-member', 'general', 'agent', 'user']],
  },
  {
    rule: 'a message drops a stray argument too',
    call: () => (tarvio.hideWindow as (event: unknown) => void)(click),
    sends: [['tarvio:hide-window']],
  },
  {
    rule: 'a packed record has no field for an absent argument',
    call: () => tarvio.importAgent({ name: 'Ada' }),
    sends: [['tarvio:agent-marketplace-import', { config: { name: 'Ada' } }]],
  },
  {
    rule: 'click-through always sends its options',
    call: () => tarvio.setIgnoreMouseEvents(true),
    sends: [['tarvio:set-ignore-mouse-events', true, {}]],
  },
  {
    rule: 'a tab gets its new session also when the old one could not be deleted',
    // The fake has no answer for closing the tab, so that request rejects; the session must be
    // created nevertheless.
    call: () => tarvio.resetTabSession('tab'),
    sends: [
      ['tarvio:close-tab', 'tab'],
      ['tarvio:create-session', 'tab'],
    ],
  },
]

for (const { rule, call, sends } of sent) {
  test(rule, async () => {
    // Most of these channels have no answer in the fake, so the rejections are expected and must
    // not fail the test.
    await Promise.allSettled([call()])
    // Lets pending promise callbacks run first, since a call may send its second message only
    // after the first has settled.
    await settled()
    assert.deepEqual(link.sent, sends)
  })
}

test('a request fails with the error of the main process', async () => {
  link.answer('dori:list-agents', () => {
    throw new Error('the agents are not loaded')
  })
  await assert.rejects(tarvio.listAgents(), { message: 'the agents are not loaded' })
})

test('a request with a fallback never fails and never answers another shape', async () => {
  // Three situations for one request: no handler gives the fallback, the number 7 fails the text
  // check and gives it too, and '1.2.3' comes through.
  assert.equal(await tarvio.appVersion(), '0.0.0')
  assert.deepEqual(await tarvio.syncRunMigration(), {
    ok: false,
    error: "No handler registered for 'sync:run-migration'",
  })
  link.answer('sync:app-version', () => 7)
  assert.equal(await tarvio.appVersion(), '0.0.0')
  link.answer('sync:app-version', () => '1.2.3')
  assert.equal(await tarvio.appVersion(), '1.2.3')
})

test('ending a subscription leaves the others, even of the same callback', () => {
  const callback = mock.fn()
  // Both subscriptions use the same function, so they can't be told apart by it. The first push
  // arrives twice, the one after `unsubscribe` once.
  const unsubscribe = tarvio.onThemeChange(callback)
  tarvio.onThemeChange(callback)
  link.push('tarvio:theme-changed', true)
  unsubscribe()
  link.push('tarvio:theme-changed', false)
  assert.deepEqual(
    callback.mock.calls.map((call) => call.arguments),
    [[true], [true], [false]],
  )
})

test('a guarded subscription survives a callback that throws', () => {
  const versions: string[] = []
  tarvio.update.onDownloaded(() => {
    throw new Error('a fault of the page')
  })
  // Registered after the one that throws, so it hears the version only if that error is contained.
  tarvio.update.onDownloaded(({ version }) => versions.push(version))
  link.push('update:downloaded', { version: '1.2.3' })
  assert.deepEqual(versions, ['1.2.3'])
})

test('a page sees the frames of the agent it asked for, until it has seen enough', () => {
  const frames: string[] = []
  const unsubscribe = tarvio.onEmbeddedBrowserFrame('ada', (dataUrl) => frames.push(dataUrl))
  // Subscribes and leaves at once. The main process must not hear of it, as the first subscriber
  // still needs the frames.
  tarvio.onEmbeddedBrowserFrame('ada', () => {})() // another part of the page, which looks for a moment
  link.push('tarvio:eb-frame-update', { agentId: 'bob', dataUrl: 'data:1' })
  link.push('tarvio:eb-frame-update', { agentId: 'ada', dataUrl: '' })
  link.push('tarvio:eb-frame-update', { agentId: 'ada', dataUrl: 'data:2' })
  unsubscribe()
  link.push('tarvio:eb-frame-update', { agentId: 'ada', dataUrl: 'data:3' })
  unsubscribe() // once more
  tarvio.onEmbeddedBrowserFrame('ada', () => {})
  assert.deepEqual(frames, ['data:2'])
  // One message when the first subscriber comes and one when the last goes. The repeated
  // `unsubscribe` sends nothing, and a new subscriber afterwards starts the frames again.
  assert.deepEqual(link.sent, [
    ['tarvio:eb-subscribe-frames', 'ada'],
    ['tarvio:eb-unsubscribe-frames', 'ada'],
    ['tarvio:eb-subscribe-frames', 'ada'],
  ])
})
