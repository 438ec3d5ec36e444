/**
 * Speaks the DevTools protocol with one Chromium process. Calls that cannot be answered any more, because the page or the
 * whole browser is gone, fail instead of waiting for ever.
 */
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { DevTools, Off } from '../desktop-shell.ts'
import { lengthOfMessage, readMessage, writeMessage } from './devtools-messages.ts'

/** Chromium closes the pipe at the first message above 100 MiB, which would end every window. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024

type Message = {
  id?: number
  sessionId?: string
  method?: string
  params?: object
  result?: object
  error?: { message: string }
}
type PendingCall = {
  method: string
  sessionId: string | undefined
  resolve: (result: object) => void
  reject: (error: Error) => void
}

export class DevToolsConnection {
  /** The browser itself: its targets, windows and permissions. */
  readonly browser: DevTools
  readonly #toBrowser: Writable
  readonly #pendingCalls = new Map<number, PendingCall>()
  /** One for each session, the browser's own under "". */
  readonly #listeners = new Map<string, EventEmitter>()
  readonly #closed = Promise.withResolvers<void>()
  #isClosed = false
  #lastCall = 0
  /** What has come and was not read yet. */
  #unread: Buffer[] = []
  #unreadLength = 0
  /** Of the message that it begins with; null while that is not known. */
  #nextLength: number | null = null

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser
    this.browser = this.#speakWith(undefined)
    fromBrowser.on('data', (chunk: Buffer) => this.#read(chunk))
    for (const stream of [toBrowser, fromBrowser]) {
      stream.on('error', () => this.close())
      stream.on('close', () => this.close())
    }
    fromBrowser.on('end', () => this.close())
  }

  /** Resolves when the browser has gone or close() was called; by then every pending call has failed. */
  get closed(): Promise<void> {
    return this.#closed.promise
  }

  /** The page, worker or other target that `Target.attachedToTarget` announced with this session id. */
  session(sessionId: string): DevTools {
    return this.#speakWith(sessionId)
  }

  /** Chromium takes the closed pipe as the order to save everything and end. */
  close() {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#toBrowser.destroy()
    this.#failCalls(() => true, 'the browser is gone')
    this.#closed.resolve()
  }

  #speakWith(sessionId: string | undefined): DevTools {
    return {
      send: (method, params = {}) => this.#send(sessionId, method, params),
      on: (method, run) => this.#listen(sessionId ?? '', method, run),
    }
  }

  #send(sessionId: string | undefined, method: string, params: object): Promise<object> {
    const answer = new Promise<object>((resolve, reject) => {
      if (this.#isClosed) return reject(new Error(`${method}: the browser is gone`))
      const id = ++this.#lastCall
      const message = writeMessage({ id, sessionId, method, params })
      if (message.length > MAX_MESSAGE_BYTES) return reject(new Error(`${method}: the message is too large`))
      this.#pendingCalls.set(id, { method, sessionId, resolve, reject })
      this.#toBrowser.write(message)
    })
    // Most calls fail because the page has just gone; only whoever waits for the answer needs to know.
    answer.catch(() => {})
    return answer
  }

  #listen(sessionId: string, method: string, run: (params: object) => void): Off {
    const listeners = this.#listeners.get(sessionId) ?? new EventEmitter().setMaxListeners(0)
    this.#listeners.set(sessionId, listeners)
    listeners.on(method, run)
    return () => listeners.off(method, run)
  }

  #read(chunk: Buffer) {
    this.#unread.push(chunk)
    this.#unreadLength += chunk.length
    for (let message = this.#nextMessage(); message; message = this.#nextMessage()) this.#take(readMessage(message))
  }

  /** null until all of it has come. Pieces are put together once, however many there are. */
  #nextMessage(): Buffer | null {
    this.#nextLength ??= lengthOfMessage(this.#joinUnread())
    if (this.#nextLength === null || this.#unreadLength < this.#nextLength) return null
    const bytes = this.#joinUnread()
    const message = bytes.subarray(0, this.#nextLength)
    this.#unread = [bytes.subarray(message.length)]
    this.#unreadLength -= message.length
    this.#nextLength = null
    return message
  }

  #joinUnread(): Buffer {
    const [first, ...others] = this.#unread
    const joined = first && others.length === 0 ? first : Buffer.concat(this.#unread)
    this.#unread = [joined]
    return joined
  }

  #take({ id, sessionId, method, params, result, error }: Message) {
    if (id !== undefined) {
      const call = this.#pendingCalls.get(id)
      this.#pendingCalls.delete(id)
      if (error) call?.reject(new Error(`${call.method}: ${error.message}`))
      else call?.resolve(result ?? {})
      return
    }
    if (!method) return
    try {
      this.#listeners.get(sessionId ?? '')?.emit(method, params)
    } catch (fault) {
      // A faulty listener is reported at the top, but the messages behind this one still arrive.
      setImmediate(() => {
        throw fault
      })
    }
    if (method === 'Inspector.targetCrashed')
      this.#failCalls((call) => call.sessionId === sessionId, 'the page crashed')
    if (method === 'Target.detachedFromTarget') this.#forgetSession((params as { sessionId: string }).sessionId)
  }

  #forgetSession(sessionId: string) {
    this.#listeners.delete(sessionId)
    this.#failCalls((call) => call.sessionId === sessionId, 'the page is gone')
  }

  #failCalls(isLost: (call: PendingCall) => boolean, reason: string) {
    for (const [id, call] of this.#pendingCalls) {
      if (!isLost(call)) continue
      this.#pendingCalls.delete(id)
      call.reject(new Error(`${call.method}: ${reason}`))
    }
  }
}
