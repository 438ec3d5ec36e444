/*
 * Runs the session bridge against a fake kit, a fake page and a fake link to the main process, and
 * counts the messages sent over that link. A test changes the fake kit first. The bridge learns of
 * it only when news() copies the kit's state into the store, so each step is a change, then
 * news(), then the assertions. The variables below are shared by the tests and set anew before
 * each one, except page and news, which start() sets.
 */
import assert from 'node:assert/strict'
import { beforeEach, type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { create } from 'zustand'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import { newOnboardingState } from '../../window-bridge/onboarding-defaults.ts'
import type { SignInNotice } from '../../window-bridge/sign-in.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { ClerkSessionBridge } from './clerk-session-bridge.ts'
import type { HostedSignIn, HostedSignInStore } from './hosted-sign-in.ts'
import { FakeClerk } from './test-kit.ts'

let link: FakePageLink
let clerk: FakeClerk
let page: ReturnType<typeof openPage>
let news: () => Promise<void>
/** Whose data may be sent with their session. */
let opened: string[]

const sent = (channel: string) => link.sent.filter(([name]) => name === channel).length
const reports = () => sent('auth:notify-signed-in')
const returnsToWizard = () => sent('auth:notify-signed-out')

// With setTimeout mocked, the bridge's delayed reload happens only when a test ticks the clock.
// The turns awaited in news() use setImmediate, which stays real.
beforeEach((t) => {
  ;(t as TestContext).mock.timers.enable({ apis: ['setTimeout'] })
  link = new FakePageLink()
  opened = []
  link.answer('auth:notify-signed-in', () => ({ ok: true }))
  link.answer('auth:notify-signed-out', () => ({ ok: true }))
  // The state needs a date: the bridge ends an earlier session only if updatedAt is not null.
  link.answer('onboarding:get-state', () => ({ ...newOnboardingState(), updatedAt: 1 }))
  clerk = new FakeClerk()
})

function openPage(address: string) {
  const location = {
    href: `http://tarvio.localhost${address}`,
    search: new URL(address, 'http://a').search,
    reloads: 0,
  }
  const history = {
    state: null,
    // Only href follows the change; search keeps the value the page was opened with.
    replaceState(_state: unknown, _title: string, to?: string | URL | null) {
      location.href = new URL(to!, location.href).href
    },
  }
  // Object.assign extends the same location object, so the count that reload raises is the one the
  // tests read.
  return { location: Object.assign(location, { reload: () => void location.reloads++ }), history }
}

async function start(address: string) {
  page = openPage(address)
  const current = () => ({ clerk: clerk.asClerk(), isReady: clerk.loaded, user: clerk.user }) as unknown as HostedSignIn
  const hostedSignIn = create<HostedSignIn>(current) as HostedSignInStore
  // The state is a new object each time, so subscribers are called even when the user is the same.
  // The turns afterwards let the bridge's chain of awaited calls run to its end.
  news = async () => {
    hostedSignIn.setState(current())
    for (let step = 0; step < 5; step++) await turn()
  }
  const accountOpened = (userId: string) => void opened.push(userId)
  new ClerkSessionBridge({ hostedSignIn, tarvio: createTarvioBridge(link), page, accountOpened }).start()
  await news()
}

async function signIn(userId: string) {
  clerk.createSession(userId)
  await clerk.setActive({ session: `session-${userId}` })
}

test('the overlay tells once who is signed in, and once that they have left', async () => {
  await signIn('ada')
  await start('/')
  await news()
  assert.deepEqual([reports(), returnsToWizard()], [1, 0])
  await clerk.signOut()
  await news()
  await news()
  assert.deepEqual([reports(), returnsToWizard()], [1, 1])
  await signIn('bob')
  await news()
  assert.equal(reports(), 2)
})

test('a report that failed is made again with the next news', async (t) => {
  t.mock.method(console, 'warn', () => {})
  link.answer('auth:notify-signed-in', () => ({ ok: false, error: 'disk full' }))
  await signIn('ada')
  await start('/')
  // Counted after the start, so that the assertion measures only what the next news adds.
  const failed = reports()
  await news()
  assert.deepEqual([reports(), opened], [failed + 1, []])
  link.answer('auth:notify-signed-in', () => ({ ok: true }))
  await news()
  assert.deepEqual(opened, ['ada'])
})

test('while the wizard asks for a sign-in, an old session is ended and a new one left to it', async () => {
  await signIn('ada')
  await start('/?window=onboarding')
  assert.equal(clerk.session, null)
  // The session of ada was there at the first news and counts as earlier. That of bob does not, so
  // it stays, but it is not reported while authRequired holds.
  await signIn('bob')
  await news()
  assert.equal(clerk.session?.['id'], 'session-bob')
  assert.deepEqual([reports(), returnsToWizard()], [0, 0])
})

test('an old session that loads late is ended when somebody else has signed in meanwhile', async () => {
  link.answer('auth:notify-signed-in', () => ({ ok: false, error: 'other_user_signed_in' }))
  await signIn('ada')
  await start('/')
  // This news without a user makes the bridge forget the earlier session. Without it, the second
  // sign-in of ada would be reported as an earlier session too.
  await news()
  assert.equal(clerk.session, null)
  assert.deepEqual([reports(), returnsToWizard()], [1, 0])
  await signIn('ada')
  await news()
  const notices = link.sent.filter(([channel]) => channel === 'auth:notify-signed-in')
  assert.deepEqual(
    notices.map(([, notice]) => (notice as SignInNotice).isEarlierSession),
    [true, false],
  )
})

test('a page that a sign-out leads to returns to the wizard once', async () => {
  await start('/?window=onboarding&authRequired=true')
  assert.equal(returnsToWizard(), 1)
  // The mark is gone from the address, so loading the page again would not send it back to the
  // wizard once more.
  assert.equal(page.location.href, 'http://tarvio.localhost/?window=onboarding')
})

test('a sign-in that comes back from the browser is completed and told of before the page loads anew', async (t) => {
  const seen: string[] = []
  Object.assign(clerk, {
    async handleRedirectCallback() {
      // Noted while the callback runs, because the bridge takes the parameters out of the address
      // afterwards.
      seen.push(page.location.href)
      await signIn('ada')
    },
  })
  clerk.loaded = false
  await start('/?window=onboarding')
  // A state alone proves no sign-in, so this callback is dropped. The next one also has
  // createdSession and waits until the kit is ready.
  link.push('auth:callback', { url: 'tarvio://auth-callback', params: { state: 'only' } })
  link.push('auth:callback', { url: 'tarvio://auth-callback', params: { state: 's', createdSession: 'c' } })
  await news()
  assert.deepEqual(seen, [])
  clerk.loaded = true
  await news()
  // Reaches the 80 ms after which the bridge reloads the page.
  t.mock.timers.tick(80)
  assert.deepEqual(seen, ['http://tarvio.localhost/?window=onboarding&state=s&__clerk_created_session=c'])
  assert.equal(page.location.href, 'http://tarvio.localhost/?window=onboarding')
  assert.deepEqual([reports(), page.location.reloads], [1, 1])
})

test('a callback that a web site made up leaves the page as it is, with all that was typed', async (t) => {
  Object.assign(clerk, { async handleRedirectCallback() {} })
  await signIn('ada')
  await start('/')
  // A code is enough for the kit to be asked, but the user is ada before and after, so no reload
  // is scheduled.
  link.push('auth:callback', { url: 'tarvio://auth-callback', params: { code: 'x' } })
  await news()
  t.mock.timers.tick(80)
  assert.equal(page.location.reloads, 0)
})
