import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { DevToolsConnection } from './devtools-connection.ts'

const COMMON_FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-extensions',
  '--password-store=basic',
  '--use-mock-keychain',
  '--hide-crash-restore-bubble',
  '--test-type',
]
const KEPT_ERROR_OUTPUT = 4_000

/**
 * One Chromium on a user-data folder of its own. It is never signalled, since that loses cookies: it saves everything and
 * ends when asked to, and also when the pipe closes, so it cannot outlive the app in whatever way that ends.
 */
export class BrowserProcess {
  readonly connection: DevToolsConnection
  /** Resolves when the process has ended or could not be started; only then may another one use the folder. */
  readonly ended: Promise<void>
  #errorOutput = ''

  constructor(options: { executable: string; userDataFolder: string; flags: string[] }) {
    const child = spawn(
      options.executable,
      [...COMMON_FLAGS, ...flagsForRoot(), `--user-data-dir=${options.userDataFolder}`, ...options.flags],
      // In a process group of its own, or Ctrl-C in a terminal would end it before the app has finished its quit.
      { detached: true, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
    )
    this.#keepErrorOutput(child)
    this.connection = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
    this.ended = new Promise((resolve) => {
      child.once('exit', () => resolve())
      child.once('error', (error) => {
        this.#errorOutput += error.message
        this.connection.close()
        resolve()
      })
    })
  }

  /** What the browser last wrote to its error output: the reason when it did not start. */
  get errorOutput(): string {
    return this.#errorOutput
  }

  /** Resolves when the browser has saved its data and ended. */
  async close(): Promise<void> {
    await this.connection.browser.send('Browser.close').catch(() => this.connection.close())
    await this.ended
  }

  #keepErrorOutput(child: ChildProcess) {
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-KEPT_ERROR_OUTPUT)
    })
  }
}

/** Chromium's sandbox refuses to run as root. */
function flagsForRoot(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox'] : []
}
