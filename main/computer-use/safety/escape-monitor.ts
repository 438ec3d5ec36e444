/**
 * Hears the user's Escape, whichever program is in front, and keeps it from that program. The helper program `escape-monitor` does
 * the listening; both sides send words, one on each line.
 */
import type { ChildProcess } from 'node:child_process'
import { errorMessage } from '../../../window-bridge/result.ts'
import { ByteLines } from '../../byte-lines.ts'
import { spawnWithApp } from '../../programs/spawn-with-app.ts'
import type { HelperPrograms } from '../helper-programs.ts'

const READY_TIMEOUT_MS = 5_000
const QUIT_TIMEOUT_MS = 500
const LOGGED_CHARACTERS = 100

type Dependencies = {
  helpers: Pick<HelperPrograms, 'launch'>
  environment: NodeJS.ProcessEnv
  onEscape: () => void
  log: (message: string) => void
}
type Monitor = { child?: ChildProcess; isHeard: PromiseWithResolvers<boolean> }

export class EscapeMonitor {
  readonly #dependencies: Dependencies
  #monitor: Monitor | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Resolves when Escape is heard, or can't be. */
  async start(): Promise<boolean> {
    if (!this.#monitor) {
      const monitor = { isHeard: Promise.withResolvers<boolean>() }
      this.#monitor = monitor
      this.#run(monitor).catch((error) => {
        this.#dependencies.log(`[safety] Failed to start escape monitor: ${errorMessage(error)}`)
        this.#forget(monitor)
      })
    }
    return this.#monitor.isHeard.promise
  }

  /** The next one is pressed by a model, and is for the program in front. */
  expectEscape(): void {
    this.#monitor?.child?.stdin?.write('EXPECT_ESCAPE\n')
  }

  stop(): void {
    const monitor = this.#monitor
    if (!monitor) return
    const { child } = monitor
    this.#forget(monitor)
    child?.stdin?.write('QUIT\n')
    const timer = setTimeout(() => child?.kill(), QUIT_TIMEOUT_MS)
    child?.once('exit', () => clearTimeout(timer))
    this.#dependencies.log('[safety] Escape monitor stopped')
  }

  async #run(monitor: Monitor): Promise<void> {
    const { helpers, environment, log } = this.#dependencies
    const timer = setTimeout(() => monitor.isHeard.resolve(false), READY_TIMEOUT_MS)
    monitor.isHeard.promise.then(() => clearTimeout(timer))
    const { command, args, env } = await helpers.launch('escape-monitor')
    if (this.#monitor !== monitor) return // it was stopped meanwhile
    const child = spawnWithApp(command, args, { env: { ...environment, ...env }, stdio: ['pipe', 'pipe', 'pipe'] })
    monitor.child = child
    const lines = new ByteLines()
    child.stdout!.on('data', (bytes: Buffer) => {
      for (const line of lines.add(bytes)) this.#hear(monitor, line.trim())
    })
    child.stderr!.on('data', (bytes: Buffer) => {
      const text = bytes.toString()
      if (!text.includes('warning:')) log(`[safety] Escape monitor stderr: ${text.slice(0, LOGGED_CHARACTERS)}`)
    })
    child.stdin!.on('error', () => {}) // the exit tells more
    child.once('error', (error) => {
      log(`[safety] Failed to start escape monitor: ${error.message}`)
      this.#forget(monitor)
    })
    child.once('exit', (code) => {
      if (code) log(`[safety] Escape monitor exited with code ${code}`)
      const isNeeded = this.#monitor === monitor
      this.#forget(monitor)
      // One that has worked will do so again. The user relies on it.
      if (isNeeded) void monitor.isHeard.promise.then((wasHeard) => wasHeard && this.start())
    })
  }

  #hear(monitor: Monitor, line: string): void {
    const { log, onEscape } = this.#dependencies
    if (line === 'TAP_READY') {
      log('[safety] CGEventTap escape monitor active (HID-level)')
      monitor.isHeard.resolve(true)
    } else if (line === 'TAP_FAILED') {
      log('[safety] CGEventTap failed — likely missing Accessibility permission')
      monitor.isHeard.resolve(false)
    } else if (line === 'ESCAPE_PRESSED') onEscape()
  }

  #forget(monitor: Monitor): void {
    monitor.isHeard.resolve(false)
    if (this.#monitor === monitor) this.#monitor = null
  }
}
