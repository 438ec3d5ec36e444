/*
 * Checks that `resolveProjectFolder` expands only a leading `~`, starts relative paths at the home
 * folder, and returns a blank path as an empty string.
 */
import assert from 'node:assert/strict'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { resolveProjectFolder } from './project-folder.ts'

test('the folder that an agent was given is found as in a shell', () => {
  const found = ['~/garden', 'garden', '/srv/~x', '~', ' '].map((projectPath) =>
    resolveProjectFolder({ workspace: { projectPath } }),
  )
  const garden = join(homedir(), 'garden')
  assert.deepEqual(found, [garden, garden, '/srv/~x', homedir(), ''])
})
