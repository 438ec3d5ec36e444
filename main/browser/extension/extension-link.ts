/** The connection to the extension, and the commands that wait for its answers. */
import type { WebSocket } from 'ws'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import { MAY_BE_DONE } from '../../unanswered-act.ts'

/**
 * Well below half a minute, and the ping of `attach` repeats at this pace for as long as its
 * socket stays open.
 */
const PING_INTERVAL_MS = 20_000
export const COMMAND_TIMEOUT_MS = 20_000
/** A page may ask something first, such as whether the order is to be sent, and no answer comes until the user has. */
const ACTS = ['click', 'type', 'select']

/**
 * One command under way. The timer is kept with it so that an answer can stop the timeout.
 */
type PendingCommand = { resolve: (result: unknown) => void; reject: (error: Error) => void; timer: NodeJS.Timeout }
export type ExtensionHello = {
  browserName: string
  extensionVersion: string | null
  extensionId: string | null
  capabilities: string[]
}
type Dependencies = {
  now: () => number
  onHello: (hello: ExtensionHello) => void
  /** Everything that waited has failed by then. */
  onReset: () => void
  log: (message: string) => void
}

export class ExtensionLink {
  readonly #dependencies: Dependencies
  /**
   * By command id. Whoever takes an entry out is the one to settle its promise, so an answer, a
   * timeout and a reset cannot all claim the same command.
   */
  readonly #pending = new Map<string, PendingCommand>()
  #socket: WebSocket | null = null
  #hasSaidHello = false
  #nextCommandId = 1
  /** In milliseconds, of the last command that succeeded. */
  lastCommandLatency = -1

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get isOpen(): boolean {
    return this.#socket?.readyState === 1
  }

  /** In place of an earlier one. */
  attach(socket: WebSocket): void {
    const { log } = this.#dependencies
    const earlier = this.#socket
    this.#socket = socket
    // The new socket is already in place here, so the late `close` event of the earlier one fails
    // the check in `end` and does not reset the new connection.
    earlier?.close()
    log('extension WebSocket connected')
    const ping = setInterval(() => (socket.readyState === 1 ? socket.ping() : clearInterval(ping)), PING_INTERVAL_MS)
    // Without this the timer alone would keep the process alive.
    ping.unref()
    const end = (message: string) => {
      clearInterval(ping)
      log(message)
      if (this.#socket === socket) this.#reset('Chrome extension disconnected')
    }
    socket.on('message', (data) => this.#take(String(data)))
    socket.on('close', () => end('extension WebSocket closed'))
    socket.on('error', (error) => end(`extension WebSocket error: ${error.message}`))
  }

  /** An extension that hangs would close it only after half a minute. */
  drop(reason: string): void {
    const socket = this.#socket
    // Resetting first gives the waiting commands this reason. The `close` event that follows
    // `terminate` then finds another value in `#socket` and resets nothing a second time.
    if (socket) this.#reset(reason)
    socket?.terminate()
  }

  /**
   * Resolves with the `result` of the matching answer. Rejects when no extension has said hello,
   * when sending fails, on a timeout, on an answer that reports failure, and when the connection
   * is reset.
   */
  async send(method: string, params: object = {}, timeoutMs = COMMAND_TIMEOUT_MS): Promise<unknown> {
    const { now } = this.#dependencies
    const socket = this.#socket
    if (!socket || !this.isOpen || !this.#hasSaidHello) throw new Error('Chrome extension is not connected')
    // The counter keeps two commands of the same millisecond apart, as in `chrome-5000-1` and
    // `chrome-5000-2`.
    const commandId = `chrome-${now()}-${this.#nextCommandId++}`
    const sentAt = now()
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const timer = setTimeout(() => {
      this.#pending.delete(commandId)
      const doubt = ACTS.includes(method) ? `. ${MAY_BE_DONE}` : ''
      reject(new Error(`Chrome extension command timed out: ${method}${doubt}`))
    }, timeoutMs)
    // Entered before sending, so that the `catch` below can find the command and fail it through
    // the same promise.
    this.#pending.set(commandId, { resolve, reject, timer })
    try {
      socket.send(JSON.stringify({ type: 'command', commandId, method, params }))
    } catch (error) {
      this.#settle(commandId)?.reject(new Error(`Chrome extension send failed: ${errorMessage(error)}`))
    }
    const result = await promise
    // Reached only on success, since a rejected promise throws at the `await` above.
    this.lastCommandLatency = now() - sentAt
    return result
  }

  #take(text: string) {
    const message = parseJson(text)
    if (!isRecord(message)) return this.#dependencies.log('bad inbound message: it is no record')
    if (message.type === 'hello') {
      const { browserName, extensionVersion, extensionId, capabilities } = message
      this.#hasSaidHello = true
      this.#dependencies.onHello({
        browserName: isText(browserName) ? browserName : 'Chrome',
        extensionVersion: isText(extensionVersion) ? extensionVersion : null,
        extensionId: isText(extensionId) ? extensionId : null,
        capabilities: Array.isArray(capabilities) ? capabilities.filter(isText) : [],
      })
    } else if (message.type === 'result') {
      const { commandId, ok, result, error } = message
      // An answer that comes after the timeout finds no entry, and the `?.` below lets it fall.
      const command = this.#settle(`${commandId}`)
      // Either sign is enough: `{ ok: true, error: 'x' }` fails too, while an answer with neither
      // field succeeds with `undefined`.
      if (ok === false || error) command?.reject(new Error(error ? `${error}` : 'Chrome extension command failed'))
      else command?.resolve(result)
    }
  }

  /**
   * Takes the command out and stops its timer, but leaves resolving or rejecting to the caller. An
   * unknown id gives `undefined`.
   */
  #settle(commandId: string): PendingCommand | undefined {
    const command = this.#pending.get(commandId)
    this.#pending.delete(commandId)
    clearTimeout(command?.timer)
    return command
  }

  #reset(reason: string) {
    this.#socket = null
    this.#hasSaidHello = false
    // The `!` holds because code that awaits a rejected promise runs only later, so nothing
    // removes an entry during the loop.
    for (const commandId of [...this.#pending.keys()]) this.#settle(commandId)!.reject(new Error(reason))
    this.#dependencies.onReset()
  }
}
