import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PageCallRegistry } from '../app/page-calls.ts'
import { answerWorkerRequests } from './worker-requests.ts'

test("a user's Slack tokens that arrive after another has signed in are stored for neither", async () => {
  let account = '/ada'
  const calls = new PageCallRegistry()
  answerWorkerRequests(calls.answer, {
    getUserDataRoot: () => account,
    cloudWorker: {
      async pollWorker() {
        // The change falls within the poll, after `waitForBrowser` has noted '/ada', so its second
        // look finds '/ben' and the tokens are dropped.
        account = '/ben'
        return { ok: true, data: { kind: 'slack', botToken: 'xoxb', appToken: 'xapp' } }
      },
    },
    log() {},
  } as unknown as Parameters<typeof answerWorkerRequests>[1])
  const answer = await calls.request({} as never, 'worker:poll-oauth-result', ['session'])
  assert.deepEqual(answer, { ok: false, reason: 'The account has changed meanwhile.' })
})

test('a Slack sign-in that no browser shows fails at once', async () => {
  const calls = new PageCallRegistry()
  answerWorkerRequests(calls.answer, {
    cloudWorker: { generateSessionId: () => 'session' },
    openInBrowser: async () => false,
    log() {},
  } as unknown as Parameters<typeof answerWorkerRequests>[1])
  await assert.rejects(calls.request({} as never, 'worker:slack-oauth-start', []), /Failed to open browser/)
})
