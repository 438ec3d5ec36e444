/*
 * Tables of inputs and expected texts check the pure functions of the messaging texts. The present
 * time is passed in as a number, so no clock has to be faked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeProgress, isTerminalError, mustPairAgain, prettyReason, relativeTime } from './messaging-texts.ts'

/**
 * The time is 0, so the first number is the present. -1 000 puts the time in the future, 4 900
 * rounds down to 4 seconds, below the limit of 5, and 3 599 000 rounds down to 59 minutes.
 */
const times = [
  [-1_000, 'just now'],
  [4_900, 'just now'],
  [59_000, '59s ago'],
  [60_000, '1m ago'],
  [3_599_000, '59m ago'],
  [86_400_000, '1d ago'],
] as const

test('times are told as people say them', () => {
  for (const [ago, text] of times) assert.equal(relativeTime(0, ago), text)
})

const account = { id: 'slack:default', connector: 'slack', status: 'disconnected' }
/**
 * Read at 1 000: a retry at 2 200 is 1.2 seconds away and rounds up to 2, and it wins over the
 * error 'x'. A connected account hides its old error.
 */
const progress = [
  { account: { ...account, nextRetryAt: 2_200, lastError: 'x' }, text: 'Next retry in 2s' },
  { account: { ...account, nextRetryAt: 900 }, text: 'Reconnecting now…' },
  { account: { ...account, lastError: 'Slack refused' }, text: 'Slack refused' },
  { account: { ...account, status: 'connected', lastError: 'old' }, text: null },
]

test('an account tells what comes next', () => {
  for (const { account, text } of progress) assert.equal(describeProgress(account, 1_000), text)
})

test('what was logged out or never worked is paired again, but not a Telegram bot', () => {
  const worked = { ...account, lastSuccessAt: 1 }
  assert.equal(mustPairAgain(account), true)
  assert.equal(mustPairAgain(worked), false)
  assert.equal(mustPairAgain({ ...worked, lastError: 'WhatsApp: Logged-out' }), true)
  // saysLoggedOut accepts a hyphen or nothing between the words, but no space; isTerminalError
  // below accepts a space too.
  assert.equal(mustPairAgain({ ...worked, lastError: 'logged out' }), false)
  assert.equal(mustPairAgain({ ...account, connector: 'telegram', lastError: 'not found' }), false)
  // A word about the token is looked for before the exception for Telegram.
  assert.equal(mustPairAgain({ ...worked, connector: 'telegram', lastError: 'It does not accept the token' }), true)
  assert.equal(isTerminalError('Logged out by the phone'), true)
  assert.equal(isTerminalError('no network'), false)
  assert.equal(prettyReason('worker_404'), 'Worker error (404).')
})
