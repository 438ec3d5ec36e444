/*
 * Runs tables of sample failures through the two functions that word them for users, one comparing
 * whole sentences, the other only how the agent's reply starts or reads.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeModelErrorForUser, toFriendlyErrorMessage } from './failure-texts.ts'

/**
 * The status has to be a number on the error itself, since digits in the message are not read as
 * one.
 */
const withStatus = (status: number, message: string) => Object.assign(new Error(message), { status })
const isDown = 'AI service is temporarily unavailable. Try again.'
const isRefused = 'The service refused the request (HTTP 405). Check its address.'

/**
 * Order matters for the 522 page: its title also matches the network pattern, which is tried
 * later. "504 late" holds no page, so it passes through unchanged. 301 characters exceed the limit
 * of 300, so 297 stay and three dots follow.
 */
const failures: [error: Error, text: string][] = [
  [withStatus(503, 'overloaded'), isDown],
  [new Error('Overloaded'), isDown],
  [withStatus(504, '504 <html><title>Gateway Time-out</title></html>'), isDown],
  [withStatus(522, '522 <!DOCTYPE html><title>Connection timed out</title>'), isDown],
  [withStatus(504, '504 status code (no body)'), isDown],
  [withStatus(504, '504 late'), '504 late'],
  [withStatus(405, '405 <html><title>Not Allowed</title></html>'), isRefused],
  [withStatus(405, '405 status code (no body)'), isRefused],
  [new Error('fetch failed'), 'No internet connection. Check your network.'],
  [new Error('x'.repeat(301)), `${'x'.repeat(297)}...`],
]

test('users read a sentence about a failure, and never the web page that a broken service sends', () => {
  for (const [error, text] of failures) assert.equal(toFriendlyErrorMessage(error), text)
})

/**
 * The first entry holds both "429" and "quota"; the rate limit group wins because it is searched
 * first.
 */
const agentFailures: [error: string, text: RegExp][] = [
  ['429 You exceeded your current quota', /^You hit the rate limit on \*\*gpt-5\*\*\./],
  ['Insufficient_Quota', /^\*\*gpt-5\*\* is out of credits/],
  ['HTTP 401', /^The API key for \*\*gpt-5\*\* isn't working\. .* Settings → AI Providers/],
  ['something else', /^\*\*gpt-5\*\* couldn't generate a reply\./],
]
test("an agent's chat says why its model did not answer", () => {
  for (const [error, text] of agentFailures) assert.match(describeModelErrorForUser(error, 'gpt-5'), text)
})
