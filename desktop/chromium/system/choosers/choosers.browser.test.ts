/*
 * Drives the chooser page in a real browser against a temporary home folder, with the window that
 * normally carries it replaced by a plain page. Each test opens a chooser, acts on the page by
 * keys or clicks, and then awaits the paths that come out. The tests share the browser and the
 * folder, and the second removes one of its subfolders.
 */
import assert from 'node:assert/strict'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { AppPages, HostDialog } from '../../app-pages.ts'
import { findInstalledBrowser } from '../../installed-browser.ts'
import { Choosers } from './choosers.ts'

const home = process.env.HOME
let browser: Browser
let folder: string

before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'choosers-'))
  // Each Choosers starts in the home folder it finds when it is created, so this has to be set
  // before the first one.
  process.env.HOME = folder
  for (const name of ['work', 'gone']) await mkdir(join(folder, name))
  for (const name of ['a.txt', 'b.TXT', 'c.png', '.hidden.txt', 'work/plan.md']) await writeFile(join(folder, name), '')
  browser = await chromium.launch({ executablePath: findInstalledBrowser()!, args: ['--no-sandbox'] })
})
after(async () => {
  await browser.close()
  process.env.HOME = home
  await rm(folder, { recursive: true })
})

test('files are chosen by keyboard, and only those of the wanted kind show', async () => {
  const filters = [
    { name: 'Text', extensions: ['txt'] },
    { name: 'All files', extensions: ['*'] },
  ]
  const { chosen, page } = await open((choosers) => choosers.chooseFiles({ many: true, filters }))
  // Folders show whatever the filter, and come first. The first filter, txt, takes b.TXT in spite
  // of its case and leaves out c.png.
  assert.deepEqual(await page.locator('.name').allTextContents(), ['gone', 'work', 'a.txt', 'b.TXT'])
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Shift+ArrowDown', 'Enter')
  assert.deepEqual(await chosen, [join(folder, 'a.txt'), join(folder, 'b.TXT')])
})

test('an unreadable folder says why, and the way out of it stays', async () => {
  const { chosen, page } = await open((choosers) => choosers.chooseFolder({}))
  // Removed only after the page has listed it, so that opening the entry fails.
  await rm(join(folder, 'gone'), { recursive: true })
  await page.getByText('gone').dblclick()
  await page.getByText('This folder no longer exists.').waitFor()
  await press(page, 'Alt+ArrowUp')
  await page.getByText('work').click()
  await page.getByRole('button', { name: 'Choose', exact: true }).click()
  assert.equal(await chosen, join(folder, 'work'))
})

test('a file is replaced only after a question, and cancelling answers null', async () => {
  // Only the a.txt of this path counts; the folder is the one the chooser is in, where that file
  // exists.
  const saving = await open((choosers) => choosers.chooseSavePath({ suggestedName: '/elsewhere/a.txt' }))
  await press(saving.page, 'Enter')
  await saving.page.getByText('already exists here').waitFor()
  await press(saving.page, 'Enter')
  assert.equal(await saving.chosen, join(folder, 'a.txt'))

  const cancelled = await open((choosers) => choosers.chooseSavePath({ suggestedName: 'new.txt' }))
  await press(cancelled.page, 'Escape')
  assert.equal(await cancelled.chosen, null)
})

/** Plays the host's dialog window, whose page has the two functions askHost and decide. */
async function open<Answer>(choose: (choosers: Choosers) => Promise<Answer>) {
  const page = await browser.newPage()
  const ask = async ({ html, answer }: HostDialog) => {
    const decided = Promise.withResolvers<unknown>()
    // Both functions must be there before the content is set, as its script relies on them.
    await page.exposeFunction('askHost', answer)
    await page.exposeFunction('decide', decided.resolve)
    await page.setContent(html)
    return decided.promise
  }
  // Not awaited: it settles only once the test has decided something on the page. Without a
  // current page no colour scheme is read.
  const chosen = choose(new Choosers({ ask, current: () => null } as Partial<AppPages> as AppPages))
  await page.locator('.entry.active').waitFor()
  // Wrapped in an object, since an async function that returned the promise itself would wait for
  // the choice.
  return { chosen, page }
}

async function press(page: Page, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key)
}
