/*
 * Posts messages in an office fixture and checks who hears of them, in which order, and what a
 * waiting agent gets back. The mention cases come from a table, with one test per row. Time is
 * mocked for all tests and moves only when a test ticks it.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { openOffice } from '../office-fixture.ts'

// The mocked timers belong to the shared mock object and outlast a test. Enabling them a second
// time without the reset would throw.
beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
})

/**
 * Each row is a text followed by the agent ids expected to be told, in order of mention. An agent
 * named twice is expected once, and a row without ids expects nobody.
 */
const mentions: [text: string, ...mentioned: string[]][] = [
  ['@anna and @BOB-LEE, please', 'anna', 'bob-lee'],
  ['@boblee @bob_lee @Bob', 'bob-lee'],
  ['Can you check this, @Anna.', 'anna'],
  ['That is for @Bob Lee, not for me', 'bob-lee'],
  ['@Bob leers at you', ...[]],
  ['@anna- @anna @ANNA', 'anna'],
  ['@花子、お願い', '花子'],
  ['@Annaさん、お願い', 'anna'],
  ['@Bob look\n\n[TARVIO_MENTIONS: agent:bob-lee:Bob, channel:c7:ops]', 'bob-lee'],
  ['write to info@anna.example or müller@anna', ...[]],
  ['@here @everyone @user', ...[]],
]
for (const [text, ...mentioned] of mentions) {
  test(`mentioned by "${text}": ${mentioned.join(', ') || 'nobody'}`, () => {
    const { say, agentEventBuses } = openOffice({ names: ['Anna', 'Bob Lee', '花子'] })
    const told: string[] = []
    // void discards the number that push returns, so the listener hands nothing back to the bus.
    agentEventBuses.getAgentEventBus().subscribe('channel.message', ({ toAgentId }) => void told.push(toAgentId))
    say(text)
    // Checked right after say, without awaiting anything, so this also holds delivery to being
    // synchronous.
    assert.deepEqual(told, mentioned)
  })
}

test('who follows a channel hears of a message first, and a broken deliberation keeps it from nobody', () => {
  const { say, channel, agentEventBuses, channelDeliberationEngine, lines } = openOffice({ names: ['Anna'] })
  const order: string[] = []
  agentEventBuses.getAgentEventBus().subscribeChannel(channel.id, (event) => void order.push(event.type))
  // Replacing the method on the instance takes effect because the dispatcher looks it up anew for
  // each message.
  channelDeliberationEngine.handleMessage = () => {
    order.push('deliberation')
    throw new Error('broken')
  }
  say('@anna look')
  assert.deepEqual(order, ['channel.message.observed', 'deliberation', 'channel.message'])
  assert.ok(lines.includes('[channel-deliberation] handleMessage failed: broken'))
})

test('an agent that waits gets what was said since its question, and only that', async () => {
  const { say, post, channel, channelStore, channelWaitStore } = openOffice({ names: ['Anna', 'Bob'] })
  // By default Anna waits up to 60 seconds for one message that is not her own; the options
  // override or narrow that.
  const wait = (options: object) =>
    channelWaitStore.register({ channelId: channel.id, count: 1, excludeAuthorId: 'anna', ...options }, 60_000)
  // A fulfilled wait carries messages, an unfulfilled one matched. Putting ok in front lets one
  // comparison cover both.
  const bodies = async (result: ReturnType<typeof wait>) => {
    const { ok, ...rest } = await result
    const messages = 'messages' in rest ? rest.messages : rest.matched
    return [ok, ...messages.map(({ body }) => body)]
  }

  say('before')
  const question = post('anna', 'Who can help?')
  assert.ok(question.ok)
  const sinceMessageId = question.message.id
  post('bob', 'I can')
  // Bob's answer was stored before the wait was registered, so it must come from the past;
  // "before" is older than the question and stays out.
  assert.deepEqual(await bodies(wait({ sinceMessageId })), [true, 'I can'])

  const two = wait({ sinceMessageId, count: 2 })
  const fromUser = wait({ fromAgentNamesLower: ['user'] })
  const fromBob = wait({ fromAgentIds: ['bob'], count: 2 })
  const foreign = wait({ sinceMessageId: 'unknown' })
  post('anna', 'Thank you')
  post('bob', 'Here it is')
  say('Well done')
  assert.deepEqual(await bodies(two), [true, 'I can', 'Here it is'])
  assert.deepEqual(await bodies(fromUser), [true, 'Well done'])
  assert.deepEqual(await bodies(foreign), [true, 'Here it is'])
  // Once Anna has left the channel, Bob's further post no longer completes her wait for two. It
  // ends unfulfilled, with the one message matched before.
  channelStore.removeChannelMember(channel.id, 'anna')
  post('bob', 'Now that she is gone')
  mock.timers.tick(60_000)
  assert.deepEqual(await bodies(fromBob), [false, 'Here it is'])
})
