/*
 * Runs the sign-in service on a real port and speaks to it over HTTP, as the browser and the app
 * would. Before each test a new service opens one sign-in for the same session, so a test starts
 * with a form that waits and no ticket. The helpers load the form for its key, post it, poll for
 * the ticket and trade its session token for a machine token. Time stands still unless a test
 * moves the shared clock, which the service reads through a closure.
 */
import assert from 'node:assert/strict'
import { request } from 'node:http'
import { afterEach, beforeEach, test } from 'node:test'
import { AccountService } from './index.ts'

const SESSION = 'a1'.repeat(16)

let service: AccountService
let now: number
// Port 0 lets the system choose a free one, so the address is known only after `listen`, and
// `expectSignIn` has to come last.
beforeEach(async () => {
  now = 1_800_000_000_000
  service = new AccountService(() => now)
  await service.listen(0)
  service.expectSignIn(`${service.address}/desktop-auth.html?session=${SESSION}&fresh=1`)
})
afterEach(() => service.close())

const signInPage = (session = SESSION) => `${service.address}/desktop-auth.html?session=${session}&fresh=1`
/**
 * More than a look: a poll takes the ticket away and starts the 15 seconds of waiting anew.
 */
const poll = async () => (await (await fetch(`${service.address}/poll/${SESSION}`)).json()) as { sessionJwt: string }

async function loadForm(): Promise<{ key: string }> {
  const page = await (await fetch(signInPage())).text()
  return { key: page.match(/name="key" value="([^"]+)"/)?.[1] ?? '' }
}

async function sendForm(fields: { session?: string; key?: string; email: string; name?: string }) {
  // Later spreads win, so a test can replace the session or the key just loaded. Once the sign-in
  // is completed or given up, the page has no form and the loaded key is empty.
  const body = new URLSearchParams({ session: SESSION, ...(await loadForm()), ...fields })
  const response = await fetch(`${service.address}/desktop-auth.html`, { method: 'POST', body })
  return { status: response.status, text: await response.text() }
}

async function mintToken(sessionJwt: string, from = service) {
  const headers = { authorization: `Bearer ${sessionJwt}` }
  const response = await fetch(`${from.address}/auth/machine-token`, { method: 'POST', headers, body: '{}' })
  return { status: response.status, ...((await response.json()) as { token?: string; error?: string }) }
}

test('a user signs in with an address, and the app gets the ticket once', async () => {
  assert.deepEqual(await poll(), { ok: false, pending: true })
  // Keeps the key from before the sign-in. The second `sendForm` below loads a page without a
  // form, and its empty key would be refused with 403.
  const form = { ...(await loadForm()), email: ' Ada@Example.com', name: 'Ada Lovelace' }
  assert.match((await sendForm(form)).text, /You can return to Tarvio\./)
  const ticket = await poll()
  assert.partialDeepStrictEqual(ticket, {
    kind: 'desktop-auth',
    ok: true,
    userId: 'local_b5fc85e55755f9e0d030a10a',
    account: { email: 'Ada@Example.com', name: 'Ada Lovelace', givenName: 'Ada', pictureUrl: null },
  })
  assert.match((await mintToken(ticket.sessionJwt)).token!, /^local_/)

  assert.match((await sendForm(form)).text, /You can return to Tarvio\./, 'a second click on the button is no failure')
  assert.deepEqual(await poll(), { ok: false, pending: true })
})

test('an entry that cannot be right is shown again with the reason, and escaped', async () => {
  const { status, text } = await sendForm({ email: '"><script>', name: 'Ada' })
  assert.equal(status, 400)
  assert.match(text, /value="&quot;&gt;&lt;script&gt;" aria-invalid="true"/)
  assert.match(text, /role="alert">Please enter an e-mail address/)
  assert.deepEqual(await poll(), { ok: false, pending: true })
})

const refusedForms = [
  { form: 'of a session that the app did not open', fields: { session: 'b2'.repeat(16) }, status: 404 },
  { form: 'sent by another site, which cannot know its key', fields: { key: 'guess' }, status: 403 },
  { form: 'sent when the app no longer waits', later: 16_000, fields: {}, status: 404 },
]
for (const { form, fields, later = 0, status } of refusedForms) {
  test(`a form ${form} signs nobody in`, async () => {
    // 16,000 ms after the sign-in was opened is past the 15,000 allowed. A poll before the form is
    // sent would start the count again.
    now += later
    const answer = await sendForm({ email: 'ada@example.com', ...fields })
    assert.equal(answer.status, status)
    assert.match(answer.text, /Go back to Tarvio and click <strong>Continue/)
    assert.deepEqual(await poll(), { ok: false, pending: true })
  })
}

test('only tokens of this run are good, for five minutes', async () => {
  await sendForm({ email: 'ada@example.com' })
  const { sessionJwt } = await poll()
  const other = new AccountService(() => now)
  await other.listen(0)
  assert.deepEqual(await mintToken(sessionJwt, other), { status: 401, error: 'invalid_session' })
  other.close()
  // Issued at second 1,800,000,000, the token has 1,800,000,300 as its end, and the clock now
  // shows just that, which no longer counts as good.
  now += 300_000
  for (const token of [sessionJwt, 'a.b.c', '']) assert.equal((await mintToken(token)).status, 401)
})

test('other web sites can neither read the sign-in page nor frame it', async () => {
  const { headers } = await fetch(signInPage(), { headers: { origin: 'https://evil.example' } })
  assert.equal(headers.get('access-control-allow-origin'), null)
  assert.match(headers.get('content-security-policy')!, /default-src 'none'.*frame-ancestors 'none'/)
  assert.equal(headers.get('referrer-policy'), 'no-referrer')

  const rebound = await new Promise<number | undefined>((resolve, reject) => {
    const options = { headers: { host: `evil.example:${new URL(service.address).port}` } }
    // The connection goes to the service and the port is right; only the name in `host` is
    // foreign.
    request(signInPage(), options, (response) => resolve(response.resume().statusCode))
      .on('error', reject)
      .end()
  })
  assert.equal(rebound, 421)
})

/**
 * Each `body` is a function because this list is built before `beforeEach` has made a service with
 * an address.
 */
const answersForPages = [
  { path: '/public/config', body: () => ({ clerkProxyUrl: `${service.address}/fapi` }) },
  { path: '/fapi/v1/client', body: () => ({ response: null, client: null }) },
]
for (const { path, body } of answersForPages) {
  test(`the app's page may read ${path}, whatever its origin`, async () => {
    const response = await fetch(service.address + path, { headers: { origin: 'null' } })
    assert.equal(response.headers.get('access-control-allow-origin'), 'null')
    assert.partialDeepStrictEqual(await response.json(), body())
  })
}

test('what needs the hosted service says so', async () => {
  const response = await fetch(`${service.address}/sync/chats`)
  assert.equal(response.status, 501)
  assert.deepEqual(await response.json(), { ok: false, error: 'needs_hosted_service' })
})
