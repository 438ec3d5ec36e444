/*
 * Drives a whole hosted sign-in with real profiles, account record and token file in a temporary
 * folder. The cloud worker, the profile switch, the onboarding gate and the clock are played by
 * variables that each test may change. Most tests send a notice through `tell` and then look at
 * its answer, at the accounts announced to the gate, where null marks a sign-out, and at what lies
 * on disk. Order matters, because `tell` moves the shared clock and one notice builds on the one
 * before.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakeSystem } from '../../../test/fakes/desktop-shell.ts'
import type { TarvioAccount } from '../../../window-bridge/account.ts'
import { newOnboardingState } from '../../../window-bridge/onboarding-defaults.ts'
import type { SignInNotice } from '../../../window-bridge/sign-in.ts'
import { AccountProfiles } from '../accounts/account-profiles.ts'
import { AccountRecord } from '../accounts/tarvio-account.ts'
import { MachineToken } from './machine-token.ts'
import { SignIn } from './sign-in.ts'

let folder: string
let now: number
let accounts: AccountProfiles
let machineToken: MachineToken
let signIn: SignIn
let announced: (TarvioAccount | null)[]
/** What the cloud worker answers; by default a token that names the session it was made from. */
let worker: (sessionJwt: string) => Response
/** What happens while the profiles are being switched. */
let duringSwitch: () => void
/** How often the wizard was brought to the front. */
let shownWizard: number
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-sign-in-'))
  now = 1_000_000
  announced = []
  worker = (sessionJwt) => Response.json({ token: `token for ${sessionJwt}` })
  duringSwitch = () => {}
  shownWizard = 0
  const log = () => {}
  accounts = new AccountProfiles({ shellUserDataFolder: () => folder, homeFolder: folder, environment: {}, log })
  machineToken = new MachineToken({ accounts, secrets: new FakeSystem().secrets, log })
  signIn = new SignIn({
    accounts,
    // Waits a moment before it switches, so that the sign-in really has to wait. The hook runs
    // just before the profile becomes active: there a test can make the switch fail or let a
    // sign-out come in between.
    async queueProfileSwitch(userId) {
      await Promise.resolve()
      duringSwitch()
      accounts.activateProfile(userId!)
    },
    accountRecord: new AccountRecord({
      locateFile: () => accounts.getAccountUserDataPath('account.json'),
      now: () => now,
      log,
    }),
    machineToken,
    gate: () => ({
      notifyAccountChanged: (account) => announced.push(account),
      markOnboardingSignedIn() {},
      // Forgets the account as a sign-out must, and leaves a null in `announced` to show where it
      // happened.
      signOutToOnboarding() {
        signIn.forgetAccount()
        announced.push(null)
        return newOnboardingState()
      },
    }),
    showWizard: () => {
      shownWizard++
    },
    // The worker function gets the session token that was sent in the header, so the default
    // answer shows whose session a stored token was made from.
    fetch: async (_address, init) => worker(new Headers(init?.headers).get('authorization')!.replace('Bearer ', '')),
    now: () => now,
    logMain: log,
  })
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * A token of three parts in which only the middle one means anything. The subject is read without
 * checking the signature, so a dummy will do.
 */
const jwtOf = (userId: string) => `h.${Buffer.from(JSON.stringify({ sub: userId })).toString('base64url')}.s`

/**
 * Moves the clock on by a second first, exactly the shortest gap that the limit allows, so that
 * notices sent in a row are not refused as a burst.
 */
function tell(userId: string, notice: Partial<SignInNotice> = {}) {
  now += 1_000
  const defaults = { userId, jwt: jwtOf(userId), email: `${userId}@example.com` }
  return signIn.completeHostedSignIn({ ...defaults, ...notice }, 'http://worker')
}

const fileOf = (userId: string, ...path: string[]) => join(folder, 'profiles', userId, ...path)

test('a user who signs in while another is signed in signs that one out first', async () => {
  assert.deepEqual(await tell('ada'), { ok: true })
  assert.deepEqual(await tell('bob'), { ok: true })
  // The folder remains, but the token in it went with ada's sign-out.
  assert.deepEqual(readdirSync(fileOf('ada', 'auth')), [])
  assert.equal(machineToken.readMachineToken(), `token for ${jwtOf('bob')}`)
  assert.equal(shownWizard, 2)
  assert.deepEqual(
    announced.map((account) => account?.email),
    ['ada@example.com', undefined, 'bob@example.com'],
  )
})

// With nobody signed in, such a session is accepted; after that it cannot displace bob. The wizard
// is not brought forward in either case, as the user did not just sign in.
test("a session that a page merely finds never takes another user's place", async () => {
  assert.deepEqual(await tell('bob', { isEarlierSession: true }), { ok: true })
  assert.deepEqual(await tell('ada', { isEarlierSession: true }), { ok: false, error: 'other_user_signed_in' })
  assert.equal(accounts.getActiveProfile()?.clerkUserId, 'bob')
  assert.equal(shownWizard, 0)
})

test('the token is encrypted and nobody else can read its file', async () => {
  await tell('ada')
  const path = fileOf('ada', 'auth', 'machine-token.json')
  assert.doesNotMatch(readFileSync(path, 'utf8'), /token for/)
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.equal(statSync(fileOf('ada', 'auth')).mode & 0o777, 0o700)
  // Without the `encrypted` flag the stored text is taken as the token itself.
  writeFileSync(path, '{"version":1,"token":"from an older version"}')
  assert.equal(machineToken.readMachineToken(), 'from an older version')
})

test('a token that cannot be written leaves the user signed in and is named', async () => {
  mkdirSync(fileOf('ada'), { recursive: true })
  // A file where the folder should be makes the write fail. The user is announced all the same,
  // and the token waits in memory until the flush below, which succeeds once the obstacle is gone.
  writeFileSync(fileOf('ada', 'auth'), '')
  assert.deepEqual(await tell('ada'), { ok: false, error: 'machine_token_persist_failed' })
  assert.equal(announced.length, 1)
  rmSync(fileOf('ada', 'auth'))
  machineToken.flushDeferredMachineToken('again')
  assert.ok(machineToken.readMachineToken())
})

test('a profile that cannot be mounted is answered as a failure', async () => {
  duringSwitch = () => {
    throw new Error('disk full')
  }
  assert.deepEqual(await tell('ada'), { ok: false, error: 'disk full' })
  assert.deepEqual(announced, [])
})

// Forgetting the account leaves the profile mounted but clears the saved choice, so the next start
// does not find the user still signed in.
test('a sign-out holds when the app ends before the profile is left', async () => {
  await tell('ada')
  signIn.forgetAccount()
  assert.ok(accounts.getActiveProfile())
  assert.equal(accounts.readSavedProfile(), null)
})

// The sign-out comes at two moments. During the request, no profile may be mounted afterwards.
// During the switch, the profile is still activated after the hook, so the sign-in has to notice
// by itself that it is outdated, announce nobody and store no token.
test('a sign-out holds that comes while the worker is asked or the profile is being mounted', async () => {
  worker = () => {
    signIn.forgetAccount()
    return Response.json({ token: 'late' })
  }
  assert.equal((await tell('ada')).ok, false)
  assert.equal(accounts.getActiveProfile(), null)

  worker = () => Response.json({ token: 'late' })
  duringSwitch = () => signIn.forgetAccount()
  assert.equal((await tell('ada')).ok, false)
  assert.deepEqual(announced, [])
  assert.equal(machineToken.readMachineToken(), null)
})

/**
 * Addresses are trimmed, and a blank one counts as none. Then the name serves, and without a name
 * the user id.
 */
const knownAs = [
  { told: 'an address', notice: { email: ' ada@example.com ', name: 'Ada' }, email: 'ada@example.com' },
  { told: 'only a name', notice: { email: null, name: 'Ada' }, email: 'Ada' },
  { told: 'nothing', notice: { email: ' ' }, email: 'user_1' },
]
for (const { told, notice, email } of knownAs) {
  test(`a user of whom the sign-in tells ${told} is known as ${email}`, async () => {
    assert.deepEqual(await tell('user_1', notice), { ok: true })
    assert.equal(announced[0]?.email, email)
  })
}

test('a later notice without an address does not take the known one away', async () => {
  await tell('ada')
  await tell('ada', { email: null, name: 'Ada' })
  assert.equal(announced[1]?.email, 'ada@example.com')
})

const offline = () => {
  throw new TypeError('fetch failed')
}
/**
 * A worker that is down or broken does not keep the user out; the error is only reported. A
 * refused session, a token for another subject or a malformed one signs nobody in.
 */
const failures = [
  { failure: 'a worker that cannot be reached', worker: offline, error: /^Network error contacting/, signedIn: true },
  { failure: 'a broken worker', worker: () => new Response('', { status: 500 }), error: /500/, signedIn: true },
  { failure: 'a session that the worker refuses', worker: () => new Response('', { status: 401 }), error: /401/ },
  { failure: 'a token of another user', notice: { jwt: jwtOf('eve') }, error: /^invalid_user$/ },
  { failure: 'a token of two parts', notice: { jwt: 'a.b' }, error: /^invalid_jwt$/ },
]
// `worker` stays inside `given`, because taking it out by name would hide the outer variable that
// has to be set.
for (const { failure, notice, error, signedIn = false, ...given } of failures) {
  test(`${failure} signs ${signedIn ? 'the user in and is named' : 'nobody in'}`, async () => {
    if (given.worker) worker = given.worker
    const answer = await tell('ada', notice)
    assert.match(answer.ok ? '' : answer.error, error)
    assert.equal(announced.length, signedIn ? 1 : 0)
  })
}

test('a user may sign in once a second and ten times a minute', async () => {
  await tell('ada')
  // Half a second back and then one forward puts this notice 500 ms after the first, inside the
  // burst limit. A refused notice is not counted, so the loop adds nine to reach ten.
  now -= 500
  assert.deepEqual(await tell('ada'), { ok: false, error: 'rate_limited_burst' })
  for (let count = 2; count <= 10; count++) assert.deepEqual(await tell('ada'), { ok: true })
  assert.deepEqual(await tell('ada'), { ok: false, error: 'rate_limited_window' })
  assert.deepEqual(await tell('bob'), { ok: true })
  // By now ada's ten notices are all older than a minute and no longer count. Bob got through
  // before that because users are counted separately.
  now += 60_000
  assert.deepEqual(await tell('ada'), { ok: true })
})
