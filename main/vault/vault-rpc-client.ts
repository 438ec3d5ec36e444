/** Calls the vault of the running app from another process. */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { isRecord } from '../../window-bridge/shapes.ts'
import { ByteLines } from '../byte-lines.ts'
import { VAULT_RPC_ERROR_CODES, VaultRpcClientError } from './rpc-errors.ts'

/**
 * Counts for each call from when its request is written; the time spent connecting is not
 * included.
 */
const REPLY_TIMEOUT_MS = 30_000

/**
 * Shares one connection among all calls. It is opened by the first call and again by the next call
 * after it was lost, and overlapping calls are told apart by their ids.
 */
export class VaultRpcClient {
  readonly #socketPath: string
  readonly #timeoutMs: number
  /**
   * Holds the attempt rather than the socket, so that calls made while it is still connecting
   * share it instead of opening their own.
   */
  #connection: Promise<Connection> | undefined
  /**
   * Goes on counting across connections. The first id is 1, so 0 never belongs to a call.
   */
  #lastId = 0

  constructor({ socketPath, timeoutMs = REPLY_TIMEOUT_MS }: { socketPath: string; timeoutMs?: number }) {
    this.#socketPath = socketPath
    this.#timeoutMs = timeoutMs
  }

  /** Connects where that is needed. Rejects with a `VaultRpcClientError`. */
  async call(method: string, params: object = {}): Promise<unknown> {
    const connection = await this.#connect()
    return connection.call({ id: ++this.#lastId, method, params }, this.#timeoutMs)
  }

  async close(): Promise<void> {
    // Taken out before the wait, so that a call made meanwhile opens a new connection instead of
    // using the one that is closing.
    const connection = this.#connection
    this.#connection = undefined
    await connection?.then(
      (open) => open.close(),
      () => {}, // there was nothing to close
    )
  }

  #connect(): Promise<Connection> {
    if (this.#connection) return this.#connection
    // The close event of an old connection may come when a newer one is in place, so only its own
    // promise is removed.
    const forget = () => {
      if (this.#connection === connection) this.#connection = undefined
    }
    const connection: Promise<Connection> = openSocket(this.#socketPath).then(
      (socket) => new Connection(socket, forget),
    )
    // A failed attempt is not kept, so the next call tries again. The callers still see the
    // failure, because they wait for `connection` itself.
    connection.catch(forget)
    this.#connection = connection
    return connection
  }
}

async function openSocket(path: string): Promise<Socket> {
  const socket = connect(path)
  try {
    await once(socket, 'connect')
    return socket
  } catch (error) {
    // No socket file, or a file on which nobody listens, both mean that the app is not running.
    // Other causes, such as a lack of permission, keep their own message.
    const { code, message } = error as NodeJS.ErrnoException
    if (code !== 'ENOENT' && code !== 'ECONNREFUSED') throw localFailure(message)
    throw new VaultRpcClientError(
      VAULT_RPC_ERROR_CODES.ECONNREFUSED,
      'Tarvio is not running. Start Tarvio first to use vault tools.',
    )
  }
}

type PendingCall = { resolve: (result: unknown) => void; reject: (error: Error) => void; timer: NodeJS.Timeout }

/** What was received and who waits belong to one connection: a new one must not read half a reply of the old. */
class Connection {
  readonly #socket: Socket
  readonly #pending = new Map<number, PendingCall>()

  constructor(socket: Socket, onClosed: () => void) {
    const lines = new ByteLines()
    this.#socket = socket
    socket.on('data', (bytes) => {
      for (const line of lines.add(bytes)) this.#receive(line)
    })
    // The close event follows an error, but by then no call is left waiting, so callers get the
    // actual cause and not 'socket closed'.
    socket.on('error', (error) => this.#rejectAll(error.message))
    socket.on('close', () => {
      onClosed()
      this.#rejectAll('socket closed')
    })
  }

  call(request: { id: number; method: string; params: object }, timeoutMs: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const message = `timeout after ${timeoutMs}ms for ${request.method}`
        this.#take(request.id)?.reject(new VaultRpcClientError(VAULT_RPC_ERROR_CODES.TIMEOUT, message))
      }, timeoutMs)
      // Entered before the write, so that a reply or a failed write finds the call.
      this.#pending.set(request.id, { resolve, reject, timer })
      this.#socket.write(`${JSON.stringify(request)}\n`, (error) => {
        if (error) this.#take(request.id)?.reject(localFailure(error.message))
      })
    })
  }

  async close(): Promise<void> {
    this.#rejectAll('client closed')
    // A destroyed socket may have sent its close event already, and waiting for another would
    // never end.
    if (this.#socket.destroyed) return
    const closed = new Promise((resolve) => this.#socket.once('close', resolve))
    // Lets what was written go out first, but does not wait for the other side to end.
    this.#socket.destroySoon()
    await closed
  }

  #receive(line: string) {
    const reply = parseReply(line)
    // An id of null, as in the reply to a malformed request, becomes 0 and so finds no call.
    const call = reply && this.#take(Number(reply.id))
    if (!call) return // too late, or nothing of ours
    if (isRecord(reply.error)) {
      call.reject(new VaultRpcClientError(Number(reply.error.code), String(reply.error.message)))
    } else call.resolve(reply.result)
  }

  /**
   * A reply, the timeout, a failed write and a closing socket all get the call through here. The
   * first one removes it and stops its timer; the others find nothing, so a call is settled once.
   */
  #take(id: number): PendingCall | undefined {
    const call = this.#pending.get(id)
    this.#pending.delete(id)
    clearTimeout(call?.timer)
    return call
  }

  #rejectAll(message: string) {
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(localFailure(message))
  }
}

/**
 * A line that is not a JSON object is dropped, and a call it was meant for then runs into its
 * timeout.
 */
function parseReply(line: string): Record<string, unknown> | null {
  try {
    const reply: unknown = JSON.parse(line)
    return isRecord(reply) ? reply : null
  } catch {
    return null
  }
}

function localFailure(message: string): VaultRpcClientError {
  return new VaultRpcClientError(VAULT_RPC_ERROR_CODES.INTERNAL, message)
}
