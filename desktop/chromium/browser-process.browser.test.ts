import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { BrowserProcess } from './browser-process.ts'
import { findInstalledBrowser } from './installed-browser.ts'

const start = (executable: string, userDataFolder: string) =>
  new BrowserProcess({ executable, userDataFolder, flags: ['--headless=new', '--no-startup-window'] })

test('a folder that a killed browser left locked under another computer name can be used', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 10 }))
  symlinkSync('elsewhere-1', join(folder, 'SingletonLock'))
  const browser = start(findInstalledBrowser()!, folder)
  assert.match((await browser.version) ?? browser.errorOutput, /Chrom/)
  await browser.close()
})

test('a program that is no browser tells why it does not start', async () => {
  const browser = start('/bin/ls', '/nowhere')
  assert.equal(await browser.version, null)
  assert.equal(await browser.ended, 2)
  assert.match(browser.errorOutput, /unrecognized option/)
})
