import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { keepPageStorage } from './page-storage.ts'

test('what pages have stored outlives starts on a full disk', (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  t.after(() => rmSync(profile, { recursive: true }))
  const folder = join(profile, 'Local Storage')
  const write = (text: string) => {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'settings'), text)
  }
  write('dark')
  for (const _start of [1, 2]) {
    keepPageStorage(profile, true)
    write('none')
  }
  keepPageStorage(profile)
  keepPageStorage(profile)
  assert.equal(readFileSync(join(folder, 'settings'), 'utf8'), 'dark')
  assert.deepEqual(readdirSync(profile), ['Local Storage'])
})
