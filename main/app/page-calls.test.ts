/*
 * Drives a PageCallRegistry directly, with plain objects cast to AppWindow in place of real
 * windows, since the registry itself reads only their `gone` flag. Answers are registered first,
 * then calls go in through `request` or `message`, and the tests check what comes back or what the
 * handlers recorded. That covers closed windows, arguments of the wrong form and the wording of
 * failures.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { PageCallRegistry } from './page-calls.ts'

test('what a page still sends when its window has closed changes nothing', async () => {
  const pages = new PageCallRegistry()
  const done: string[] = []
  pages.answer('dori:save-selected-model', (model) => void done.push(model))
  pages.listen('tarvio:init-session', (_from, tabId) => done.push(tabId))
  // The open window goes first to show that both handlers work. With the closed one `request`
  // rejects while `message` returns silently, so `done` keeps only the first round.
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
  // The last value cannot become a string without a TypeError, as its `toString` is no function,
  // so the refusal must not depend on converting it.
  for (const tabId of [undefined, 5, ['tab'], { toString: 'tab' }]) {
    const answer = pages.request(window, 'tarvio:create-session', [tabId])
    await assert.rejects(answer, { message: "'tarvio:create-session' cannot use what it was sent as argument 1" })
  }
  await pages.request(window, 'tarvio:create-session', ['tab', 'a stray argument'])
  assert.deepEqual(done, ['tab'])

  // On this channel the refusal resolves as a failure record instead of rejecting, and the answer
  // must still not run.
  pages.answer('dori:delete-org', () => assert.fail())
  const error = "'dori:delete-org' cannot use what it was sent as argument 1"
  assert.deepEqual(await pages.request(window, 'dori:delete-org', [7]), { success: false, error })
})

test('a page is told in plain words what a disk or the network has failed at', async () => {
  // Each pair holds the raw failure and the text the page must get. A leading context such as
  // 'createOrg failed: ' survives, and messages about other things pass unchanged.
  const failures = [
    ["ENOSPC: no space left on device, write '/home/ada/agents/ada.json'", 'The disk is full'],
    [
      'Download failed: /usr/bin/tar: a.bin: Wrote only 2560 of 10240 bytes\n/usr/bin/tar: Exiting',
      'Download failed: The disk is full',
    ],
    ['createOrg failed: ENOSPC: no space left on device, write', 'createOrg failed: The disk is full'],
    ['database or disk is full', 'The disk is full'],
    [
      "EACCES: permission denied, open '/home/ada/notes.md.7-6b1c9f0e-0000-4000-8000-123456789abc.tmp'",
      'Permission denied: "notes.md"',
    ],
    ['Network error: fetch failed: connect ECONNREFUSED 127.0.0.1:80', 'Network error: No connection'],
    ['fetch failed: self-signed certificate', 'self-signed certificate'],
    ['Download failed: curl: (6) Could not resolve host: a.com', 'Download failed: No connection'],
    ['write /home/ada/.ollama/blobs/x: no space left on device', 'The disk is full'],
    ["fatal: unable to access 'https://a.com/b/': Could not resolve host: a.com", 'No connection'],
    ['curl: (22) The requested URL returned error: 500', 'The download failed (HTTP 500). Try again later.'],
    ['npm error code ENOTFOUND\nnpm error syscall getaddrinfo\nnpm error errno ENOTFOUND', 'No connection'],
    ['Agent names are unique', 'Agent names are unique'],
    ['a_'.repeat(1_000_000), 'a_'.repeat(1_000_000)], // searched as closely, it would hold up the app for an hour
    ['ERROR: Could not read EXCEL files, sorry', 'ERROR: Could not read EXCEL files, sorry'],
  ]
  const pages = new PageCallRegistry()
  const window = { gone: false } as AppWindow
  let failure = ''
  pages.answer('dori:save-selected-model', () => {
    throw new Error(failure)
  })
  // An answer can fail by throwing or by returning a record, and both must give the same text. The
  // two read `failure` when called, so it is set before each pair of requests.
  pages.answer('dori:rename-agent', () => ({ success: false, error: failure }))
  for (const [said, told] of failures) {
    failure = said!
    await assert.rejects(pages.request(window, 'dori:save-selected-model', ['model']), { message: told })
    const answer = await pages.request(window, 'dori:rename-agent', ['ada', 'Ada'])
    assert.deepEqual(answer, { success: false, error: told })
  }
})
