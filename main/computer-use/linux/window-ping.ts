/**
 * Tells when the program in front has handled all keys that it was sent. It looks up what a key means only then, so a key must
 * keep its meaning until that.
 */
import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { XEvent } from 'x11'
import type { X11Connection } from './x11-connection.ts'
import type { X11Windows } from './x11-windows.ts'

/** Where programs send their answers: most to who hears of the windows below, those of Qt to who hears of the root itself. */
const ANSWERS = 0x80000 | 0x20000
const ANSWER_TIMEOUT_MS = 2_000
const LOOK_INTERVAL_MS = 150
const MAX_LOOKS = 10

export class WindowPing {
  readonly #x11: X11Connection
  readonly #windows: X11Windows

  constructor(x11: X11Connection, windows: X11Windows) {
    this.#x11 = x11
    this.#windows = windows
  }

  async untilHandled(): Promise<void> {
    const window = await this.#windows.getActive()
    if ((await this.#ask(window)) === null) await untilAsleep(window === null ? 0 : await this.#windows.findPid(window))
  }

  /** What a hanging program is sent would come late: instead of the pasted text it takes what the user had copied. */
  async refuseHanging(): Promise<void> {
    const window = await this.#windows.getActive()
    if (window === null || (await this.#ask(window)) !== false) return
    if ((await readSleep(await this.#windows.findPid(window))) !== null) return // it may answer in a way of its own
    throw new Error('The program in front does not answer. Look at the screen before you try again.')
  }

  /** Answers whether it has answered; null for a program that can't. */
  async #ask(window: number | null): Promise<boolean | null> {
    const { client, root } = this.#x11
    const [protocols, ping] = await Promise.all([this.#x11.atom('WM_PROTOCOLS'), this.#x11.atom('_NET_WM_PING')])
    if (window === null || !(await this.#x11.numbers(window, 'WM_PROTOCOLS')).includes(ping)) return null
    const answered = Promise.withResolvers<boolean>()
    const listen = ({ name, data }: XEvent) => {
      if (name === 'ClientMessage' && data?.[0] === ping && data[2] === window) answered.resolve(true)
    }
    client.on('event', listen)
    client.ChangeWindowAttributes(root, { eventMask: ANSWERS })
    client.SendEvent(window, 0, 0, {
      name: 'ClientMessage',
      format: 32,
      wid: window,
      message_type: protocols,
      data: [ping, 0, window, 0, 0],
    })
    const hasAnswered = await Promise.race([answered.promise, wait(ANSWER_TIMEOUT_MS, false)])
    client.off('event', listen)
    return hasAnswered
  }
}

/** For a program that doesn't answer pings, as xterm: it sleeps until the next key comes. On a busy computer that may take a while. */
async function untilAsleep(pid: number): Promise<void> {
  let before: string | null = null
  for (let look = 0; look < MAX_LOOKS; look++) {
    await wait(LOOK_INTERVAL_MS)
    const sleep = await readSleep(pid)
    if (sleep !== null && sleep === before) return
    before = sleep
  }
}

/** The same as long as it goes on; null while the program is awake. */
async function readSleep(pid: number): Promise<string | null> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => null)
  if (status === null) return 'unknown'
  return /^State:\tS/m.test(status) ? /^voluntary_ctxt_switches:.*/m.exec(status)![0] : null
}
