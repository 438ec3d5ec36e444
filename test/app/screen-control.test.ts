/*
 * Lets the chat work a real text editor on a Linux desktop of its own, and stops a second run with
 * Escape. The app and the test share that display: the app acts on the windows, while the test
 * watches them and presses the key over its own X11 connection. The fake model serves two queues,
 * one for the chat and one for the steps at the desktop, and holds a step back until the window it
 * is meant for is in front.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { Keyboard } from '../../main/computer-use/linux/keyboard.ts'
import { connectToX11 } from '../../main/computer-use/linux/x11-connection.ts'
import { X11Windows } from '../../main/computer-use/linux/x11-windows.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { startLinuxDesktop } from '../fakes/linux-desktop.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device, MAX_WAIT_MS } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('the chat writes a letter in a program of the user, whose Escape ends it', async (t) => {
  const desktop = await startLinuxDesktop()
  t.after(() => desktop.stop())
  const x11 = await connectToX11(desktop.environment)
  t.after(() => x11.close())
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = desktop.environment
  const ownPlaces = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  device.launch([], { ...ownPlaces, DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR })
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))

  /** The chat streams its answers, the model at the desktop doesn't. */
  const [answers, steps]: Answer[][] = [[], []]
  let lastStep = chat(['Hm'])
  // Requests that stream take from the chat's queue, the others from the steps. An empty queue
  // answers 'Hm', so an unexpected request doesn't hang.
  const answerModel = strict((call, response) => {
    const { stream, messages } = call.body as { stream?: boolean; messages: object[] }
    if (stream) return (answers!.shift() ?? chat(['Hm']))(call, response)
    // A dialog came up after it had looked.
    const isRefused = JSON.stringify(messages.slice(-3)).includes('Nothing was done: another window')
    // After a refusal the same step is given again. Taking the next one would skip an action that
    // was never done. Only the last three messages are searched, so an old refusal doesn't count
    // for long.
    if (!isRefused) lastStep = steps!.shift() ?? chat(['Hm'])
    return lastStep(call, response)
  })
  outside.on(MODEL, answerModel)
  const ask = async (instruction: string, answer: string) => {
    // Two answers for one question: the call of the tool, and what the chat says once it has the
    // result. They are queued before Enter, which sets off the first request.
    answers!.push(chat([{ name: 'control_screen', args: { instruction } }]), chat([answer]))
    await page.getByRole('textbox').fill(instruction)
    await page.keyboard.press('Enter')
  }

  const windows = new X11Windows(x11)
  /** A model would look again until the program is that far. */
  const onceShown = (title: string, answer: Answer): Answer => {
    // The window must be the active one as well, since keys go to whatever is in front.
    const isShown = async () => {
      const active = await windows.getActive()
      return (await windows.list()).some((window) => window.id === active && window.title.includes(title))
    }
    return async (call, response) => {
      while (!(await isShown())) await wait(20)
      return answer(call, response)
    }
  }

  const file = join(device.home, 'hello.txt')
  // The title shows how far the program is: 'Untitled 1' before the text, 'Save As' for the
  // dialog, and 'hello.txt' once the file is written. Only then is the run reported as done.
  steps!.push(
    chat([{ name: 'focus_window', args: { owner_name: 'mousepad' } }]),
    onceShown('Untitled 1', chat([type('Good morning, Ada! ☀')])),
    chat([press('cmd+s')]),
    onceShown('Save As', chat([type(file), press('enter')])),
    onceShown('hello.txt', chat([{ name: 'done', args: { summary: 'The letter is kept.' } }])),
  )
  await ask('Write to Ada', 'You find it in hello.txt')
  await page.getByText('You find it in hello.txt').waitFor({ timeout: MAX_WAIT_MS })
  assert.equal(readFileSync(file, 'utf8'), 'Good morning, Ada! ☀')
  await page.getByRole('button', { name: 'Thought' }).click()
  await page.getByText('The letter is kept.').waitFor()
  const [run] = await page.evaluate(() => tarvio.listCuaTraces())
  assert.partialDeepStrictEqual(run, { success: true, source: 'control_screen' })

  // Twenty actions from a single answer keep the run busy without another request, which leaves
  // time for the key.
  const words = Array.from({ length: 20 }, () => ({ tool: 'type_text', args: { text: 'No. ' } }))
  steps!.push(chat([{ name: 'computer_batch', args: { actions: words } }]))
  await ask('Write more', 'I have stopped')
  // An Escape before the batch has begun would not fall into it.
  await device.waitForLog('[hook:audit] computer_batch')
  const keyboard = await Keyboard.open(x11)
  // Pressed on the display and not in the page, so it arrives as a key of the user in whatever
  // program is in front.
  await keyboard.pressTogether(['escape'])
  await page.getByText('I have stopped').waitFor({ timeout: MAX_WAIT_MS })
  // The latest run comes first in the list.
  const [stopped] = await page.evaluate(() => tarvio.listCuaTraces())
  assert.partialDeepStrictEqual(stopped, { success: false, summary: 'Cancelled. User pressed escape.' })
})

/**
 * These two stand below the test that uses them. It reaches them only after its first await, when
 * the whole module has been evaluated.
 */
const type = (text: string) => ({ name: 'type_text', args: { text, clear_first: true } })
const press = (keys: string) => ({ name: 'press_key', args: { keys } })
