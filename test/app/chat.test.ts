/*
 * Holds a conversation with a model whose answers the test sets, and checks the events that reach
 * the page. `openChat` gathers them in the page's global `told`, which the test reads or waits on
 * from outside. An answer has to be set with `outside.on` before the `ask` that it serves. The
 * first test carries one session through a full answer, a stop and a kill, while the second checks
 * which files a page may read.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { NormalizedEvent, NormalizedEventType } from '../../window-bridge/chat.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { chat, startOutside } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare let told: NormalizedEvent[]

const MODEL = 'POST api.openai.com/v1/chat/completions'
const run = (command: string) => ({ name: 'execute_command', args: { command } })

test('a page gets an answer piece by piece, stops one, and goes on after the app was killed between two tools', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }

  const app = device.launch([], environment)
  const { page, ask, events, waitFor } = await openChat(t)
  assert.deepEqual(await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test')), { success: true })
  outside.on(MODEL, strict(chat(['Red ', 'tulips.'])))
  await ask('What grows here?')
  assert.partialDeepStrictEqual(await events(), [
    { type: 'session_init', model: 'gpt-5.4' },
    { type: 'text_chunk', text: 'Red ' },
    { type: 'text_chunk', text: 'tulips.' },
    { type: 'task_update' },
    { type: 'task_complete', result: 'Red tulips.' },
  ])

  outside.on(MODEL, strict(chat(['Once upon'], { end: 'hang' })))
  // Awaited only after `stopTab`, because the answer hangs and the turn would not end by itself.
  const story = ask('A story')
  await waitFor('text_chunk')
  assert.equal(await page.evaluate(() => tarvio.stopTab('tab')), true)
  await story
  // The first two events are the start of the session and the single piece of text. A stop arrives
  // as an `error` event, but with `isError` false.
  assert.partialDeepStrictEqual((await events()).slice(2), [{ type: 'error', message: 'Cancelled', isError: false }])

  // `echo` ends at once and `sleep` takes two seconds. That leaves time to kill the app when one
  // result is in and the other is not.
  outside.on(MODEL, strict(chat([run('echo done'), run('sleep 2')])))
  ask('Do both').catch(() => {}) // the page goes with the app
  await waitFor('tool_call_complete')
  await app.terminate('SIGKILL')

  device.launch([], environment)
  const reopened = await openChat(t)
  const [session] = await reopened.page.evaluate(() => tarvio.listSessions())
  // Restored under the name `tab`, which is where `ask` sends its prompts.
  assert.equal(await reopened.page.evaluate((id) => tarvio.restoreSession('tab', id), session!.sessionId), true)
  outside.on(MODEL, strict(chat(['Where was I?'])))
  await reopened.ask('Go on')
  assert.partialDeepStrictEqual((await reopened.events()).at(-1), { type: 'task_complete', result: 'Where was I?' })
  // The pattern checks the order too: the result of `echo`, then the note in place of a result for
  // `sleep`, then the new prompt. Both tool calls thus have an answer in the history.
  assert.match(JSON.stringify(outside.calls.at(-1)!.body), /done.*Interrupted before a result was returned.*Go on/)
  assert.deepEqual(outside.unexpected, [])
})

test('a page can read the document that the user drops on it, and no other', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  const path = join(device.home, 'letter.txt')
  writeFileSync(path, 'Dear Ada')
  // The file exists, but knowing its path is not enough, so the page gets null. After the drop,
  // the same file gives its text.
  assert.equal(await page.evaluate((file) => tarvio.extractFileText(file), path), null)

  // A page must cancel `dragover` to be offered the drop at all. `dropped` is set up here, before
  // any drag event is sent, because the drop handler resolves it.
  await page.evaluate(`
    addEventListener('dragover', (event) => event.preventDefault())
    addEventListener('drop', (event) => {
      event.preventDefault()
      dropped.resolve(tarvioFiles.pathOf(event.dataTransfer.files[0]))
    })
    void (globalThis.dropped = Promise.withResolvers())`)
  const devtools = await page.context().newCDPSession(page)
  const data = { items: [], files: [path], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devtools.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data })
  }
  assert.equal(await page.evaluate('dropped.promise.then(tarvio.extractFileText)'), 'Dear Ada')
})

/** A chat tab that is driven as the page's own code does it. */
async function openChat(t: TestContext) {
  const page = await findWindow(t, '/')
  await page.evaluate(() => {
    // The list must exist before the listener that pushes to it.
    Object.assign(globalThis, { told: [] })
    tarvio.onEvent((_tabId, event) => told.push(event))
  })
  return {
    page,
    /** Resolves when the turn has ended. */
    async ask(prompt: string) {
      await page.evaluate((text) => {
        // Emptied before each prompt, so that `events` and `waitFor` cannot be satisfied by an
        // earlier turn. That turn should have ended, or its late events would land in the new
        // list.
        told = []
        return tarvio.prompt('tab', crypto.randomUUID(), { prompt: text, model: 'gpt-5.4' })
      }, prompt)
    },
    /** Those of the latest prompt. */
    events: () => page.evaluate(() => told),
    // The type is handed over as an argument, because the inner function runs in the page and
    // cannot see the test's variables.
    waitFor: (type: NormalizedEventType) =>
      page.waitForFunction((wanted) => told.some((event) => event.type === wanted), type),
  }
}
