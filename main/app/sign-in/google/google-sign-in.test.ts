/*
 * Runs the two Google sign-ins, the app's own and that of the Gemini CLI, against a local server
 * that plays Google. Before each test a new home folder and server are made, and the server's
 * address goes into the environment; both sign-ins get the real fetch. The helper `browser` plays
 * the user's side: it takes the callback address and the state out of the address it is told to
 * open, and requests the callback itself. The tests then compare the result of the sign-in, the
 * pages the browser saw, the accounts opened and the files written.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { json, startOutside } from '../../../../test/fakes/outside.ts'
import { GeminiCliSignIn } from './gemini-cli-sign-in.ts'
import { TarvioGoogleSignIn } from './tarvio-google-sign-in.ts'

const TOKEN = 'POST oauth2.googleapis.com/token'
const USERINFO = 'GET www.googleapis.com/oauth2/v2/userinfo'

let homeFolder: string
let outside: Awaited<ReturnType<typeof startOutside>>
let opened: string[]
beforeEach(async () => {
  homeFolder = mkdtempSync(join(tmpdir(), 'tarvio-google-'))
  opened = []
  outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  // Default answers for a sign-in that succeeds. A test can replace one by registering the same
  // route again before it signs in, as the failure tests do.
  outside.on(TOKEN, json({ access_token: 'access', expires_in: 3600 }))
  // The angle brackets in the name show whether the welcome page escapes it.
  outside.on(USERINFO, json({ id: '42', email: 'ada@example.com', given_name: '<Ada>' }))
})
afterEach(() => {
  delete process.env.TARVIO_OUTSIDE_BASE
  outside.stop()
  rmSync(homeFolder, { recursive: true })
  // Checked last, so that a request nobody expected fails the test without leaving the server or
  // the folder behind.
  assert.deepEqual(outside.unexpected, [])
})

type Page = { status: number; text: string }

/** The user's browser: it is sent back to the app with each of the queries, all at once. */
function browser(...queries: string[]) {
  // The requests are kept here and not awaited in `openExternal`, which therefore settles before
  // the pages arrive. A test reads them through `seen` once the sign-in has ended.
  const pages: Promise<Page>[] = []
  const openExternal = async (address: string) => {
    const { searchParams } = new URL(address)
    for (const query of queries) {
      // STATE in a query becomes the state that this sign-in generated. A query that spells out
      // another value, such as `state=other`, is sent as it is and provokes the mismatch.
      const callback = new URL(
        `${searchParams.get('redirect_uri')}?${query.replace('STATE', searchParams.get('state')!)}`,
      )
      pages.push(fetch(callback).then(async (page) => ({ status: page.status, text: await page.text() })))
    }
  }
  return { openExternal, seen: () => Promise.all(pages) }
}

const client = { TARVIO_GOOGLE_CLIENT_ID: 'id', TARVIO_GOOGLE_CLIENT_SECRET: 'secret' }

function createTarvioSignIn(environment: NodeJS.ProcessEnv = client) {
  return new TarvioGoogleSignIn({
    homeFolder,
    environment,
    fetch,
    // Mounts no profile: it notes the user id, so that a test can tell how often and for whom an
    // account was opened.
    async openAccount(userId, profile) {
      opened.push(userId)
      const { email, givenName } = profile as { email: string; givenName: string }
      return { email, name: null, givenName, pictureUrl: null, signedInAt: 1 }
    },
  })
}

test('a user signs in with Google once, also when the browser comes back twice', async () => {
  const { openExternal, seen } = browser('code=c&state=STATE', 'code=c&state=STATE')
  const result = await createTarvioSignIn().signInToTarvioWithGoogle({ openExternal })
  assert.equal(result.success && result.account.email, 'ada@example.com')
  assert.deepEqual(opened, ['google_42'])
  for (const { status, text } of await seen()) {
    assert.equal(status, 200)
    assert.match(text, /<h1>You're signed in to Tarvio<\/h1><p>Welcome, &lt;Ada&gt;\. You can close this window\.<\/p>/)
  }
  // Both callbacks carry the same code, which OAuth lets a client redeem only once. So two welcome
  // pages must come from a single exchange and a single opened account.
  assert.equal(outside.calls.filter(({ route }) => route === TOKEN).length, 1)
})

/**
 * `error` is what the app gets, `page` a part of what the browser shows. A description wins over
 * the bare error code, and its plus sign is decoded to a space. None of these cases reaches the
 * opening of an account.
 */
const refused = [
  { query: 'error=access_denied', error: 'access_denied', page: 'Tarvio sign-in cancelled' },
  { query: 'error=x&error_description=Not+allowed', error: 'Not allowed', page: 'Tarvio sign-in cancelled' },
  {
    query: 'code=c&state=other',
    error: 'OAuth state mismatch',
    page: 'State mismatch. Please retry sign-in from Tarvio.',
  },
  { query: 'state=STATE', error: 'No authorization code received', page: 'No authorization code received.' },
]
for (const { query, error, page } of refused) {
  test(`a browser that comes back with ${query} signs nobody in`, async () => {
    const { openExternal, seen } = browser(query)
    assert.deepEqual(await createTarvioSignIn().signInToTarvioWithGoogle({ openExternal }), { success: false, error })
    assert.ok((await seen())[0]!.text.includes(page))
    assert.deepEqual(opened, [])
  })
}

/**
 * In turn: a refusal with a description, a success without a token, and a long answer that is no
 * error object. The last is cut to 200 characters: one quotation mark, the 6 of `<html>` and 193
 * times x.
 */
const googleFailures = [
  { answer: json({ error: 'invalid_grant', error_description: 'Bad Request' }, 400), error: 'Bad Request' },
  { answer: json({}), error: 'Google OAuth did not return an access token' },
  { answer: json(`<html>${'x'.repeat(5_000)}`, 502), error: `"<html>${'x'.repeat(193)}` },
]
for (const { answer, error } of googleFailures) {
  test(`Google's failure is named: ${error.slice(0, 50)}`, async () => {
    outside.on(TOKEN, answer)
    const { openExternal, seen } = browser('code=c&state=STATE')
    assert.deepEqual(await createTarvioSignIn().signInToTarvioWithGoogle({ openExternal }), { success: false, error })
    assert.match((await seen())[0]!.text, /<h1>Tarvio sign-in failed<\/h1>/)
  })
}

// Both attempts use one object, so the failed first one must not block the second. The message of
// the rejected `openExternal` becomes the error.
test('a sign-in ends when no browser opens, and when nobody comes back', async () => {
  const signIn = createTarvioSignIn()
  const noBrowser = () => Promise.reject(new Error('no browser'))
  assert.deepEqual(await signIn.signInToTarvioWithGoogle({ openExternal: noBrowser }), {
    success: false,
    error: 'no browser',
  })
  const late = await signIn.signInToTarvioWithGoogle({ openExternal: async () => {}, timeoutMs: 10 })
  assert.deepEqual(late, { success: false, error: 'Tarvio sign-in timed out' })
})

test('without a whole Google client of its own the app offers no sign-in with Google', async () => {
  // An id without its secret counts as no client at all.
  const half = createTarvioSignIn({ TARVIO_GOOGLE_CLIENT_ID: 'id' })
  assert.equal(half.isGoogleSignInConfigured(), false)
  const answer = await half.signInToTarvioWithGoogle(browser())
  assert.match(answer.success ? '' : answer.error, /^Tarvio sign-in is not configured on this build\./)
  // The file is written after the object was made, and the answer still changes, because the
  // client is looked up at each question.
  mkdirSync(join(homeFolder, '.tarvio'))
  writeFileSync(join(homeFolder, '.tarvio', 'oauth-config.json'), '{"clientId": "id", "clientSecret": "secret"}')
  assert.equal(half.isGoogleSignInConfigured(), true)
})

test('the Gemini CLI is signed in through its own files, and what it keeps there stays', async () => {
  const file = (name: string) => join(homeFolder, '.gemini', name)
  const read = (name: string) => JSON.parse(readFileSync(file(name), 'utf8'))
  mkdirSync(file(''))
  // Google's answer holds no refresh token here, so the earlier one has to survive the rewrite.
  // The file starts out readable by others, which lets the mode check below prove that rewriting
  // narrows it to 0600.
  writeFileSync(file('oauth_creds.json'), '{"refresh_token": "earlier", "access_token": "old"}', { mode: 0o644 })
  // The comment makes this invalid for JSON.parse. The test therefore matches the raw text
  // afterwards: the comment and the neighbouring setting must remain, and only `selectedType`
  // changes.
  writeFileSync(
    file('settings.json'),
    '{\n  // mine\n  "security": { "auth": { "selectedType": "api-key", "other": 1 } }\n}',
  )
  // ada is listed as an old account and must leave that list on becoming the active one, while eve
  // stays in it.
  writeFileSync(
    file('google_accounts.json'),
    '{"active": "bob@example.com", "old": ["ada@example.com", "eve@example.com"]}',
  )

  const environment = { TARVIO_GEMINI_CLIENT_ID: 'id', TARVIO_GEMINI_CLIENT_SECRET: 'secret' }
  // The fixed clock makes the expiry predictable: 1,000 ms plus 3,600 s is 3,601,000 ms.
  const signIn = new GeminiCliSignIn({ homeFolder, environment, fetch, now: () => 1_000 })
  assert.deepEqual(await signIn.signInGeminiCli(browser('code=c&state=STATE')), {
    success: true,
    email: 'ada@example.com',
  })
  assert.deepEqual(read('oauth_creds.json'), {
    access_token: 'access',
    refresh_token: 'earlier',
    expiry_date: 3_601_000,
  })
  assert.equal(statSync(file('oauth_creds.json')).mode & 0o777, 0o600)
  assert.match(readFileSync(file('settings.json'), 'utf8'), /\/\/ mine\n.*"selectedType": "oauth-personal", "other": 1/)
  assert.deepEqual(read('google_accounts.json'), { active: 'ada@example.com', old: ['eve@example.com'] })
})
