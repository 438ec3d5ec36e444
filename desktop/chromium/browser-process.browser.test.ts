/*
 * Starts real processes through BrowserProcess and checks how each start turns out. The program is
 * the installed browser, /bin/ls or a small shell script, since the class spawns whatever path it
 * gets. Tests await `version` before they read `errorOutput`, because a failed start first gives
 * the last output time to arrive. Folders are temporary and removed after each test that makes
 * one.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { BrowserProcess } from './browser-process.ts'
import { findInstalledBrowser } from './installed-browser.ts'

const start = (executable: string, userDataFolder: string) =>
  new BrowserProcess({ executable, userDataFolder, flags: ['--headless=new', '--no-startup-window'] })

test('a folder that a killed browser left locked under another computer name can be used', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 10 }))
  // The target has the form computer name, dash, process number, and the link may dangle because
  // only its text matters.
  symlinkSync('elsewhere-1', join(folder, 'SingletonLock'))
  const browser = start(findInstalledBrowser()!, folder)
  // When the start fails, `version` is null and the match runs on the error output, so the failed
  // assertion shows the browser's own reason.
  assert.match((await browser.version) ?? browser.errorOutput, /Chrom/)
  await browser.close()
})

test('a program that is no browser tells why it does not start', async () => {
  const browser = start('/bin/ls', '/nowhere')
  assert.equal(await browser.version, null)
  assert.equal(await browser.ended, 2)
  assert.match(browser.errorOutput, /unrecognized option/)
})

test('a browser takes names of all languages, whatever the system has chosen', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  const earlier = process.env.LC_ALL
  t.after(() => {
    rmSync(folder, { recursive: true })
    // Assigning undefined to an environment variable would store the text "undefined", so a
    // variable that was not set has to be deleted.
    if (earlier === undefined) delete process.env.LC_ALL
    else process.env.LC_ALL = earlier
  })
  const program = join(folder, 'program')
  // The script answers on its error output because BrowserProcess ignores standard output and
  // keeps only the other.
  writeFileSync(program, '#!/bin/sh\nlocale charmap >&2\n', { mode: 0o755 })
  for (const chosen of ['C', 'not_INSTALLED.UTF-8']) {
    process.env.LC_ALL = chosen
    const browser = start(program, folder)
    await browser.version
    assert.equal(browser.errorOutput.trim(), 'UTF-8', chosen)
  }
})

test('a browser that waits for one that hangs ends it, but no other program that has its number by now', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  const waiting = join(folder, 'waiting')
  writeFileSync(waiting, '#!/bin/sh\nexec sleep 1000\n', { mode: 0o755 })
  t.after(() => rmSync(folder, { recursive: true }))
  // The start limit of 15 seconds then passes with one tick. The constructor has already set that
  // timer when `start` returns, so the tick finds it.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const { itsFolder, ends } of [
    { itsFolder: folder, ends: true },
    { itsFolder: '/another', ends: false },
  ]) {
    // A Node process plays the hung browser. The folder on its command line is what decides its
    // fate: with `folder` it is killed, with "/another" it is spared although the lock names its
    // number.
    const hanging = spawn(process.execPath, [
      '--eval',
      'setInterval(() => {}, 1000)',
      '--',
      `--user-data-dir=${itsFolder}`,
    ])
    // Listening starts before anything can end the process, or its exit event could be missed.
    const ended = once(hanging, 'exit')
    // The lock needs the number of the running process and must be there before `start`, whose
    // constructor reads the owner once.
    symlinkSync(`${hostname()}-${hanging.pid}`, join(folder, 'SingletonLock'))
    const browser = start(waiting, folder)
    t.mock.timers.tick(15_000)
    assert.equal(await browser.version, null)
    assert.equal(browser.endedHungBrowser, ends)
    if (!ends) hanging.kill()
    // SIGTERM comes from the test's own `kill`, so seeing it proves that BrowserProcess had not
    // sent SIGKILL before.
    assert.deepEqual(await ended, [null, ends ? 'SIGKILL' : 'SIGTERM'])
    rmSync(join(folder, 'SingletonLock'))
  }
})
