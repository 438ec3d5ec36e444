/*
 * Runs the real worker client, the Pipedream service and the app catalog against a local HTTP
 * server that plays the worker. A test first sets the answers for a route, then calls the code and
 * compares both the result and the requests that the server recorded. Clock, user and log are
 * plain variables which the code under test reaches through functions, so a test can change them
 * midway. Two tables, for sign-ins and for proxied requests, produce one test per row.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import { MAY_BE_DONE } from '../unanswered-act.ts'
import { CloudWorker } from './cloud-worker.ts'
import { Pipedream } from './pipedream.ts'
import { PipedreamAppCatalog } from './pipedream-app-catalog.ts'

const outside = await startOutside()
after(() => outside.stop())
const worker = new CloudWorker({ workerBaseUrl: `${outside.base}/worker`, fetch })
/**
 * Turns up in results and logs as "worker 503: down", the status and body put together.
 */
const unavailable: Answer = (_call, response) => void response.writeHead(503).end('down')

let logged: string[]
let time: number
let userId: string | null
beforeEach(() => {
  logged = []
  time = 0
  userId = 'user/1'
  // Emptied in place, because the server object holds this very array. The tests count requests
  // from zero and read `calls[0]` as their own first one.
  outside.calls.length = 0
})
const log = (message: string) => logged.push(message)
/**
 * User and time are read through functions at the moment of use, so setting `userId` or `time`
 * after this call still takes effect.
 */
const createPipedream = () => new Pipedream({ worker, getSignedInUserId: () => userId, now: () => time, log })

/**
 * Neither a pending answer nor a 503 ends the polling, as the first row shows by going through
 * both before it succeeds. A 404 ends it, and so does a refusal that is not pending: its own error
 * becomes the reason, or `worker_error` if it names none.
 */
const polls: { answers: Answer[]; result: object }[] = [
  {
    answers: [json({ ok: false, pending: true }), unavailable, json({ ok: true, kind: 'slack' })],
    result: { ok: true, data: { ok: true, kind: 'slack' } },
  },
  { answers: [json({}, 404)], result: { ok: false, reason: 'worker_404' } },
  { answers: [json({ ok: false })], result: { ok: false, reason: 'worker_error' } },
  { answers: [json({ ok: false, error: 'expired' })], result: { ok: false, reason: 'expired' } },
]
for (const { answers, result } of polls) {
  test(`a sign-in in the browser ends with ${JSON.stringify(result)}`, async () => {
    outside.on('GET worker/poll/session-1', ...answers)
    // An interval of one millisecond keeps the row with three answers from slowing down the run.
    assert.deepEqual(await worker.pollWorker('session-1', { intervalMs: 1 }), result)
  })
}

test('a sign-in that cannot have begun is not waited for', async () => {
  assert.deepEqual(await worker.pollWorker('abc'), { ok: false, reason: 'invalid_session_id' })
  assert.deepEqual(await worker.pollWorker('session-1', { timeoutMs: 0 }), { ok: false, reason: 'timeout' })
  // Both calls end before a request goes out: the first over the form of the id, the second
  // because no time is left.
  assert.equal(outside.calls.length, 0)
})

test('whether Pipedream is there is asked again a minute after a failure, and never after an answer', async () => {
  const pipedream = createPipedream()
  outside.on('GET worker/pipedream/configured', unavailable, json({ configured: true }))
  // Before the worker has answered anything, Pipedream counts as there. The failed check turns
  // that to false.
  assert.equal(pipedream.isPipedreamConfigured(), true)
  await pipedream.checkPipedreamConfigured()
  assert.equal(pipedream.isPipedreamConfigured(), false)
  assert.deepEqual(logged, ['refreshPipedreamConfigured failed: worker 503: down'])

  time = 60_000
  // With the minute over, the failure no longer counts, even before the second request is made.
  assert.equal(pipedream.isPipedreamConfigured(), true)
  await pipedream.checkPipedreamConfigured()
  time = 10 * 60_000
  assert.equal(pipedream.isPipedreamConfigured(), true)
  // One failed request and one answered; the calls in between cost none.
  assert.equal(outside.calls.length, 2)
})

test('the accounts of the signed-in user are listed, and a failure is not taken for none', async () => {
  const pipedream = createPipedream()
  const slack = { id: 'a1', app_slug: 'slack' }
  // The second slack account must not list the app twice, and the entries with a number as slug or
  // with null are passed over.
  const items = [slack, { ...slack, id: 'a2' }, { id: 'a3', app_slug: 5 }, null, { id: 'a4', app_slug: 'trello' }]
  outside.on('GET worker/pipedream/accounts', json({ items }), json({}), unavailable)
  assert.deepEqual(await pipedream.getConnectedPipedreamApps(), ['slack', 'trello'])
  assert.match(outside.calls[0]!.url, /\?externalUserId=user%2F1$/)
  // An answer without `items` gives null just as the 503 after it does, whereas an empty list
  // would say that nothing is connected.
  assert.equal(await pipedream.getConnectedPipedreamApps(), null)
  assert.equal(await pipedream.getConnectedPipedreamApps(), null)
})

test('while nobody is signed in the worker is asked nothing that belongs to an account', async () => {
  const pipedream = createPipedream()
  userId = null
  assert.equal(await pipedream.listConnectedAccounts(), null)
  assert.equal(await pipedream.createConnectToken(), null)
  assert.equal(await pipedream.disconnectPipedreamAccount('a1'), false)
  assert.equal((await pipedream.pipedreamProxyRequest({ appSlug: 'slack', url: 'https://slack.com' })).ok, false)
  assert.equal(outside.calls.length, 0)
})

/**
 * For requests that timed out behind the worker: the service may have carried out the POST
 * although no answer came back. Status 524 comes from the worker's own response, 504 from inside
 * its JSON, and both must end in this same result.
 */
const doubt = { ok: false, status: 0, body: `trello gave no answer. ${MAY_BE_DONE}` }
const proxied: { answer: Answer; result: object }[] = [
  { answer: json({}, 524), result: doubt },
  { answer: json({ ok: false, status: 504, body: '' }), result: doubt },
  { answer: json({ ok: true, status: 200, body: '[]' }), result: { ok: true, status: 200, body: '[]' } },
  { answer: unavailable, result: { ok: false, status: 0, body: 'worker 503: down' } },
  {
    // Ends with status 200 and no body at all, so there is no JSON to read.
    answer: (_call, response) => void response.end(),
    result: { ok: false, status: 0, body: 'Empty response from worker' },
  },
]
for (const { answer, result } of proxied) {
  test(`a request to a connected service comes back as ${JSON.stringify(result)}`, async () => {
    outside.on('POST worker/pipedream/proxy', answer)
    const request = { url: 'https://api.trello.com/1/boards', method: 'POST', body: '{}' }
    assert.deepEqual(await createPipedream().pipedreamProxyRequest({ appSlug: 'trello', ...request }), result)
    // The request names no headers, so this content type is added on the way, matching its JSON
    // body.
    const headers = { 'content-type': 'application/json' }
    assert.deepEqual(outside.calls[0]!.body, { externalUserId: 'user/1', accountSlug: 'trello', ...request, headers })
  })
}

test('Slack refuses an access with status 200, which is no success', async () => {
  const body = '{"ok":false,"error":"token_revoked"}'
  outside.on('POST worker/pipedream/proxy', json({ ok: true, status: 200, body }))
  const answer = await createPipedream().pipedreamProxyRequest({ appSlug: 'slack', url: 'https://slack.com/api/x' })
  // The body arrives unchanged; `ok` and the status are rewritten from the `token_revoked` inside
  // it.
  assert.deepEqual(answer, { ok: false, status: 401, body })
})

test('Notion is told which version of its API a request is written for, or it would refuse it', async () => {
  outside.on('POST worker/pipedream/proxy', json({ ok: true, status: 200, body: '{}' }))
  await createPipedream().pipedreamProxyRequest({ appSlug: 'notion', url: 'https://api.notion.com/v1/users/me' })
  assert.partialDeepStrictEqual(outside.calls[0]!.body, { headers: { 'notion-version': '2022-06-28' } })
})

test('a form, as Stripe wants it, is sent as one, and an address reaches the service as it is meant', async () => {
  outside.on('POST worker/pipedream/proxy', json({ ok: true, status: 200, body: '{}' }))
  const written = 'https://api.stripe.com/v1/invoices?a=b c+d%20%Acme%&since=2027-01-04T09:00:00+01:00'
  const request = { url: written, method: 'POST', body: 'metadata[order]=5' }
  await createPipedream().pipedreamProxyRequest({ appSlug: 'stripe', ...request })
  const headers = { 'content-type': 'application/x-www-form-urlencoded' }
  // The space becomes %20 and the two lone percent signs %25, while the %20 already written is not
  // encoded twice. The plus in `c+d` stays, but the one before the time offset becomes %2B, since
  // a query may read a plus as a space.
  const url = 'https://api.stripe.com/v1/invoices?a=b%20c+d%20%25Acme%25&since=2027-01-04T09:00:00%2B01:00'
  assert.partialDeepStrictEqual(outside.calls[0]!.body, { url, headers })
})

test('an account that Pipedream no longer knows is not disconnected, and nobody is told', async () => {
  outside.on('DELETE worker/pipedream/accounts/a1', json({}, 404), json({ ok: true }))
  const pipedream = createPipedream()
  // The 404 gives false and leaves the log empty; the same call then succeeds with the second
  // answer.
  assert.equal(await pipedream.disconnectPipedreamAccount('a1'), false)
  assert.equal(await pipedream.disconnectPipedreamAccount('a1'), true)
  assert.deepEqual(logged, [])
})

test('the list of apps grows with each search until the extended one is whole', async () => {
  const catalog = new PipedreamAppCatalog({ worker, log })
  const app = (name_slug: string, name = name_slug) => ({ name_slug, name })
  let found = [app('slack', 'old'), app('trello')]
  // Reads `found` at each request, so giving it a new value changes what later searches answer.
  outside.on('GET worker/pipedream/apps', (call, response) => json({ items: found })(call, response))
  assert.deepEqual(await catalog.listApps(), found)
  // Sixty popular terms and the one search without a term.
  assert.equal(outside.calls.length, 61)
  assert.match(outside.calls[1]!.url, /\?q=google\+sheets&limit=5$/)

  // The first two records are dropped for lack of a slug or a name. Trello stays but loses its
  // picture, whose address is no web address.
  const broken = [{ name: 'without a slug' }, app('nameless', ''), { ...app('trello'), img_src: 'file:///etc/hosts' }]
  found = [app('asana'), app('slack', 'new'), ...(broken as typeof found)]
  // Slack keeps its first place with the new name, and asana is added at the end. Three apps are
  // under the minimum of 200, so the next extended call loads again.
  assert.deepEqual(await catalog.listAppsExtended(), [app('slack', 'new'), app('trello'), app('asana')])

  found = Array.from({ length: 200 }, (_, index) => app(`app-${index}`))
  // All 36 searches answer the same 200 apps, which merge by slug and join the three known ones.
  assert.equal((await catalog.listAppsExtended()).length, 203)
  const asked = outside.calls.length
  await Promise.all([catalog.listApps(), catalog.listAppsExtended()])
  // With 203 apps the list counts as whole, and both methods answer from memory.
  assert.equal(outside.calls.length, asked)
})
