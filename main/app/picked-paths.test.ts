/*
 * Checks PickedPaths against a real temporary folder with two files and a symbolic link, moving a
 * fake clock by hand instead of waiting.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { PickedPaths } from './picked-paths.ts'

const TEN_MINUTES_MS = 600_000
let folder: string
before(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-picked-'))
  writeFileSync(join(folder, 'picked.txt'), '')
  writeFileSync(join(folder, 'secret.txt'), '')
  symlinkSync('picked.txt', join(folder, 'link'))
})
after(() => rmSync(folder, { recursive: true }))

test('a picked file is readable for ten minutes, under any of its names, and no other file is', () => {
  let time = 1000
  const paths = new PickedPaths(() => time)
  const isGranted = (name: string) => paths.isPickedPathGranted(join(folder, name))
  paths.grantPickedPath(join(folder, 'link'))
  paths.grantPickedPath(join(folder, 'missing'))

  // Granted at 1000, the file expires at 601000: a check at exactly that moment still passes, the
  // one at 601001 below does not.
  time += TEN_MINUTES_MS
  assert.deepEqual(['picked.txt', 'link', 'secret.txt', 'missing'].map(isGranted), [true, true, false, false])

  // The link now resolves to secret.txt, whose real path was never granted.
  rmSync(join(folder, 'link'))
  symlinkSync('secret.txt', join(folder, 'link'))
  assert.equal(isGranted('link'), false)

  time += 1
  assert.equal(isGranted('picked.txt'), false)
})
