/*
 * Checks the system host and the claim of an address scheme against shell scripts that take the
 * place of `xdg-open` and `xdg-mime`. Each script writes what it was started with to `notes` and
 * ends with a chosen exit code, so a test installs it, makes the call and reads the notes. All
 * tests share one temporary home folder, and the login entry in it passes from one test to the
 * next.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { claimUrlScheme } from '../../linux/url-scheme.ts'
import type { AppPages } from '../app-pages.ts'
import { createChromiumShell } from '../chromium-shell.ts'
import { createSystemHost } from './system-host.ts'

const LAUNCH = { command: '/opt/node', args: ['/My Apps/50%/$main.ts'], env: {} }
/**
 * In the file, two backslashes stand before the dollar sign: one escapes it within the quotes, the
 * other escapes that backslash. The percent sign is doubled, since a single one begins a
 * placeholder such as %u.
 */
const EXEC = 'Exec=/opt/node "/My Apps/50%%/\\\\$main.ts"'

const home = mkdtempSync(join(tmpdir(), 'programs-'))
const notes = join(home, 'notes')
const LOGIN_ENTRY = join(home, '.config/autostart/tarvio.desktop')
const pages: Partial<AppPages> = { hear: () => () => {} }
const system = createSystemHost({ pages: pages as AppPages, startCommand: () => LAUNCH, userFolder: home })

before(() => {
  mkdirSync(join(home, 'bin'))
  // The scripts in `bin` are found before installed programs of the same name. The account
  // variable is set so that a test can see it being withheld.
  Object.assign(process.env, { HOME: home, PATH: `${home}/bin:/usr/bin:/bin`, TARVIO_USER_DATA_PATH: '/an/account' })
  delete process.env.XDG_CONFIG_HOME
  delete process.env.XDG_DATA_HOME
})
after(() => rmSync(home, { recursive: true }))

test('addresses and files go to the system, whose refusal is told', async () => {
  installProgram('xdg-open', 0)
  await system.openAddress('https://example.com/a?b=$(c)&d=`e`')
  // The address arrives unchanged, so no shell has read its `$(c)` or backticks. Nothing follows
  // 'account:' because the opener is started without the variables of the app.
  assert.equal(readFileSync(notes, 'utf8'), 'https://example.com/a?b=$(c)&d=`e`\naccount:\n')
  assert.equal(await system.openFile('/a/file'), '')
  installProgram('xdg-open', 3)
  assert.match(await system.openFile('/a/file'), /No program is installed/)
  await assert.rejects(system.openAddress('https://example.com'), /No program is installed/)
})

test('opening at login lasts until it is switched off, here or in the settings of the system', () => {
  assert.equal(system.openAtLogin(), false)
  system.setOpenAtLogin(true)
  assert.ok(readFileSync(LOGIN_ENTRY, 'utf8').includes(`${EXEC}\n`))
  assert.equal(system.openAtLogin(), true)
  // The entry still exists after this, but a hidden one counts as switched off.
  writeFileSync(LOGIN_ENTRY, 'Hidden=true\n', { flag: 'a' })
  assert.equal(system.openAtLogin(), false)
  system.setOpenAtLogin(false)
  assert.equal(existsSync(LOGIN_ENTRY), false)
})

test('the app is claimed as the program for its addresses, with the folder that it works in, or the claim is told to have failed', () => {
  installProgram('xdg-mime', 1)
  assert.equal(claimUrlScheme('tarvio', LAUNCH, '/app'), false)
  installProgram('xdg-mime', 0)
  assert.equal(claimUrlScheme('tarvio', LAUNCH, '/app'), true)
  const entry = () => {
    // `xdg-mime` is started with 'default', the file name and the type, so the second line names
    // the entry.
    const [, file] = readFileSync(notes, 'utf8').split('\n')
    return readFileSync(join(home, '.local/share/applications', file!), 'utf8')
  }
  assert.ok(entry().includes(`${EXEC} %u\n`))

  const moved = 'Exec=env "CHROME_PATH=/my browser" /home/before/node /main.ts\n'
  const delayed = `Exec=${process.execPath} /main.ts\nX-GNOME-Autostart-Delay=30\n`
  // A claim also looks at the login entry. The one that starts /home/before/node is rewritten for
  // the present launch; the one that starts the running Node keeps its text, with the delay.
  for (const [written, kept] of [
    [moved, `${EXEC}\n`],
    [delayed, delayed],
  ] as const) {
    writeFileSync(LOGIN_ENTRY, written)
    claimUrlScheme('tarvio', LAUNCH, '/app')
    assert.ok(readFileSync(LOGIN_ENTRY, 'utf8').includes(kept))
  }

  const { app, system } = createChromiumShell()
  assert.ok(app.claimScheme('tarvio'))
  assert.doesNotMatch(entry(), /--tarvio-user-data/)
  // The same scheme is claimed again, and the entry must now carry the new folder.
  app.userDataFolder = '/data'
  assert.ok(app.claimScheme('tarvio'))
  assert.match(entry(), /^Exec=.* --tarvio-user-data \/data %u$/m)
  process.env.CHROME_PATH = '/my/chrome'
  system.setOpenAtLogin(true)
  // Ends with the folder and without %u, as no address is handed over at login.
  assert.match(readFileSync(LOGIN_ENTRY, 'utf8'), /^Exec=env CHROME_PATH=\/my\/chrome .* --tarvio-user-data \/data$/m)
})

/** Notes its arguments and the account variable it was started with. */
function installProgram(name: string, exitCode: number) {
  const path = join(home, 'bin', name)
  // Each argument gets a line of its own. The file is overwritten, so it holds the last start
  // only.
  const script = `printf '%s\\n' "$@" "account:$TARVIO_USER_DATA_PATH" > '${notes}'`
  writeFileSync(path, `#!/bin/sh\n${script}\nexit ${exitCode}\n`)
  chmodSync(path, 0o755)
}
