/*
 * Runs whole desktop sign-ins against fakes of the page link, the worker's `fetch` and the hosted
 * kit, on a mocked clock. `beforeEach` resets the shared variables to the script of a sign-in that
 * succeeds, and the tests change what they need before `run` starts the store and moves the clock
 * for a given number of seconds. Checked are the store's stage and error, the notices to the main
 * process and the number of saves.
 */
import assert from 'node:assert/strict'
import { beforeEach, type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import type { SignInNotice } from '../../window-bridge/sign-in.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { BUILT_IN_WORKER_ADDRESS } from '../../window-bridge/worker-address.ts'
import { createDesktopSignIn } from './desktop-sign-in.ts'
import { FakeClerk, sessionJwt } from './test-kit.ts'

const ticket = { kind: 'desktop-auth', ok: true, userId: 'ada', signInToken: 'ada' }
const pending = { ok: false, pending: true }

let link: FakePageLink
let clerk: FakeClerk
let polls: (object | Error)[]
let notices: SignInNotice[]
let answers: object[]
let saved: number
let openInApp: string[]

beforeEach((t) => {
  const { mock } = t as TestContext
  // `Date` moves along with `setTimeout` because the ticket poll reads its 120 s deadline from
  // `Date.now()`; by the real clock it would not pass during the ticks.
  mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  mock.method(console, 'warn', () => {})
  mock.method(console, 'log', () => {})
  clerk = new FakeClerk()
  polls = [pending, ticket]
  notices = []
  answers = [{ ok: true }]
  saved = 0
  openInApp = []
  link = new FakePageLink()
  link.answer('auth:get-config', () => ({ workerBaseUrl: 'http://worker' }))
  link.answer('tarvio:open-external', () => true)
  link.answer('auth:notify-signed-in', () => {
    notices = link.sent
      .filter(([channel]) => channel === 'auth:notify-signed-in')
      .map(([, notice]) => notice as SignInNotice)
    return answers.length > 1 ? answers.shift() : answers[0]
  })
})

function createSignIn() {
  return createDesktopSignIn({
    tarvio: createTarvioBridge(link),
    clerk: clerk.asClerk(),
    async fetch() {
      // Answers are used up one by one and the last one repeats: `[pending, ticket]` gives one
      // pending poll, then the ticket for good.
      const answer = polls.length > 1 ? polls.shift()! : polls[0]!
      if (answer instanceof Error) throw answer
      return Response.json(answer)
    },
    openInApp(address) {
      openInApp.push(address)
      return { close: () => void openInApp.pop() }
    },
    async onSignInSaved() {
      saved++
    },
  })
}

/** Long enough for any attempt to end. */
async function run(t: TestContext, signIn = createSignIn(), seconds = 200) {
  // Not awaited, since the attempt waits on mocked timers that only the loop below moves.
  void signIn.getState().start()
  for (let step = 0; step < seconds * 10; step++) {
    t.mock.timers.tick(100)
    // Lets settled promises run their callbacks, so that the next timer is set before the clock
    // moves on.
    await turn()
  }
  return signIn.getState()
}

test('a session that comes with the ticket is enough', async (t) => {
  const account = { email: 'ada@example.com', name: 'Ada' }
  polls = [pending, { ...ticket, sessionJwt: 'a.b.c', account }]
  // A sign-in that needed the kit would wait 30 s for it and fail, so success shows that the
  // ticket's own session was used.
  clerk.loaded = false
  const { stage, error } = await run(t)
  assert.deepEqual([stage, error, saved], ['idle', null, 1])
  assert.deepEqual(notices, [{ userId: 'ada', jwt: 'a.b.c', ...account }])
  const [, address] = link.sent.find(([channel]) => channel === 'tarvio:open-external')!
  assert.match(String(address), /^http:\/\/worker\/desktop-auth\.html\?session=[0-9a-f]{32}&fresh=1$/)
})

test('else the kit makes a session of it, and a main process in a hurry is told again', async (t) => {
  // The first refusal is the one error that `notifySignedIn` retries, after 1.2 s; hence two
  // notices but one save.
  answers = [{ ok: false, error: 'rate_limited_burst' }, { ok: true }]
  const { error } = await run(t)
  assert.deepEqual([error, saved, notices.length], [null, 1, 2])
  assert.partialDeepStrictEqual(notices[1], {
    userId: 'ada',
    jwt: sessionJwt({ sub: 'ada' }),
    email: 'ada@example.com',
  })
})

test('a session of the same user serves, one of somebody else never does', async (t) => {
  clerk.createSession('ada')
  await clerk.setActive({ session: 'session-ada' })
  assert.equal((await run(t)).error, null)
  assert.equal(saved, 1)

  // The kit still holds ada's session, so bob's ticket meets "already signed in" and the token's
  // `sub` differs from the ticket's user. The attempt signs ada out before it fails, which is why
  // a second run of the same store succeeds.
  polls = [{ ...ticket, userId: 'bob', signInToken: 'bob' }]
  const signIn = createSignIn()
  assert.match((await run(t, signIn)).error!, /did not finish the app session/)
  assert.deepEqual([saved, notices.length], [1, 1])
  assert.equal((await run(t, signIn)).error, null)
  assert.equal(notices[1]?.userId, 'bob')
})

test('giving up ends the attempt at once and without a word', async (t) => {
  polls = [pending]
  const signIn = createSignIn()
  assert.equal((await run(t, signIn, 5)).stage, 'waiting')
  // `cancel` sets the idle stage itself, and `start` swallows what an aborted attempt throws, so
  // `error` stays null.
  signIn.getState().cancel()
  polls = [ticket]
  await turn()
  assert.deepEqual([signIn.getState().stage, signIn.getState().error, saved], ['idle', null, 0])
})

test('where no browser opens, the sign-in page of this computer opens in a window of the app', async (t) => {
  // The window in the app is only for a local worker; with another one the kit would redirect this
  // page instead.
  link.answer('auth:get-config', () => ({ workerBaseUrl: BUILT_IN_WORKER_ADDRESS }))
  link.answer('tarvio:open-external', () => false)
  polls = [pending]
  const signIn = createSignIn()
  assert.equal((await run(t, signIn, 5)).stage, 'waiting')
  assert.equal(openInApp.length, 1)
  signIn.getState().cancel()
  assert.equal(openInApp.length, 0)
})

/**
 * The longest case is that nobody signs in: 120 s of polling, within the 200 s that `run` allows.
 */
const failures = [
  { what: 'nobody signs in', arrange: () => polls.splice(0, 2, pending), says: /did not receive the browser sign-in/ },
  { what: 'the worker refuses', arrange: () => polls.splice(0, 2, { ok: false, error: 'Closed' }), says: /^Closed$/ },
  {
    what: 'they have given up in the browser',
    // This code has an empty explanation, which `??` keeps, so `error` is an empty text and not
    // null.
    arrange: () => polls.splice(0, 2, { ok: false, error: 'desktop_auth_cancelled' }),
    says: /^$/,
  },
  { what: 'there is no network', arrange: () => polls.splice(0, 2, new Error('No network')), says: /^No network$/ },
  { what: 'the kit never loads', arrange: () => Object.assign(clerk, { loaded: false }), says: /still loading/ },
  {
    what: 'the user’s data cannot be opened',
    arrange: () => answers.splice(0, 1, { ok: false, error: 'disk full' }),
    says: /could not save the app session.*disk full/,
  },
  {
    what: 'the session that came with the ticket is refused, and no other can be made',
    // The fallback fails with `desktop_auth_incomplete:unknown`, but `save` rethrows the earlier
    // refusal, so the user reads about the disk.
    arrange() {
      polls = [{ ...ticket, sessionJwt: 'a.b.c' }]
      answers = [{ ok: false, error: 'disk full' }]
      Object.assign(clerk.client.signIn, { create: async () => ({ status: undefined }) })
    },
    says: /could not save the app session.*disk full/,
  },
  {
    what: 'the browser does not open',
    arrange: () => link.answer('tarvio:open-external', () => new Promise(() => {})),
    says: /could not confirm the browser opened/,
  },
]
for (const { what, arrange, says } of failures) {
  test(`the user reads why and can try again when ${what}`, async (t) => {
    arrange()
    const { stage, error } = await run(t)
    assert.deepEqual([stage, saved], ['idle', 0])
    assert.match(error!, says)
  })
}
