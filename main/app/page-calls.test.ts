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
