/*
 * Runs the list of recent folders against a Map that stands in for browser storage.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getRecentDirs, pushRecentDir } from './recent-dirs.ts'

test('the two folders chosen last are known, each once, and never the home folder', () => {
  const kept = new Map([['tarvio:recent-project-dirs', '{}']]) // damaged
  const storage = () => ({ getItem: (key: string) => kept.get(key) ?? null, setItem: kept.set.bind(kept) })
  assert.deepEqual(getRecentDirs(storage), [])
  // The list goes from '/a' to '/b', '/a', then '/c', '/b', and the second '/b' moves to the
  // front; '/home/ada' and '~' are skipped.
  for (const dir of ['/a', '/b', '/home/ada', '/c', '/b', '~']) pushRecentDir(storage, dir, '/home/ada')
  assert.deepEqual(getRecentDirs(storage), ['/b', '/c'])
})
