/*
 * Checks that both texts are found in the app's own resources when the resources folder does not
 * exist, and that a missing text reads as empty.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { readComputerUseResource } from './computer-use-fragment.ts'

test('the app ships what agents are told of the desktop, and goes on without', () => {
  const appFolder = join(import.meta.dirname, '../../..')
  const app = { appFolder, resourcesFolder: '/nowhere' }
  assert.match(readComputerUseResource(app, 'agent-prompt-fragment.md'), /`control_computer`/)
  // The last character may not be a line break, as the text is trimmed.
  assert.match(readComputerUseResource(app, 'agent-prompt-fragment-no-claude.md'), /^## .*[^\n]$/s)
  assert.equal(readComputerUseResource({ ...app, appFolder: '/nowhere' }, 'agent-prompt-fragment.md'), '')
})
