/*
 * Checks and signs in to the coding CLIs with shell scripts in place of the real programs. Each
 * test gets a new temporary home folder, where the scripts and the tests leave the files that mark
 * a sign-in. Most tests install a program, run its sign-in and then check whether an account is
 * found.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakePrograms } from '../../test/fakes/local-programs.ts'
import { GeminiCliSignIn } from '../app/sign-in/google/gemini-cli-sign-in.ts'
import { CliSignIns } from '../programs/cli-sign-ins.ts'
import { CliAccounts } from './cli-accounts.ts'

let home: string
let programs: FakePrograms
let accounts: CliAccounts
let skillSyncs: string[]
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-cli-accounts-'))
  programs = new FakePrograms(home)
  skillSyncs = []
  // Both sign-in helpers share this home, and the empty environment keeps variables of the machine
  // that runs the tests out of them.
  const device = { homeFolder: home, environment: {}, now: Date.now, fetch }
  accounts = new CliAccounts({
    programs,
    signIns: new CliSignIns({ ...device, programs }),
    geminiCliSignIn: new GeminiCliSignIn(device),
    syncUnifiedSkills: (reason) => skillSyncs.push(reason),
    openExternal: async () => {},
    logMain: () => {},
  })
})
afterEach(() => {
  programs.close()
  rmSync(home, { recursive: true })
})

/** Like the real one: it is signed in while the file is there, and its status fails otherwise. */
const CLAUDE = `case "$*" in
  "auth login") $SIGN_IN;;
  "auth status") [ -e "$HOME/in" ] && echo '{"loggedIn":true}' || { echo '{"loggedIn":false}'; exit 1; };;
esac`
/**
 * The replaced text may contain `$HOME`, because `$H` means nothing to `replace`; a `$&` or `$$`
 * in it would be changed.
 */
const installClaude = (signIn: string) => programs.install('claude', CLAUDE.replace('$SIGN_IN', signIn))

test('Claude Code is connected when its own sign-in has led to an account', async () => {
  assert.partialDeepStrictEqual(await accounts.checkClaudeCode(), { installed: false, authenticated: false })
  assert.match((await accounts.signInToClaudeCode()).error!, /^Claude setup is still finishing/)

  const path = installClaude('exit 1')
  assert.deepEqual(await accounts.signInToClaudeCode(), { success: false })
  assert.deepEqual(await accounts.checkClaudeCode(), { installed: true, path, authenticated: false })
  // Installing again swaps the script but keeps the path, which the last check relies on.
  installClaude('touch "$HOME/in"')
  assert.deepEqual(await accounts.signInToClaudeCode(), { success: true })
  assert.deepEqual(await accounts.checkClaudeCode(), { installed: true, path, authenticated: true })
  // One sync comes from the sign-in that succeeded and one from the check that found the account;
  // the failed attempts before them caused none.
  assert.deepEqual(skillSyncs, ['claude-auth', 'claude-check'])
})

test('Codex is connected when its sign-in has left an account behind', async () => {
  assert.deepEqual(await accounts.checkCodex(), { installed: false })
  programs.install('codex', 'exit 1')
  assert.deepEqual(await accounts.signInToCodex(), { success: false, error: 'Authentication was not completed' })
  // Writes the file only when `login` is the sole argument, so this also pins down how the program
  // is called.
  programs.install('codex', '[ "$*" = login ] && mkdir "$HOME/.codex" && echo {} > "$HOME/.codex/auth.json"')
  assert.deepEqual(await accounts.signInToCodex(), { success: true })
  assert.partialDeepStrictEqual(await accounts.checkCodex(), { installed: true, authenticated: true })
})

test('a sign-in that nobody finishes is ended after two minutes', async (t) => {
  // The file shows that the program is running. With `exec`, sleep takes the place of the shell,
  // so ending the process leaves no child behind.
  programs.install('codex', 'touch "$HOME/open"; exec sleep 60')
  // Only `setTimeout` is faked; the loop below needs a real `setImmediate` to let the process get
  // going.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const signIn = accounts.signInToCodex()
  while (!existsSync(join(home, 'open'))) await new Promise((resolve) => setImmediate(resolve))
  t.mock.timers.tick(120_000)
  assert.deepEqual(await signIn, { success: false, error: 'Authentication timed out' })
})

test('the Gemini CLI counts as signed in also when its settings cannot be edited, and they stay as they are', async () => {
  programs.install('gemini')
  mkdirSync(join(home, '.gemini'))
  writeFileSync(join(home, '.gemini/oauth_creds.json'), '{}')
  // Cut off in the middle, so it cannot be parsed. The last assertion compares the whole text, to
  // show that the check has not rewritten it.
  writeFileSync(join(home, '.gemini/settings.json'), '{ "theme": ')
  assert.partialDeepStrictEqual(await accounts.checkGemini(), { installed: true, authenticated: true })
  assert.equal(readFileSync(join(home, '.gemini/settings.json'), 'utf8'), '{ "theme": ')
})
