/*
 * Calls the bridge methods as an agent outside would, with raw parameter objects, and checks the
 * answers down to their keys. One test sends malformed input and poses as the user, one reads,
 * waits and posts, and one follows tasks from claim to completion. Each test opens an office of
 * its own under a mocked clock, so times can be compared literally.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { openOffice, settle } from '../office-fixture.ts'

beforeEach(() => {
  // The reset has to come first, because timers that are still mocked from the test before cannot
  // be enabled a second time.
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
})

const STRANGER = 'You are not a member of that channel.'

test('whatever a caller sends, it gets an answer, and whoever calls itself the user is a stranger', async () => {
  const { channelBridgeMethods: methods, channel } = openOffice({ names: ['Anna'] })
  // Goes from no object at all to the right keys with values of the wrong type. The last one names
  // a real agent, so it gets past the first check of the id.
  const strange = [undefined, null, 7, [], { agent_id: 7 }, { agent_id: 'anna', channel_id: {}, body: [] }]
  for (const [name, method] of Object.entries(methods)) {
    for (const params of strange) {
      const answer = await method(params)
      // The two listing methods need no more than an agent, so for 'anna' they may succeed with
      // `channels` or `tasks`. Any other answer has to be an error.
      assert.ok('error' in answer || 'channels' in answer || 'tasks' in answer, `${name}: ${JSON.stringify(answer)}`)
    }
  }

  // Body and description are filled in so that the refusals are about membership and not about a
  // missing field.
  const asUser = { agent_id: 'user', channel_id: channel.id, body: 'x', description: 'x' }
  // The shapes differ on purpose of the comparison: posting and waiting answer with the error
  // alone, the others add `ok: false` and some a reason. An extra key would fail the test.
  const refusals = {
    agent_post_to_channel: { error: 'post_to_channel failed: not_member' },
    agent_get_channel_messages: { ok: false, reason: 'not_a_member', error: STRANGER },
    agent_wait_for_channel_messages: { error: STRANGER },
    agent_set_active_task: { ok: false, reason: 'not_a_member', error: STRANGER },
    agent_list_channel_files: { ok: false, error: STRANGER },
  } as const
  for (const [name, refusal] of Object.entries(refusals)) {
    assert.deepEqual(await methods[name as keyof typeof refusals](asUser), refusal, name)
  }
})

test('an agent reads, waits and answers in its channels', async () => {
  const { channelBridgeMethods: methods, channel, say, post } = openOffice({ names: ['Anna', 'Bob'] })
  const anna = { agent_id: 'anna', channel_id: channel.id }
  const { id } = say('Who is there?')
  // Not awaited yet, since the message it waits for is posted further down. Anna's own reply in
  // between must not end the wait, and 'BOB' has to find Bob whatever the case.
  const waiting = methods.agent_wait_for_channel_messages({ ...anna, since_message_id: id, from_agent_names: ['BOB'] })
  const reply = await methods.agent_reply_in_channel_thread({ ...anna, parent_message_id: id, body: 'I am' })
  post('bob', 'Me too')
  assert.partialDeepStrictEqual(await waiting, { ok: true, messages: [{ authorId: 'bob', body: 'Me too' }] })
  // A text that reads like a status update is answered as a success but not stored, which is why
  // Bob's message is still the newest below.
  assert.deepEqual(await methods.agent_post_to_channel({ ...anna, body: 'Waiting for user input' }), {
    ok: true,
    suppressed: true,
    detail: 'internal wait/status update suppressed',
  })

  // The clock starts at 1,000,000 ms, which is 16 minutes and 40 seconds; Bob's message, the
  // third, carries two milliseconds more.
  const time = '1970-01-01T00:16:40.002Z'
  const newest = { ok: true, messages: [{ authorName: 'Bob', body: 'Me too', time }] }
  const read = (limit: number) => methods.agent_get_channel_messages({ ...anna, limit })
  // A limit of 0 is raised to 1, so only the newest message comes back.
  assert.partialDeepStrictEqual(await read(0), newest)
  // With two, the older one comes first: Anna's reply, then Bob's message.
  assert.partialDeepStrictEqual(await read(2), {
    messages: [{ id: reply['message_id'], authorName: 'Anna', parentMessageId: id }, { authorName: 'Bob' }],
  })
  // The main chat is no member, yet it reads messages and lists channels; only its post is
  // refused.
  const mainChat = { agent_id: 'mcp-agent', channel_id: channel.id, body: 'x' }
  assert.partialDeepStrictEqual(await methods.agent_get_channel_messages({ ...mainChat, limit: 1 }), newest)
  assert.partialDeepStrictEqual(await methods.agent_list_my_channels(mainChat), { channels: [{ name: 'main' }] })
  assert.ok('error' in (await methods.agent_post_to_channel(mainChat)))
  assert.deepEqual(await methods.agent_list_my_channels(anna), {
    ok: true,
    channels: [{ id: channel.id, name: 'main', topic: null, icon: null }],
  })
})

test('an agent takes on up to ten tasks in a channel, and only it finishes them', async () => {
  const { channelBridgeMethods: methods, channel, channelStore, agentActiveTaskStore } = openOffice({ names: ['Anna'] })
  const anna = { agent_id: 'anna', channel_id: channel.id }
  const claim = { ...anna, description: ' Paint ', claim_message: 'I paint', checkin_interval_sec: 30 }
  const claimed = await methods.agent_set_active_task(claim)
  assert.partialDeepStrictEqual(claimed, { ok: true, task: { description: 'Paint', checkinIntervalSec: 60 } })
  assert.equal(channelStore.getMessage(claimed['posted_message_id'] as string)?.body, 'I paint')
  // The suppressed message costs only a warning. The claim itself counts, so Anna now has two
  // tasks.
  const chatter = await methods.agent_set_active_task({ ...claim, claim_message: 'Waiting for user input' })
  assert.equal(chatter['warning'], 'claim_message not posted: suppressed')
  // Runs from 2 to 9 and adds eight tasks to the two above. That makes ten, and the next claim
  // meets the limit.
  for (let task = 2; task < 10; task++) await methods.agent_set_active_task({ ...anna, description: `${task}` })
  assert.deepEqual(await methods.agent_set_active_task(claim), { ok: false, reason: 'too_many_tasks', limit: 10 })

  const [task] = agentActiveTaskStore.listActiveTasksForAgent('anna')
  const clear = (agent_id: string) =>
    methods.agent_clear_active_task({ agent_id, task_id: task!.id, completion_message: 'All done' })
  assert.partialDeepStrictEqual(await clear('bob'), { ok: false, reason: 'not_task_owner' })
  assert.partialDeepStrictEqual(await clear('anna'), { ok: true, task: { status: 'completed' } })
  assert.partialDeepStrictEqual(await clear('anna'), { ok: true, already_completed: true })
  await settle()
  const bodies = channelStore.listMessages(channel.id).map(({ body }) => body)
  // The suppressed text, the claim over the limit, Bob's attempt and the repeated completion have
  // left no message behind.
  assert.deepEqual(bodies, ['I paint', 'All done'])
})
