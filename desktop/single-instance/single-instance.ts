/**
 * One running app for each user-data folder. The holder of the lock also listens for later starts, which hand their arguments
 * over and end. The system frees the lock however the process dies.
 */
import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, symlinkSync, truncateSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { Worker } from 'node:worker_threads'

const LOCKED = 5
const NOT_A_DATABASE = 26
/** How long a start waits for an app that is just ending: it no longer listens but still has the lock, and may have much to save. */
const MAX_ENDING_MS = 20_000
const RETRY_MS = 100
/** Only for a computer so busy that the other thread does not come to run: sending itself waits for nobody. */
const MAX_HAND_OVER_MS = 30_000
/** Systems allow little more for the path of a socket. */
const MAX_SOCKET_PATH_LENGTH = 100

/** `outcome` holds whether the matter is settled, and then whether the arguments were delivered. */
export type HandOver = { address: string; argv: string[]; outcome: Int32Array<SharedArrayBuffer> }
type Dependencies = { locateFolder: () => string; argv: string[] }

export class SingleInstance {
  readonly #dependencies: Dependencies
  readonly #listeners: ((argv: string[]) => void)[] = []
  #held: { lock: DatabaseSync; server: Server } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  hold(): boolean {
    if (this.#held) return true
    const folder = this.#dependencies.locateFolder()
    const giveUpAt = Date.now() + MAX_ENDING_MS
    while (true) {
      const lock = takeLock(folder)
      if (lock) {
        this.#held = { lock, server: this.#listen(folder) }
        return true
      }
      if (handOver(folder, this.#dependencies.argv) || Date.now() > giveUpAt) return false
      pause(RETRY_MS)
    }
  }

  /** The listener gets the whole argument list of each later start. */
  onSecondInstance(run: (argv: string[]) => void) {
    this.#listeners.push(run)
  }

  /** For the quit: a later start then waits for the end of this process, which frees the lock, and becomes the app itself. */
  close() {
    this.#held?.server.close()
  }

  #listen(folder: string): Server {
    const server = createServer((socket) => this.#receive(socket))
    server.on('error', (error) => console.error(`[desktop] later starts cannot reach this one: ${error.message}`))
    reachSocket(folder, (address) => {
      rmSync(address, { force: true }) // left by an app that was killed
      server.listen(address)
    })
    return server.unref()
  }

  async #receive(socket: Socket) {
    const argv = parseArguments(await text(socket).catch(() => ''))
    if (argv) for (const run of this.#listeners) run(argv)
  }
}

/** null: the other process died before it had said all. */
function parseArguments(message: string): string[] | null {
  try {
    const argv: unknown = JSON.parse(message)
    return Array.isArray(argv) && argv.every((argument) => typeof argument === 'string') ? argv : null
  } catch {
    return null
  }
}

/** null while another process has it. */
function takeLock(folder: string): DatabaseSync | null {
  const file = join(folder, 'instance.lock')
  let lock: DatabaseSync | undefined
  try {
    mkdirSync(folder, { recursive: true })
    lock = new DatabaseSync(file, { timeout: 0 })
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
    return lock
  } catch (error) {
    lock?.close()
    const { errcode, message } = error as Error & { errcode?: number }
    if (errcode === LOCKED) return null
    if (errcode === NOT_A_DATABASE) {
      truncateSync(file) // damaged; it never holds anything, and a new file would be another lock
      return takeLock(folder)
    }
    throw new Error(`Tarvio cannot write to its data folder ${folder}: ${message}`, { cause: error })
  }
}

/** Waits for the outcome: this process is about to end, and nothing would be sent after that. */
function handOver(folder: string, argv: string[]): boolean {
  return reachSocket(folder, (address) => {
    const outcome = new Int32Array(new SharedArrayBuffer(8))
    const workerData: HandOver = { address, argv, outcome }
    new Worker(new URL('./hand-over-worker.ts', import.meta.url), { workerData }).unref()
    Atomics.wait(outcome, 0, 0, MAX_HAND_OVER_MS)
    return outcome[1] === 1
  })
}

function reachSocket<Answer>(folder: string, use: (address: string) => Answer): Answer {
  if (process.platform === 'win32') {
    return use(`\\\\.\\pipe\\tarvio-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`)
  }
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_LENGTH) return use(path)
  const shortcut = join(tmpdir(), `tarvio-${randomUUID()}`)
  symlinkSync(folder, shortcut)
  try {
    return use(join(shortcut, 'instance.sock'))
  } finally {
    rmSync(shortcut)
  }
}

function pause(milliseconds: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}
