/** The page's own world: defines the bridge objects there, which hold on to the app through the host's world. */
import { forwardScheduledJobs } from '../../../window-bridge/orb-frames.ts'
import type { PageLink } from '../../../window-bridge/page-link.ts'
import { createTarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { createTarvioDaemonBridge } from '../../../window-bridge/tarvio-daemon-bridge.ts'
import { PushListeners } from '../../push-listeners.ts'
import { createBridgeValues } from '../bridge-values.ts'
import type { FromPage, PageSetup, ToPage } from './page-setup.ts'

/** A function takes only so many arguments. */
const MAX_ARGUMENTS = 0x8000

/**
 * A dialog gets its two calls and nothing else: the early return keeps the app's bridge objects
 * out of its page.
 */
export function startPageWorld(setup: PageSetup) {
  const { link, pathOf } = connect(setup)
  if (setup.role === 'dialog') {
    define('askHost', (question: unknown) => link.request('ask', [question]))
    define('decide', (value: unknown) => link.message('decide', [value]))
    return
  }
  forwardScheduledJobs(link, document)
  define('tarvio', createTarvioBridge(link))
  define('tarvioDaemon', createTarvioDaemonBridge(link))
  define('tarvioFiles', { pathOf })
}

/**
 * Calls leave as text in `${key}>` events and come back in `${key}<` events. A request is matched
 * to its answer by its number in `waiting`; what carries a channel instead goes to `listeners`.
 */
function connect({ key, platform }: PageSetup) {
  const values = createBridgeValues(key, { encode: toBase64, decode: fromBase64, join: joinBytes })
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  const listeners = new PushListeners()
  let lastRequest = 0
  let handedFiles = 0

  const hand = (text: string) => document.dispatchEvent(new CustomEvent(`${key}>`, { detail: text }))

  // Byte parts go ahead of the text that belongs to them, each in a task of its own. Without
  // parts, the text is handed over before `send` returns.
  async function send(call: FromPage) {
    const { text, bytesParts } = values.write(call)
    for (const part of bytesParts ?? []) {
      hand(JSON.stringify(part))
      await nextTask()
    }
    hand(text)
  }

  function ask(question: { channel: string; args: unknown[] } | { file: number }) {
    const answer = Promise.withResolvers<unknown>()
    const request = ++lastRequest
    // Entered before sending, so that an answer or a failed write finds the promise to settle.
    waiting.set(request, answer)
    // A value that refers to itself, for one, can't be written.
    send({ request, ...question }).catch((error) => {
      waiting.delete(request)
      answer.reject(error)
    })
    return answer.promise
  }

  function take(received: ToPage) {
    // Parts are kept in `values` for a later message and settle nothing themselves. An answer
    // whose number is not waiting is dropped.
    if ('buffer' in received || 'text' in received) return values.takePart(received)
    if ('channel' in received) return listeners.deliver(received.channel, received.args)
    const answer = waiting.get(received.request)
    waiting.delete(received.request)
    if ('error' in received) answer?.reject(new Error(received.error))
    else answer?.resolve(received.value)
  }

  document.addEventListener(`${key}<`, (event) => {
    for (const received of values.read((event as CustomEvent<string>).detail) as ToPage[]) take(received)
  })

  const link: PageLink = {
    platform,
    request: (channel, args) => ask({ channel, args }),
    message: (channel, args) => void send({ channel, args }),
    on: listeners.on,
  }
  /** Where a file lies that the user dropped on the page or picked in it. */
  function pathOf(file: File) {
    // The host's world counts files too, from the same start, and hears this event before
    // `dispatchEvent` returns. So the first file is 1 on both sides by the time `ask` sends its
    // number; a file handed over without counting here would shift all later ones.
    document.dispatchEvent(new CustomEvent(`${key}file`, { detail: file }))
    return ask({ file: ++handedFiles }) as Promise<string>
  }
  return { link, pathOf }
}

/** A global that the page can neither replace nor change. */
function define(name: string, value: object) {
  // `writable` and `configurable` are left out and so are false, which rules out assigning,
  // deleting and redefining.
  Object.defineProperty(window, name, { value: freezeAll(value), enumerable: true })
}

/**
 * Goes down into member objects first, but leaves member functions unfrozen. The value must not
 * contain itself, as nothing else would end the descent.
 */
function freezeAll<Value extends object>(value: Value): Value {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) freezeAll(member)
  return Object.freeze(value)
}

/** The user can go on with the page. Unlike a timer, this does not rest while the page is hidden. */
function nextTask(): Promise<unknown> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = resolve
    port2.postMessage(null)
  }).finally(() => port1.close())
}

function joinBytes(parts: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  // `start` is where the next part goes: parts of 3 and 5 bytes give 8 bytes, the second from
  // index 3.
  let start = 0
  for (const part of parts) {
    bytes.set(part, start)
    start += part.length
  }
  return bytes
}

function toBase64(bytes: Uint8Array): string {
  const texts: string[] = []
  // 70,000 bytes become slices of 32,768, 32,768 and 4,464. They are joined before `btoa`, because
  // a slice length that 3 does not divide would put padding in the middle of the result.
  for (let start = 0; start < bytes.length; start += MAX_ARGUMENTS) {
    texts.push(String.fromCharCode(...bytes.subarray(start, start + MAX_ARGUMENTS)))
  }
  return btoa(texts.join(''))
}

function fromBase64(encoded: string): Uint8Array {
  const text = atob(encoded)
  const bytes = new Uint8Array(text.length)
  // `atob` gives one character per byte, with codes from 0 to 255, so none is cut off here.
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  return bytes
}
