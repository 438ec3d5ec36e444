/*
 * Tests the store of CLI accounts and the row text that describeAccount makes from an account and
 * its install. The store runs on the real bridge over a fake page link, whose handlers stand for
 * the main process, and a stub takes the place of the installer. The variable `codex` is the
 * shared truth: the check handler reads it, while install and sign-in change it. The last tests
 * need no store and call describeAccount from a table.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import type { CliAuthResult, CliCheckResult } from '../../window-bridge/local-clis.ts'
import type { BootstrapJobView } from '../../window-bridge/onboarding.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { describeAccount } from './cli-account-status.ts'
import { type CliAccount, canGoOn, createCliAccounts } from './cli-accounts.ts'

/** Codex, as it is on the test's computer; no other program is there. */
let codex: CliCheckResult
let startedJobs: string[]
let installSucceeds: boolean
let link: FakePageLink
let useAccounts: ReturnType<typeof createCliAccounts>

beforeEach(() => {
  // The handler below reads this variable when it is called, so a test can assign a new value and
  // have the next check find it.
  codex = { installed: false }
  startedJobs = []
  installSucceeds = true
  link = new FakePageLink()
  link.answer('dori:codex-check', () => codex)
  for (const other of ['claude-code', 'gemini', 'ollama'])
    link.answer(`dori:${other}-check`, () => ({ installed: false }))
  // The stub notes which job was asked for. On success it also makes the program appear, as the
  // next check has to find it; otherwise the job is left 'queued' and the program stays missing.
  useAccounts = createCliAccounts(createTarvioBridge(link), async (jobId) => {
    startedJobs.push(jobId)
    if (installSucceeds) codex = { installed: true, authenticated: false }
    return { id: jobId, status: installSucceeds ? 'succeeded' : 'queued' }
  })
})

/**
 * Changes what later checks report as well, so that they agree with the result of the sign-in.
 * Tests that need the two to differ set the handler themselves.
 */
const signInEndsWith = (result: CliAuthResult) =>
  link.answer('dori:codex-auth', () => {
    codex = { ...codex, authenticated: result.success }
    return result
  })

test('connecting installs a missing program first and then signs in', async () => {
  signInEndsWith({ success: true })
  const connecting = useAccounts.getState().connect('codex')
  // Looked at before the await on purpose: the account has to be busy as soon as connect is
  // called, not only after the first answer.
  assert.equal(useAccounts.getState().accounts.codex.busy, true)
  await connecting
  assert.deepEqual(startedJobs, ['install-codex'])
  assert.deepEqual(useAccounts.getState().accounts.codex, {
    installed: true,
    authenticated: true,
    busy: false,
    error: null,
  })
})

/**
 * `installs` is true unless a row says otherwise. The last row sets no sign-in handler, so the
 * error of the link itself has to reach the account.
 */
const failures = [
  { what: 'the install did not bring the program', installs: false, says: /still setting this up/ },
  { what: 'the sign-in failed', signIn: { success: false, error: 'Authentication timed out' }, says: /timed out/ },
  { what: 'the sign-in failed without a word', signIn: { success: false }, says: /^Authentication was not completed$/ },
  { what: 'nobody answers', says: /No handler/ },
]
for (const { what, installs = true, signIn, says } of failures) {
  test(`an account tells why it is not connected: ${what}`, async () => {
    installSucceeds = installs
    if (signIn) signInEndsWith(signIn)
    await useAccounts.getState().connect('codex')
    // The reason has to outlast a later check, or it would vanish before the user has read it.
    await useAccounts.getState().check()
    const { busy, error, authenticated } = useAccounts.getState().accounts.codex
    assert.deepEqual([busy, authenticated], [false, false])
    assert.match(error!, says)
  })
}

test('a program that comes after all is no longer spoken of as missing', async () => {
  installSucceeds = false
  await useAccounts.getState().connect('codex')
  // The program turns up without connect being called again. The check alone has to clear the
  // error that the unfinished install left behind.
  codex = { installed: true, authenticated: false }
  await useAccounts.getState().check()
  assert.equal(useAccounts.getState().accounts.codex.error, null)
})

test('an account that is connected stays so when the user breaks off another sign-in', async () => {
  codex = { installed: true, authenticated: true }
  // No sign-in handler exists yet, and still no error may appear: the account is found to be
  // signed in already, and connect has to leave it at that.
  await useAccounts.getState().connect('codex')
  assert.partialDeepStrictEqual(useAccounts.getState().accounts.codex, { authenticated: true, error: null })

  // Set directly and not through signInEndsWith, which would also turn `authenticated` to false in
  // `codex`. The failed attempt has to leave its error beside a connection that still holds.
  link.answer('dori:codex-auth', () => ({ success: false, error: 'Authentication timed out' }))
  await useAccounts.getState().connect('codex')
  const { authenticated, error } = useAccounts.getState().accounts.codex
  assert.deepEqual([authenticated, error], [true, 'Authentication timed out'])
})

test('a program that cannot be looked for counts as missing, unless it was found before', async () => {
  codex = { installed: true }
  // The order counts. In the first round only gemini fails, so codex is found; in the second its
  // check fails too, and the earlier finding has to stay. Gemini was never found and ends as
  // false.
  for (const cli of ['gemini', 'codex']) {
    link.answer(`dori:${cli}-check`, () => Promise.reject(new Error('No')))
    await useAccounts.getState().check()
  }
  const { codex: found, gemini } = useAccounts.getState().accounts
  assert.deepEqual([found.installed, gemini.installed], [true, false])
})

test('the user can go on with one account, or where no program is there to connect', async () => {
  // Goes through the four cases in turn: nothing checked blocks, no program at all lets the user
  // pass, a program without sign-in blocks, and a signed-in one lets the user pass.
  assert.equal(canGoOn(useAccounts.getState()), false, 'nothing is known yet')
  await useAccounts.getState().check()
  assert.equal(canGoOn(useAccounts.getState()), true)
  codex = { installed: true, authenticated: false }
  await useAccounts.getState().check()
  assert.equal(canGoOn(useAccounts.getState()), false)
  codex = { installed: true, authenticated: true }
  await useAccounts.getState().check()
  assert.equal(canGoOn(useAccounts.getState()), true)
})

/**
 * A null button means that the row cannot be connected now, not that it lacks a button text.
 */
type Row = { account?: Partial<CliAccount>; install?: Partial<BootstrapJobView>; says: string; button: string | null }
/**
 * Each row differs from a plain account only in what it names. With a job running at 40 and no
 * program, the text ends in "40%" and connecting is barred; a queued job that needs Terminal is
 * ignored instead, so "Set up" can be pressed.
 */
const rows: Row[] = [
  { account: { installed: true, authenticated: true }, says: 'Connected', button: 'Reconnect' },
  { account: { installed: true }, says: 'Not connected yet', button: 'Log in' },
  { account: { installed: true, error: 'Refused' }, says: 'Refused', button: 'Log in' },
  {
    account: { installed: true }, // by the user, after the install had failed
    install: { status: 'failed', error: 'No space left' },
    says: 'Not connected yet',
    button: 'Log in',
  },
  {
    account: { installed: false },
    install: { status: 'running', progress: 40 },
    says: 'Installing in the background - 40%',
    button: null,
  },
  { account: { installed: false }, install: { status: 'queued' }, says: 'Queued for setup', button: null },
  {
    account: { installed: false },
    install: { status: 'waiting-for-user' },
    says: 'Waiting for Terminal setup',
    button: null,
  },
  {
    account: { installed: false },
    install: { status: 'failed', error: 'No space left' },
    says: 'No space left',
    button: 'Set up',
  },
  {
    account: { installed: false },
    install: { status: 'queued', requiresTerminal: true },
    says: 'Not connected yet',
    button: 'Set up',
  },
  { account: { installed: false, busy: true }, says: 'Installing command line tools...', button: null },
]
for (const { account, install, says, button } of rows) {
  test(`a row says "${says}"${button ? ` and offers "${button}"` : ''}`, () => {
    const job = install && ({ id: 'install-codex', ...install } as BootstrapJobView)
    // An account is idle and without error unless its row says otherwise.
    const status = describeAccount({ busy: false, error: null, ...account }, job)
    assert.equal(status.text, says)
    // The button's text is compared only where it can be pressed, so the wording of a disabled
    // button is not tested here.
    assert.equal(status.canConnect ? status.button : null, button)
  })
}
