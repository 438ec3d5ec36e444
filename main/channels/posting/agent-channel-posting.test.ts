/*
 * Checks what becomes of the posts and reactions that agents send to a channel: which are refused
 * and why, how many are let through in a minute, and what the windows are told. Apart from the
 * table for isInternalWaitStatus, each test opens an office of its own and goes through its
 * posting service, so nothing carries over from one to the next. The clock is mocked and moves
 * only when a test moves it, which makes the waiting times exact.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { openOffice } from '../office-fixture.ts'
import { isInternalWaitStatus } from './wait-chatter.ts'

beforeEach(() => {
  // Must come before enable, which throws when the timers are still mocked from the test before.
  mock.timers.reset()
  // The start leaves room to set the clock back by ten minutes without going below zero.
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
})

/**
 * The rows that are no chatter each differ in one respect: a question to the user comes first, the
 * text is very long, or the waiting is for something outside the channel.
 */
const chatter: [text: string, isChatter: boolean][] = [
  ['Okay, I have asked in the channel who is free. I will now wait for a response.', true],
  ['I’m STILL waiting for a response in the #design team channel, so far nothing', true],
  ['Still waiting for response.', true],
  ['I will continue to wait for user input', true],
  ['Do you want the red one or the blue one? Waiting for user input.', false],
  [`Still waiting for a response in the main channel ${'x'.repeat(600)}`, false],
  ['Still waiting for a response from the supplier', false],
  ['We are waiting for the paint to dry', false],
]
for (const [text, isChatter] of chatter) {
  test(`${isChatter ? 'chatter' : 'no chatter'}: ${text.slice(0, 60)}`, () => {
    assert.equal(isInternalWaitStatus(text), isChatter)
  })
}

test('the first thing that is wrong with a post or a reaction is answered, and none of them counts for the limit', () => {
  const { agentChannelPosting: posting, channel, channelStore, say } = openOffice({ names: ['Anna'] })
  const other = channelStore.createChannel({ name: 'other', createdBy: 'user', initialMemberAgentIds: ['anna'] })
  const { id } = say('Hello')
  // Several rows break more than one rule, which pins the order of the checks: body, then chatter,
  // then channel id, then membership. The first row has an unknown agent and an empty channel as
  // well, yet the body is what is answered.
  const refusals = [
    [posting.postFromAgent('nobody', '', ' \n'), 'invalid', 'empty body'],
    [posting.postFromAgent('nobody', '', 'waiting for user input'), 'suppressed'],
    [posting.postFromAgent('nobody', ' ', 'x'), 'invalid', 'empty channelId'],
    [posting.postFromAgent('nobody', channel.id, 'x'), 'not_member'],
    [posting.postFromAgent('user', channel.id, 'x'), 'not_member'],
    [posting.postFromAgent('anna', other.id, 'x', id), 'invalid', 'parentMessageId not in this channel'],
    [posting.reactFromAgent('anna', channel.id, id, ''), 'invalid', 'empty emoji'],
    [posting.reactFromAgent('user', channel.id, id, '👍'), 'not_member'],
    [posting.reactFromAgent('anna', other.id, id, '👍'), 'message_missing'],
  ] as const
  for (const [result, reason, detail] of refusals) {
    // Compares only the listed fields, so a row without a detail says nothing about it.
    assert.partialDeepStrictEqual(result, { ok: false, reason, ...(detail && { detail }) })
  }
  // One post of Anna's to this channel was refused above. Had it counted, the last of these six
  // would be the seventh and fail.
  for (let post = 0; post < 6; post++) assert.ok(posting.postFromAgent('anna', other.id, `post ${post}`).ok)
})

test('an agent posts at most six times a minute in one channel', () => {
  const { post, agentChannelPosting, channelStore } = openOffice({ names: ['Anna'] })
  for (let second = 0; second < 6; second++) {
    assert.ok(post('anna', `post ${second}`).ok)
    mock.timers.tick(1_000)
  }
  // The clock stands at six seconds and the oldest post was made at zero, so 60_000 - 6_000 =
  // 54_000 are left.
  assert.deepEqual(post('anna', 'too much'), { ok: false, reason: 'rate_limited', retryAfterMs: 54_000, limit: 6 })
  // The limit is kept per agent and channel, so the full count in the first does not matter here.
  const other = channelStore.createChannel({ name: 'other', createdBy: 'user', initialMemberAgentIds: ['anna'] })
  assert.ok(agentChannelPosting.postFromAgent('anna', other.id, 'elsewhere').ok)
  // Now the first post is exactly 60_000 old, which no longer counts as recent; five others remain
  // and leave one place.
  mock.timers.tick(54_000)
  assert.ok(post('anna', 'the first is a minute old').ok)
  // The recorded times now lie 541 to 600 seconds ahead. They are dropped because the distance
  // counts in both directions; otherwise Anna would be blocked until the clock had caught up.
  mock.timers.setTime(Date.now() - 600_000) // the clock was wrong
  assert.ok(post('anna', 'ten minutes earlier').ok)
})

test('every window hears of a post and a reaction, and the same reaction is stored once', () => {
  const { post, agentChannelPosting, channel, channelStore, pushes } = openOffice({ names: ['Anna'] })
  const posted = post('anna', ' Done. ')
  assert.ok(posted.ok)
  assert.equal(posted.message.body, 'Done.')
  const react = () => agentChannelPosting.reactFromAgent('anna', channel.id, posted.message.id, '🦊')
  // The repeated reaction gets the same answer as the first and is not refused.
  assert.deepEqual(react(), react())
  assert.equal(channelStore.listReactions(posted.message.id).length, 1)
  // The second push for the reaction shows that the windows are told again, although nothing new
  // was stored.
  assert.deepEqual(
    pushes.map((push) => push.channel),
    ['channel:message-posted', 'channel:reaction-added', 'channel:reaction-added'],
  )
})
