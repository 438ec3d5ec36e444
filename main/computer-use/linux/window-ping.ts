/**
 * Tells when the program in front has handled all keys that it was sent. It looks up what a key means only then, so a key must
 * keep its meaning until that.
 */
import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { XEvent } from 'x11'
import type { X11Connection } from './x11-connection.ts'
import type { X11Windows } from './x11-windows.ts'

const SUBSTRUCTURE_NOTIFY = 0x80000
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
    const { client, root } = this.#x11
    const [window, protocols, ping] = await Promise.all([
      this.#windows.getActive(),
      this.#x11.atom('WM_PROTOCOLS'),
      this.#x11.atom('_NET_WM_PING'),
    ])
    const answersPings = window !== null && (await this.#x11.numbers(window, 'WM_PROTOCOLS')).includes(ping)
    if (!answersPings) return untilAsleep(window === null ? 0 : await this.#windows.findPid(window))
    const answered = Promise.withResolvers<void>()
    const listen = ({ name, data }: XEvent) => {
      if (name === 'ClientMessage' && data?.[0] === ping && data[2] === window) answered.resolve()
    }
    client.on('event', listen)
    client.ChangeWindowAttributes(root, { eventMask: SUBSTRUCTURE_NOTIFY })
    client.SendEvent(window, 0, 0, {
      name: 'ClientMessage',
      format: 32,
      wid: window,
      message_type: protocols,
      data: [ping, 0, window, 0, 0],
    })
    await Promise.race([answered.promise, wait(ANSWER_TIMEOUT_MS)])
    client.ChangeWindowAttributes(root, { eventMask: 0 })
    client.off('event', listen)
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
