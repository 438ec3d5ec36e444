/*
 * Tests the channel and chat stores, and the text and transcript helpers around them, without a
 * window or a real main process. The store tests start from openChannels, which builds both stores
 * on one fake bridge; a test sets the answers, runs actions and then compares getState() or the
 * recorded calls. Answers are looked up when a request is made, so a test can swap them between
 * two steps. The helpers get plain values and are compared by what they return. The two tests of
 * followChannels share the sessions store, and the second passes only while its browser panel
 * still belongs to ada.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { create } from 'zustand'
import type { AgentTranscriptLine } from '../../window-bridge/agent-data.ts'
import type { Channel } from '../../window-bridge/channels.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { followChannels } from '../shell/follow-channels.ts'
import type { MessageToPush } from '../state/sync/cloud-push.ts'
import { createChannelStore, sortChannels } from './channel-store.ts'
import { createChatStore } from './chat-store.ts'
import { mergeCloudChannels, mergeCloudMessages } from './cloud-channels.ts'
import { findTimed, groupBySender } from './messages/groups.ts'
import { keepLineBreaks } from './messages/own-line-breaks.ts'
import { isNarrationLine } from './narration.ts'
import { formatElapsed, formatTime, prettifyToolName, truncate } from './texts.ts'
import {
  type ChatPageMessage,
  extractAgentDmMeta,
  findSentMessage,
  hasReply,
  transcriptToMessages,
} from './transcript-messages.ts'

/**
 * The name equals the id unless a test overrides it, so the tests of order can compare ids. The
 * creation time of 5 matters where rows from the cloud are compared by age.
 */
const channel = (id: string, more: Partial<Channel> = {}) =>
  ({ id, name: id, seedKind: null, createdAt: 5, ...more }) as Channel

/** A main process that answers each request with what the test gives it. */
function openChannels(answers: Record<string, unknown> = {}) {
  const calls: unknown[][] = []
  const pushed: string[] = []
  // The call is noted before its answer is looked up, so failed requests are recorded too. An
  // Error becomes a rejection, a function is called with the arguments, and anything else resolves
  // as it stands; a name without an answer resolves to undefined.
  const answer = (name: string, args: unknown[]) => {
    calls.push([name, ...args])
    const given = answers[name]
    return given instanceof Error
      ? Promise.reject(given)
      : Promise.resolve(typeof given === 'function' ? given(...args) : given)
  }
  // Each property read gives a function that records its call under that name, so the stores can
  // use bridge methods that no test has listed.
  const bridge = new Proxy(
    {},
    {
      get:
        (_target, name: string) =>
        (...args: unknown[]) =>
          answer(name, args),
    },
  ) as TarvioBridge
  // Chats and messages leave their ids in one list, in the order of the pushes.
  const cloud = {
    pushChat: ({ id }: { id: string }) => void pushed.push(id),
    pushMessage: ({ id }: MessageToPush) => void pushed.push(id),
  }
  return {
    bridge,
    calls,
    answers,
    pushed,
    channels: createChannelStore({ bridge, cloud }),
    chat: createChatStore({ bridge, cloud }),
  }
}

test('a transcript reads as the chat that it was', () => {
  const said = (role: string, content: string, more: object = {}): AgentTranscriptLine => ({
    role,
    content,
    displayMode: 'chat',
    timestamp: 1,
    ...more,
  })
  // The lines cover what is left out of the chat (tool output, a cron run, a hidden line, a bare
  // attachment, a recorded reflection) as well as what is merged or kept.
  const messages = transcriptToMessages([
    said('user', '[Chat message from the user, who sees this]\n\nHello'),
    said('user', '> Replying to Ada: the plan\n\nWhich one?'),
    said('assistant', 'One\n\n\n\nmoment [tarvio-attach: /a/b.pdf]', { timestamp: '1970-01-01T00:00:02Z' }),
    said('tool', 'output'),
    said('assistant', 'by the clock', { source: 'cron' }),
    said('assistant', 'hidden', { displayMode: 'hidden' }),
    said('assistant', '[tarvio-attach: /only.pdf]'),
    said('assistant', 'Recorded reflection via the reflect tool: more care'),
    said('assistant', 'Done\n\nGot it — I recorded a reflection', {
      timestamp: 3_000,
      narrationContent: ' Let me see ',
    }),
    said('user', 'line one\nline two', { timestamp: 4_000 }),
    said('user', 'And then?', { timestamp: 5_000 }),
  ])
  assert.deepEqual(
    messages.map(({ id, content, timestamp, replyTo }) => [id, content, timestamp, replyTo?.senderName]),
    [
      ['t-0', 'Hello', 1, undefined],
      ['t-1', 'Which one?', 1, 'Ada'],
      ['t-2', 'One\n\nmoment\n\nDone', 3_000, undefined],
      ['t-9', 'line one\nline two', 4_000, undefined],
      ['t-10', 'And then?', 5_000, undefined],
    ],
  )
  assert.equal(messages[2]!.narrationContent, 'Let me see')
  const sent = (content: string, timestamp = 1) => ({ ...messages[0]!, id: 'sent', content, timestamp })
  // Space around the text does not matter, but other words do, and a line at time 1 cannot be a
  // message that was sent at time 2.
  assert.deepEqual(
    [sent(' Hello'), sent('Hello again'), sent('Hello', 2)].map((message) => findSentMessage(messages, message)),
    [messages[0], undefined, undefined],
  )
  // Here t-0 already belongs to another sent message, so the same words must not match it a second
  // time.
  assert.equal(findSentMessage(messages, sent('Hello'), new Map([['t-0', 'an earlier one']])), undefined)
  // The merged message t-2 also ends in "Done", but at 3_000; a reply from 6_000 must not be taken
  // for it.
  const reply = { ...messages[2]!, content: 'Done', timestamp: 6_000 }
  assert.deepEqual([hasReply(messages, reply), hasReply([...messages, reply], reply)], [false, true])
  const [answers] = transcriptToMessages([
    said('assistant', 'One'),
    said('assistant', 'Two', { blocks: [{ type: 'text', text: 'Two' }] }),
  ])
  // Only the second line brought blocks, yet the blocks of the merged message must spell out its
  // whole content, the first line and the gap included.
  assert.equal(answers!.blocks!.map(({ text }) => text).join(''), answers!.content)
  // The line at 99 lies beyond the limit of 10 and is ignored, so the last message is at 9 and not
  // at 99.
  assert.deepEqual(
    extractAgentDmMeta(
      [
        said('user', 'a', { timestamp: 9 }),
        said('assistant', 'b', { timestamp: 7 }),
        said('user', 'by a clock that was ahead', { timestamp: 99 }),
      ],
      10,
    ),
    {
      lastMessageAt: 9,
      lastAgentMessageAt: 7,
    },
  )
})

test('a message to an agent is shown at once, and its answer in the chat that it belongs to', async (t) => {
  // Only setTimeout is mocked. setImmediate stays real, because the loop below uses it to let
  // promises settle.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { chat, answers, calls, pushed } = openChannels()
  const { selectAgent, sendAgentMessage, setReplyingTo, addReactionFromAgent, appendLiveEvent } = chat.getState()
  selectAgent('ada', 'Ada')
  setReplyingTo({ messageId: 'm', senderName: 'Ada', preview: 'the plan' })
  answers.messageAgent = {
    output: 'Yes.\n\nRecorded reflection via the **reflect** tool: more care [tarvio-attach: /x]',
  }
  // Not awaited yet: the store changes its state before its first await, and the next lines look
  // at the moment between question and answer.
  const answered = sendAgentMessage('Which?')
  const { optimisticUserMsg, respondingAgents, replyingTo } = chat.getState()
  assert.deepEqual([optimisticUserMsg?.content, respondingAgents, replyingTo], ['Which?', ['ada'], null])
  appendLiveEvent('ada', { id: 'x', kind: 'thought', content: 'hm', timestamp: 1 })
  await answered
  // The quote goes to the agent only; the message on screen holds just the user's own words.
  assert.deepEqual(
    calls.find(([name]) => name === 'messageAgent'),
    ['messageAgent', 'ada', '> Replying to Ada: the plan\n\nWhich?'],
  )
  assert.equal(chat.getState().lastAgentReply?.content, 'Yes.')
  assert.deepEqual(
    chat.getState().liveRun?.events.map(({ kind }) => kind),
    ['thought', 'done'],
  )
  // The chat is pushed first, then the question, then the reply, under three different ids.
  assert.deepEqual([pushed[0], pushed.length, new Set(pushed).size], ['dm:ada', 3, 3])

  // Five seconds are longer than the four for which a reaction counts, but ada is still at work
  // when they end, so the reaction must still stand for her answer.
  const reactEarly = () => {
    addReactionFromAgent('m', '👍', 'Ada')
    t.mock.timers.tick(5_000)
  }
  // The cases run in this order on one store. "No words after that" follows the two emoji cases to
  // show that a reaction excuses one empty answer and not the next.
  const cases: [string, unknown, () => void, string | undefined][] = [
    ['no words', { output: '[tarvio-attach: /x]' }, () => {}, 'No response generated. Try rephrasing your message.'],
    ['an emoji', { output: '' }, () => addReactionFromAgent('m', '👍', 'Ada'), undefined],
    ['an emoji, long before the run ends', { output: '' }, reactEarly, undefined],
    ['no words after that', { output: '' }, () => {}, 'No response generated. Try rephrasing your message.'],
    ['a failure', new Error('asleep'), () => {}, 'Error: asleep'],
    ['another chat', { output: 'Late' }, () => selectAgent('bob', 'Bob'), undefined],
  ]
  for (const [what, answer, meanwhile, shown] of cases) {
    selectAgent('ada', 'Ada')
    answers.messageAgent = answer
    const done = sendAgentMessage('?')
    meanwhile()
    // The empty answer must get as far as starting its 250 ms timer before the clock moves by 300.
    // If the tick came first, that timer would never fire and the await below would hang.
    await new Promise((resolve) => setImmediate(resolve))
    t.mock.timers.tick(300)
    await done
    assert.equal(chat.getState().lastAgentReply?.content, shown, what)
    assert.deepEqual(chat.getState().respondingAgents, [])
  }
})

test('an agent that has answered the first of two messages is still at work', async () => {
  // Keeps the resolvers, so that the test decides when each message is answered.
  const answers: ((answer: object) => void)[] = []
  const { chat } = openChannels({ messageAgent: () => new Promise((resolve) => answers.push(resolve)) })
  const { selectAgent, sendAgentMessage } = chat.getState()
  selectAgent('ada', 'Ada')
  const [first, second] = [sendAgentMessage('One'), sendAgentMessage('Two')]
  assert.partialDeepStrictEqual(
    chat.getState().queuedUserMsgs,
    [{ content: 'One' }],
    'which waits in no transcript yet',
  )
  // Bob has no waiting messages, so the queue is empty. Back at ada both messages are in the
  // queue, as the latest no longer has a place of its own.
  selectAgent('bob', 'Bob')
  assert.deepEqual(chat.getState().queuedUserMsgs, [])
  selectAgent('ada', 'Ada')
  assert.partialDeepStrictEqual(chat.getState().queuedUserMsgs, [{ content: 'One' }, { content: 'Two' }])
  // One of ada's two entries goes, and her run starts over for the second message instead of being
  // completed.
  answers[0]!({ output: 'First' })
  await first
  assert.partialDeepStrictEqual(chat.getState(), { respondingAgents: ['ada'], liveRun: { completed: false } })
  answers[1]!({ output: 'Second' })
  await second
  assert.partialDeepStrictEqual(chat.getState(), { respondingAgents: [], liveRun: { completed: true } })
})

test("an agent's question is in sight while the user answers it, and the agent learns which one was meant", async () => {
  const { chat, calls } = openChannels({ messageAgent: 'Fine' })
  const { selectAgent, answerMessage, sendAgentMessage } = chat.getState()
  selectAgent('ada', 'Ada')
  answerMessage({ content: 'Roses:\nwhich ones?', timestamp: 5 })
  assert.partialDeepStrictEqual(chat.getState().lastAgentReply, { content: 'Roses:\nwhich ones?', timestamp: 5 })
  await sendAgentMessage('Red')
  // The last call marks the chat as read once the reply is shown, so the request to the agent is
  // the one before it. The line break in the question has become a space.
  assert.deepEqual(calls.at(-2), ['messageAgent', 'ada', '> Replying to Ada: Roses: which ones?\n\nRed'])
})

test('the list of channels holds what is stored, whoever has changed it', async () => {
  const { channels, answers, pushed } = openChannels()
  const names = () => channels.getState().channels.map(({ id }) => id)
  const { putChannels, loadChannels, createChannel, deleteChannel, updateChannel, removeMember } = channels.getState()
  // The load below answers with main alone, and the two channels put here must still be in the
  // list after it. Main comes first, then the division, then the rest.
  putChannels([channel('alpha'), channel('Beta', { seedKind: 'division' })])
  answers.channelsList = [channel('main', { seedKind: 'main' })]
  await loadChannels()
  assert.deepEqual(names(), ['main', 'Beta', 'alpha'])
  assert.deepEqual(
    sortChannels([channel('b', { name: 'General' }), channel('a', { name: 'general' })]).map(({ id }) => id),
    ['a', 'b'],
  )

  answers.channelsCreate = channel('new')
  putChannels([channel('new')]) // the push may come first
  await createChannel({ name: 'new' })
  assert.deepEqual(names(), ['main', 'Beta', 'alpha', 'new'])
  // An update answered with null must reject and leave its reason in the state.
  answers.channelsUpdate = null
  await assert.rejects(updateChannel('new', { name: 'x' }))
  assert.match(channels.getState().error ?? '', /another organization/)

  // A refused deletion resolves with ok false and keeps the channel open; only one that succeeds
  // clears the selection.
  answers.channelsDelete = { ok: false, reason: 'protected', detail: 'No' }
  assert.equal((await deleteChannel('new')).ok, false)
  assert.equal(channels.getState().selectedChannelId, 'new')
  answers.channelsDelete = { ok: true }
  await deleteChannel('new')
  assert.deepEqual([names(), channels.getState().selectedChannelId], [['main', 'Beta', 'alpha'], null])
  // Of the creation, the failed update and the two deletions, two went through, and two pushes
  // were made.
  assert.deepEqual(pushed, ['channel:new', 'channel:new'])

  answers.channelsListMembers = [{ agentId: 'ada' }]
  await channels.getState().loadMembers('main')
  // Unlike the failed update above, a refused removal does not reject: the member stays in the
  // list and the error tells why.
  await removeMember('main', 'ada')
  assert.equal(channels.getState().membersByChannel.main?.length, 1)
  assert.match(channels.getState().error ?? '', /stays in its main channel/)
})

/**
 * Shared by the two tests below and not reset between them.
 */
const sessions = create(() => ({
  browserPanelAgentId: 'ada' as string | null,
  closeBrowserPanel: () => sessions.setState({ browserPanelAgentId: null }),
}))

test('whoever goes to another organisation leaves the conversation', () => {
  const { bridge, channels, chat } = openChannels({ channelsList: [] })
  const departments = create(() => ({ activeOrgId: 'ours' }))
  followChannels({ tarvio: bridge, channels, chat, departments: departments as never, sessions: sessions as never })
  const { selectAgent, selectChannel } = chat.getState()
  // Each key is the organisation to switch to. The store begins at "ours", so "theirs" has to come
  // first for both steps to be real changes.
  const opened = { theirs: () => selectAgent('ada', 'Ada'), ours: () => selectChannel('garden') }
  for (const [activeOrgId, open] of Object.entries(opened)) {
    open()
    departments.setState({ activeOrgId })
    const { selectedAgentId, selectedChannelId, chatTarget } = chat.getState()
    assert.deepEqual([selectedAgentId, selectedChannelId, chatTarget], [null, null, null])
  }
})

test('whoever writes to an agent sees its new name, and nobody goes on writing to one that was deleted', () => {
  // Replaced by the real listener once followChannels subscribes, since the fake bridge calls
  // function answers with the arguments it was given.
  let tell = (_agents: { id: string; name: string }[]) => {}
  const onAgentStatusUpdate = (listener: typeof tell) => {
    tell = listener
  }
  const { bridge, channels, chat } = openChannels({ channelsList: [], onAgentStatusUpdate })
  const departments = create(() => ({ activeOrgId: 'ours' })) as never
  followChannels({ tarvio: bridge, channels, chat, departments, sessions: sessions as never })
  chat.getState().selectAgent('ada', 'Ada')
  const bob = { id: 'bob', name: 'Bob' }
  tell([bob, { id: 'ada', name: 'Adelaide' }])
  assert.deepEqual(chat.getState().chatTarget, { agentId: 'ada', agentName: 'Adelaide' })
  assert.equal(sessions.getState().browserPanelAgentId, 'ada')
  // Ada is missing from the new list, which closes both the chat with her and her browser panel.
  tell([bob])
  assert.deepEqual([chat.getState().chatTarget, sessions.getState().browserPanelAgentId], [null, null])
})

test('a reaction that could not be taken back is shown again', async () => {
  const { channels, answers } = openChannels({ channelsListReactions: [] })
  const { loadReactions, toggleReaction } = channels.getState()
  await loadReactions('m')
  answers.channelsAddReaction = { id: 'r', messageId: 'm', authorId: 'user', emoji: '🎉' }
  // The first toggle stores the reaction under the id r. The second finds it there and tries to
  // remove it, and the failure must bring back that same record.
  await toggleReaction('m', '🎉')
  answers.channelsRemoveReaction = new Error('no')
  await toggleReaction('m', '🎉')
  assert.deepEqual(
    channels.getState().reactionsByMessage.m?.map(({ id }) => id),
    ['r'],
  )
})

test('what another device has changed is taken when it is newer', () => {
  const known = [channel('a', { createdBy: 'ada' })]
  const row = (chat_id: string, more: object = {}) =>
    ({ chat_id, title: '', updated_at: 9, created_at: 1, deleted_at: null, metadata: null, ...more }) as never
  // None of the four rows changes anything: one has no id after its prefix, one is no channel, one
  // deletes an unknown channel, and one is dated 5, no later than the known channel. Null says
  // that there is nothing to store.
  assert.equal(
    mergeCloudChannels(known, [
      row('channel:'),
      row('dm:x'),
      row('channel:gone', { deleted_at: 3 }),
      row('channel:a', { updated_at: 5 }),
    ]),
    null,
  )
  // Both rows are dated 9 and count as newer. An icon that is no text becomes null while the topic
  // beside it is kept, and metadata that cannot be parsed leaves the channel with its id as the
  // name.
  const merged = mergeCloudChannels(known, [
    row('channel:a', { title: 'A', metadata: '{"topic":"t","icon":5}' }),
    row('channel:b', { metadata: '[' }),
  ])
  assert.deepEqual(
    merged?.map(({ name, topic, icon, createdBy }) => [name, topic, icon, createdBy]),
    [
      ['A', 't', null, 'ada'],
      ['b', null, null, 'user'],
    ],
  )
  // The rows arrive newest first and must come back oldest first. The system row has no sender and
  // is listed under the user.
  const messages = mergeCloudMessages('a', [], [
    { message_id: '2', sender_kind: 'system', created_at: 2 },
    { message_id: '1', sender_kind: 'agent', sender_id: 'ada', created_at: 1 },
  ] as never)
  assert.deepEqual(
    messages?.map(({ id, authorId }) => [id, authorId]),
    [
      ['1', 'ada'],
      ['2', 'user'],
    ],
  )
})

test('words about the work are told from the answer', () => {
  const narration = ['Let me check the page.', 'Today the build passed.', 'Results are in.', "I'm done."]
  // These come close to narration but count as answers: list items, headings, very long lines,
  // sentences that lead into results, and blank lines.
  const answers = [
    '- Let me check',
    '# Now',
    `Let me ${'x'.repeat(300)}`,
    'The results are below.',
    'Here are the results.',
    ' ',
  ]
  assert.deepEqual([...narration, ...answers].filter(isNarrationLine), narration)
  // The dates are built in local time, so the expected texts do not depend on the time zone of the
  // machine.
  assert.deepEqual(
    [formatTime(new Date(2026, 1, 1, 0, 5).getTime()), formatTime(new Date(2026, 1, 1, 13, 7).getTime())],
    ['12:05 AM', '1:07 PM'],
  )
  // 3_725 seconds are 62 minutes and 5 seconds, with no hours split off. An end before the start
  // reads as 0:00, not as a negative time.
  assert.deepEqual([formatElapsed(0, 3_725_000), formatElapsed(5, 0)], ['62:05', '0:00'])
  assert.deepEqual(
    [truncate('abcdef', 3), prettifyToolName('mcp__gmail-send'), prettifyToolName('2fa_über')],
    ['abc…', 'Mcp Gmail Send', '2fa Über'],
  )
})

test('the lines that a person wrote stay apart, and their code as it was', () => {
  // Two spaces at the end of a line are a hard break in Markdown. Lines inside the fence get none,
  // as they would become part of the code.
  assert.equal(keepLineBreaks('Roses\nTulips\n\n```\na\nb\n```'), 'Roses  \nTulips  \n\n```\na\nb\n```  ')
})

test('messages stand under one name, and what comes much later shows its own time', () => {
  const said = (senderId: string, minute: number, more = {}) =>
    ({ id: `${minute}`, senderId, timestamp: minute * 60_000, ...more }) as ChatPageMessage
  const replyTo = { senderName: 'Ada', preview: 'Done' }
  const messages = [said('user', 1), said('user', 2), said('user', 9), said('ada', 10), said('ada', 11, { replyTo })]
  const groups = groupBySender(messages)
  const idsOf = (group: ChatPageMessage[]) => group.map(({ id }) => id).join()
  // The user's three messages form one group in spite of the gap. Ada's second one starts a new
  // group because it is a reply.
  assert.deepEqual(groups.map(idsOf), ['1,2,9', '10', '11'])
  // Within a group the first message shows its time, and so does the one at minute 9, seven
  // minutes after its neighbour.
  assert.deepEqual(groups.map(findTimed).map(idsOf), ['1,9', '10', '11'])
})
