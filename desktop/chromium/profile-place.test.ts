/*
 * Checks which folder is picked for plain scripts, binaries, missing files and snap launchers,
 * using a throwaway script that is rewritten midway.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { locateProfiles } from './profile-place.ts'

test('a browser that came as a snap keeps its profiles where it may write, each app its own', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const script = join(folder, 'chromium-browser')
  const place = (data: string, executable: string) => locateProfiles(data, executable, '/home/ada')
  // The snap path stands inside a test here, not at the start of a line or after exec, so it must
  // not count.
  writeFileSync(script, '#!/bin/sh\n[ -x /snap/bin/chromium ] || exit 1\nexec /usr/lib/chromium "$@"\n')
  for (const executable of [script, process.execPath, '/nowhere'])
    assert.equal(place('/data', executable), '/data/chromium')

  writeFileSync(script, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
  assert.match(place('/data', script), /^\/home\/ada\/snap\/chromium\/common\/tarvio\/\w+$/)
  // The path itself is searched along with the content, so no snap need be installed.
  assert.equal(place('/data', '/snap/bin/chromium'), place('/data', script))
  assert.notEqual(place('/other', script), place('/data', script))
})
