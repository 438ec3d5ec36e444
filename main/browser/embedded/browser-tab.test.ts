import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentBrowser, AgentPage } from '../../../desktop/desktop-shell.ts'
import { BrowserTab, type TabEvents } from './browser-tab.ts'

test('a picture that was lost while another page came is taken anew', async (t) => {
  const pictures = [new Promise(() => {}), Promise.resolve({ data: 'cm9zZXM=' })]
  const asked = Promise.withResolvers<void>()
  const answers: Record<string, () => unknown> = {
    'Page.getFrameTree': () => ({ frameTree: { frame: {} } }),
    'Page.captureScreenshot': () => {
      asked.resolve()
      return pictures.shift()
    },
  }
  const devtools = { send: async (method: string) => answers[method]?.() ?? {}, on: () => () => {} }
  const page = { devtools, on: () => () => {} } as unknown as AgentPage
  const browser: AgentBrowser = { newPage: async () => page, close() {} }
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const tab = await BrowserTab.open('tab', browser, {} as TabEvents)
  const picture = tab.capture(80)
  // The timeout starts in the same step that sends the request. Ticking before that would move the
  // clock with no timer set, and the capture would wait for ever.
  await asked.promise
  t.mock.timers.tick(2_000)
  assert.equal((await picture).toString(), 'roses')
})
