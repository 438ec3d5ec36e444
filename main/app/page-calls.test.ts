import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { PageCallRegistry } from './page-calls.ts'

test('what a page still sends when its window has closed changes nothing', async () => {
  const pages = new PageCallRegistry()
  const done: string[] = []
  pages.answer('dori:save-selected-model', (model) => void done.push(model))
  pages.listen('tarvio:init-session', (_from, tabId) => done.push(tabId))
  for (const gone of [false, true]) {
    const window = { gone } as AppWindow
    const saving = pages.request(window, 'dori:save-selected-model', [`model ${gone}`])
    await (gone ? assert.rejects(saving, /closed/) : saving)
    pages.message(window, 'tarvio:init-session', [`tab ${gone}`])
  }
  assert.deepEqual(done, ['model false', 'tab false'])
})

test('what has another form than the types promise is refused before anything is done with it', async () => {
  const pages = new PageCallRegistry()
  const done: unknown[] = []
  pages.answer('tarvio:create-session', (tabId) => void done.push(tabId))
  const window = { gone: false } as AppWindow
  for (const tabId of [undefined, 5, ['tab'], { toString: 'tab' }]) {
    const answer = pages.request(window, 'tarvio:create-session', [tabId])
    await assert.rejects(answer, { message: "'tarvio:create-session' cannot use what it was sent as argument 1" })
  }
  await pages.request(window, 'tarvio:create-session', ['tab', 'a stray argument'])
  assert.deepEqual(done, ['tab'])

  pages.answer('dori:delete-org', () => assert.fail())
  const error = "'dori:delete-org' cannot use what it was sent as argument 1"
  assert.deepEqual(await pages.request(window, 'dori:delete-org', [7]), { success: false, error })
})
