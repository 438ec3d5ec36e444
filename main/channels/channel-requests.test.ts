/*
 * Sends page requests through a real call registry to the real stores, with stubs for the
 * dispatch, the engine and the windows. The tests check in whose name a message is stored, what a
 * page can reach while another organisation is shown, and what the user may change of an agent's
 * work. One list collects dispatches, pushes and log lines alike, so that their order can be
 * compared too.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { DeliberationSession } from '../../window-bridge/channels.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { createChannelStores } from './channel-fixture.ts'
import { answerChannelRequests } from './channel-requests.ts'

/** A page that shows one organisation at a time. Ada works in the garden. */
function openPage(t: TestContext) {
  const stores = createChannelStores(t)
  const calls = new PageCallRegistry()
  // A test switches the organisation by setting `orgId`; the answers ask for it again at each
  // request. Null shows everything.
  const shown: { orgId: string | null } = { orgId: null }
  /** What happened, in order. */
  const events: string[] = []
  // Stands for the engine and returns the session untouched: an answer that is not null shows that
  // the request got through.
  const steer = (sessionId: string) => stores.deliberationStore.getDeliberationSession(sessionId) as DeliberationSession
  answerChannelRequests(calls.answer, {
    ...stores,
    channelDispatch: {
      // Notes the message and then fails, so every post in these tests also takes the path on
      // which waking the agents goes wrong.
      dispatchChannelMessage({ body }) {
        events.push(`dispatch ${body}`)
        throw new Error('nobody there')
      },
    },
    channelDeliberationEngine: { pauseSession: steer, resumeSession: steer, closeSession: steer },
    // Ada is the only agent with a configuration.
    getAgentConfig: (agentId) => (agentId === 'ada' ? { orgId: 'garden' } : undefined),
    getActiveOrgIdHint: () => shown.orgId,
    broadcastToWindows: ((channel: string) => events.push(channel)) as PushToPages,
    logMain: (line) => events.push(line),
  })
  // Adds the prefix that the channel requests share: 'list' goes out as 'tarvio:channels-list'.
  // The empty object takes the place of the sender.
  const ask = (channel: string, ...args: unknown[]) => calls.request({} as never, `tarvio:channels-${channel}`, args)
  return { ...stores, ask, shown, events }
}

test('a message is stored, handed to the agents and only then shown; a failure to wake them does not undo it', async (t) => {
  const { ask, events, channelStore } = openPage(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user' })
  // Claims to be from Ada. The answer has to name the user all the same, because the page does not
  // decide who the author is.
  const message = { channelId, body: 'Hi', authorKind: 'agent', authorId: 'ada' }
  assert.partialDeepStrictEqual(await ask('post-message', message), {
    body: 'Hi',
    authorKind: 'user',
    authorId: 'user',
  })
  // The failure is logged between dispatch and push, and the push still comes.
  assert.deepEqual(events, [
    'dispatch Hi',
    '[channel-dispatcher] dispatch failed: nobody there',
    'channel:message-posted',
  ])
})

test('what belongs to another organisation cannot be seen or changed', async (t) => {
  const { ask, shown, events, channelStore, deliberationStore } = openPage(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user', orgId: 'garden' })
  // Names no organisation and therefore belongs to the default one, which is shown further down.
  const { id: elsewhere } = channelStore.createChannel({ name: 'Kitchen', createdBy: 'user' })
  const { id } = channelStore.postMessage({ channelId, authorKind: 'user', authorId: 'user', body: 'Hi' })
  channelStore.postMessage({ channelId, authorKind: 'agent', authorId: 'ada', body: 'Hello' })
  const deliberation = { channelId, rootMessageId: id, goal: 'Decide', participantAgentIds: ['ada'] }
  const { id: sessionId } = deliberationStore.createDeliberationSession(deliberation)
  shown.orgId = 'default-org'
  // Each entry holds a request, its arguments and the empty answer expected. The ids all exist, so
  // a request that forgot to look at the organisation would return or change something real.
  const hidden: [request: string, args: unknown[], answer: unknown][] = [
    ['list-for-agent', ['ada'], []],
    ['get', [channelId], null],
    ['update', [channelId, { name: 'Mine' }], null],
    ['delete', [channelId], { ok: false, reason: 'error', detail: 'channel not found' }],
    ['add-member', [channelId, 'ada', 'user'], null],
    ['remove-member', [channelId, 'user'], undefined],
    ['list-members', [channelId], []],
    ['list-messages', [channelId], []],
    ['list-thread', [id], []],
    ['edit-message', [id, 'Mine'], null],
    ['delete-message', [id], undefined],
    ['remove-reaction', [id, 'user', '👍'], undefined],
    ['list-reactions', [id], []],
    ['list-channel-reactions', [channelId], []],
    ['list-last-message-timestamps', [], []],
    ['list-deliberations', [channelId], []],
    ['pause-deliberation', [sessionId], null],
  ]
  for (const [request, args, answer] of hidden) assert.deepEqual(await ask(request, ...args), answer, request)
  // Posting and reacting have no empty answer to give, so they reject, in the words used for
  // something that does not exist.
  await assert.rejects(ask('post-message', { channelId, body: 'Hi' }), /^Error: channel not found$/)
  await assert.rejects(ask('add-reaction', { messageId: id, emoji: '👍' }), /^Error: message not found$/)
  assert.deepEqual(await ask('list'), [channelStore.getChannel(elsewhere)])
  // No window has heard of a change. The filter leaves out the log lines of the two rejected
  // requests, which start with a bracket.
  assert.deepEqual(
    events.filter((event) => event.startsWith('channel:')),
    [],
  )

  // The same page now sees the other side: Garden is listed, Kitchen is not, and the session can
  // be paused.
  shown.orgId = 'garden'
  assert.deepEqual(await ask('list'), [channelStore.getChannel(channelId)])
  assert.partialDeepStrictEqual(await ask('pause-deliberation', sessionId), { id: sessionId })
  // The channel is visible here, so the refusal is about the parent alone, an id that belongs to
  // no message.
  const reply = { channelId, body: 'Hi', parentMessageId: 'elsewhere' }
  await assert.rejects(ask('post-message', reply), /^Error: thread parent not found$/)
})

test('the user changes only what the user wrote', async (t) => {
  const { ask, events, channelStore } = openPage(t)
  const { id: channelId } = channelStore.createChannel({
    name: 'Main',
    createdBy: 'seeder',
    orgId: 'o',
    seedKind: 'main',
  })
  // No organisation is shown in this test, so nothing is hidden and the refusals below come from
  // the author alone.
  const { id } = channelStore.postMessage({ channelId, authorKind: 'agent', authorId: 'ada', body: 'Hello' })
  const emoji = '👍'
  channelStore.addReaction({ messageId: id, authorKind: 'agent', authorId: 'ada', emoji })
  assert.equal(await ask('edit-message', id, 'Mine'), null)
  await ask('delete-message', id)
  // Names Ada as the author of the reaction. The request removes only the user's own, so hers has
  // to stay.
  await ask('remove-reaction', id, 'ada', emoji)
  assert.equal(channelStore.getMessage(id)?.body, 'Hello')
  assert.equal(channelStore.listReactions(id).length, 1)

  // The same sentence reaches the page as detail and the log behind its tag.
  const detail = `Channel ${channelId} is protected (delete-main)`
  assert.deepEqual(await ask('delete', channelId), { ok: false, reason: 'protected', detail })
  assert.equal(events.at(-1), `[channel-store] deleteChannel failed: ${detail}`)
  // With `force` even the main channel goes.
  assert.deepEqual(await ask('delete', channelId, { force: true }), { ok: true })
  assert.equal(channelStore.getChannel(channelId), null)
})
