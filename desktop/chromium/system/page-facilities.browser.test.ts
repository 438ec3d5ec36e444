/*
 * Runs `Clipboard` and `Notifications` in a real browser against a small substitute for
 * `AppPages`. The `current` variable decides whether they find a page: it is null for the first
 * checks and is then set to a page with a `tellHost` of its own. What the page tells goes through
 * `heard` to the listeners that the two classes registered when they were made.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chromium } from 'playwright-core'
import type { AppPage, AppPages } from '../app-pages.ts'
import { findInstalledBrowser } from '../installed-browser.ts'
import { Clipboard } from './clipboard.ts'
import { Notifications } from './notifications.ts'

const ORIGIN = 'http://tarvio.localhost'

test('clipboard and notifications work through the page of a window, and only then', async (t) => {
  const browser = await chromium.launch({ executablePath: findInstalledBrowser()!, args: ['--no-sandbox'] })
  t.after(() => browser.close())
  const heard = new Map<string, (value: unknown) => void>()
  let current: AppPage | null = null
  const pages: Partial<AppPages> = {
    current: () => current,
    hear(subject, run) {
      heard.set(subject, run as (value: unknown) => void)
      return () => {}
    },
  }
  const clipboard = new Clipboard(pages as AppPages)
  const notifications = new Notifications(pages as AppPages)
  assert.equal(notifications.notify({ title: 'Done', body: 'Too early' }), false)
  await assert.rejects(clipboard.read(), /while a window is open/)

  const context = await browser.newContext({ permissions: ['clipboard-read', 'clipboard-write', 'notifications'] })
  const page = await context.newPage()
  // The browser never asks a server for this origin, since the route answers it. A localhost name
  // counts as secure over plain http, which the clipboard needs.
  await page.route(`${ORIGIN}/**`, (route) =>
    route.fulfill({ contentType: 'text/html', body: '<title>Tarvio</title>' }),
  )
  await page.exposeFunction('tellHost', (subject: string, value: unknown) => heard.get(subject)?.(value))
  await page.goto(ORIGIN)
  const devtools = await context.newCDPSession(page)
  current = {
    window: { focused: false },
    devtools,
    evaluate: (script: string) => page.evaluate(script),
  } as unknown as AppPage

  // Quotes, a line break, backticks and a backslash would change the text if it were put into a
  // script unescaped.
  const text = 'a “text”\nwith `ticks` and \\ in it'
  // Both start at once, so this also checks that the read waits for the write.
  const [, read] = await Promise.all([clipboard.write(text), clipboard.read()])
  assert.equal(read, text)

  // Nobody can click on a notification here, so the page clicks on the last one itself.
  await page.evaluate(`Notification = class extends Notification {
    constructor(...args) { super(...args); setTimeout(() => this.dispatchEvent(new Event('click')), 50) }
  }
  focus = () => { globalThis.isInFront = true }`)
  // The promise resolves only when the click has come back from the page to the callback.
  await new Promise<void>((click) => assert.ok(notifications.notify({ title: 'Done', body: 'Read it', click })))
  assert.equal(await page.evaluate('isInFront'), true)
})
