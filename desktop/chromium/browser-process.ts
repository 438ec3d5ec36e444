import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { DevToolsConnection } from './devtools-connection.ts'
import { readProfileOwner } from './profile-owner.ts'

const COMMON_FLAGS = [
  '--remote-debugging-pipe=cbor',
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
/**
 * Where the system has chosen no language or one that is not installed, Chromium leaves out every file that has an umlaut or an
 * emoji in its name, and crashes on its own folder when that has one. Its pages keep the user's language.
 */
const WITH_UNICODE = `
case $(locale charmap 2>&-) in UTF-8 | '') ;; *)
  export LANGUAGE="\${LANGUAGE:-\${LC_ALL:-$LANG}}" LC_ALL=C.UTF-8
esac
exec "$@"`
const KEPT_ERROR_OUTPUT = 4_000
const MAX_START_MS = 15_000
const MAX_END_MS = 4_000
const LAST_OUTPUT_TIMEOUT_MS = 500

type Options = {
  executable: string
  userDataFolder: string
  flags: string[]
  /** What the browser draws itself is dark, on systems that leave it to a program: empty windows and the search bar. */
  dark?: boolean
}

/**
 * One Chromium on a user-data folder of its own. It is not signalled unless it hangs, since that loses cookies: it saves
 * everything and ends when asked to, and also when the pipe closes, so it cannot outlive the app in whatever way that ends.
 */
export class BrowserProcess {
  readonly connection: DevToolsConnection
  /** Name and version, once it answers; null when it ends without an answer, and has said why. */
  readonly version: Promise<string | null>
  /** Resolves with the exit code, if there is one, when the process is gone; only then may another one use the folder. */
  readonly ended: Promise<number | null>
  readonly #child: ChildProcess
  readonly #userDataFolder: string
  /** The number of the process that had the folder before, if it still runs. */
  readonly #lastOwner: number | null
  #errorOutput = ''
  #outputRead: Promise<unknown> = Promise.resolve()
  #endedHungBrowser = false

  constructor({ executable, userDataFolder, flags, dark = false }: Options) {
    this.#userDataFolder = userDataFolder
    this.#lastOwner = readProfileOwner(userDataFolder)
    const launcher = process.platform === 'linux' ? ['/bin/sh', '-c', WITH_UNICODE, 'sh'] : []
    const [program, ...args] = [...launcher, executable]
    const child = spawn(
      program!,
      [...args, ...COMMON_FLAGS, ...flagsForRoot(), `--user-data-dir=${userDataFolder}`, ...flags],
      // In a process group of its own, or Ctrl-C in a terminal would end it before the app has finished its quit.
      {
        detached: true,
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        env: { ...(dark && { GTK_THEME: 'Adwaita:dark' }), ...process.env },
      },
    )
    this.#child = child
    this.#keepErrorOutput(child)
    this.connection = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
    this.ended = new Promise((resolve) => {
      child.once('exit', resolve)
      child.once('error', (error) => {
        this.#errorOutput += error.message
        this.connection.close()
        resolve(null)
      })
    })
    this.version = this.#greet()
  }

  /** What the browser last wrote to its error output: the reason when it did not start. */
  get errorOutput(): string {
    return this.#errorOutput
  }

  /** The folder belonged to a browser that hung. That one has been ended, so another start finds the folder free. */
  get endedHungBrowser(): boolean {
    return this.#endedHungBrowser
  }

  /** Resolves when the browser has saved its data and ended. */
  async close(): Promise<void> {
    const tooLate = setTimeout(() => this.#child.kill('SIGKILL'), MAX_END_MS)
    await this.connection.browser.send('Browser.close').catch(() => this.connection.close())
    await this.ended
    clearTimeout(tooLate)
  }

  /** One that does not even answer has nothing to save yet, and would stay for ever. */
  async #greet(): Promise<string | null> {
    const tooLate = setTimeout(() => {
      this.#errorOutput += 'It does not answer.'
      // It may wait for one that hangs, which has outlived its app and would keep every later one waiting too.
      if (this.#lastOwner) this.#endedHungBrowser = endBrowser(this.#lastOwner, this.#userDataFolder)
      this.#child.kill('SIGKILL')
      this.connection.close()
    }, MAX_START_MS)
    const answer = await this.connection.browser.send('Browser.getVersion').catch(() => null)
    clearTimeout(tooLate)
    if (!answer) await Promise.race([this.#outputRead, delay(LAST_OUTPUT_TIMEOUT_MS)])
    return answer?.product ?? null
  }

  #keepErrorOutput(child: ChildProcess) {
    // Processes that it has left behind may keep it open.
    if (child.stderr) this.#outputRead = new Promise((resolve) => child.stderr!.once('close', resolve))
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-KEPT_ERROR_OUTPUT)
    })
  }
}

/** Chromium's sandbox refuses to run as root. */
function flagsForRoot(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox'] : []
}

/** Answers whether it was one on this folder: by now the number may belong to another program. */
function endBrowser(processId: number, userDataFolder: string): boolean {
  try {
    return commandLineOf(processId).includes(userDataFolder) && process.kill(processId, 'SIGKILL')
  } catch {
    return false // it has ended by itself
  }
}

function commandLineOf(processId: number): string {
  if (process.platform === 'linux') return readFileSync(`/proc/${processId}/cmdline`, 'utf8')
  return execFileSync('ps', ['-ww', '-o', 'args=', '-p', `${processId}`], { encoding: 'utf8' })
}
