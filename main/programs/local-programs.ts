/**
 * The one place that knows where the programs of this computer are: coding CLIs, package managers, Ollama. Nothing is
 * remembered between two questions, because the user may install or remove a program at any time.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path'
import timers from 'node:timers/promises'
import { proxyOfGnome } from '../../desktop/linux/gnome-proxy.ts'
import { takeCertificatesOf } from '../../desktop/user-certificates.ts'
import { changeProxyTo, isSameProxy, namesWayToWeb, takeProxyOf } from '../../desktop/user-proxy.ts'
import { type ProgramResult, runProgram, stopProcessGroup } from './run-program.ts'
import { spawnWithApp } from './spawn-with-app.ts'

/** Where their installers put them, the preferred one first. */
const KNOWN_FOLDERS: Record<string, string[]> = {
  brew: ['/opt/homebrew/bin', '/usr/local/bin'],
  node: ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '~/.volta/bin'],
  npm: ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '~/.volta/bin'],
  bun: ['~/.bun/bin', '/opt/homebrew/bin', '/usr/local/bin'],
  claude: ['~/.local/bin', '~/.bun/bin', '~/.npm-global/bin', '/opt/homebrew/bin', '/usr/local/bin'],
  codex: ['/opt/homebrew/bin', '~/.local/bin', '~/.npm-global/bin', '/usr/local/bin'],
  gemini: ['/opt/homebrew/bin', '~/.local/bin', '~/.npm-global/bin', '/usr/local/bin'],
  ollama: ['/opt/homebrew/bin', '/usr/local/bin'],
}
const USUAL_FOLDERS = ['~/.local/bin', '~/.bun/bin', '/opt/homebrew/bin', '/usr/local/bin', '~/.volta/bin']

/** They understand the question. */
const KNOWN_SHELLS = ['bash', 'zsh', 'fish']
const LOGIN_SHELL_TIMEOUT_MS = 5_000
/** Only what starts by itself waits so long. At a login, everything starts at once. */
const START_SHELL_TIMEOUT_MS = 60_000
/** Others may hold settings of GNOME that nothing uses any more. */
const DESKTOPS_WITH_GNOME_SETTINGS = /gnome|cinnamon|unity|pantheon/i
const DESKTOP_PROXY = 'org.gnome.system.proxy'
const START_MARK = 'tarvio-environment' // what the user's start-up files print stands around it

type Dependencies = {
  homeFolder: string
  environment: NodeJS.ProcessEnv
  /** The environment names another one now. Programs that run keep the one with which they began. */
  onProxyChange?: () => void
  log: (message: string) => void
}

export class LocalPrograms {
  readonly #dependencies: Dependencies
  readonly #quit = new AbortController()
  #loginShell: Promise<NodeJS.ProcessEnv> | undefined
  #terminalSettings: Promise<void> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Looks in the folders of the program's installers, then in those of PATH. Costs a few file look-ups. */
  find(program: string): string | null {
    return findIn([...(KNOWN_FOLDERS[program] ?? []).map((folder) => this.#inHome(folder)), ...this.#path()], program)
  }

  /**
   * Also looks where the user's terminal would: an app opened from the desktop does not see a PATH that is set in a shell's
   * start-up files. Starts a shell, but only for a program that is not found otherwise. Right after a login it waits for the
   * terminal's settings: what is started then would go on without their proxy.
   */
  async findWithLoginShell(program: string): Promise<string | null> {
    const isShellSlow = await Promise.race([
      this.#terminalSettings,
      timers.setTimeout(LOGIN_SHELL_TIMEOUT_MS, true, { ref: false }),
    ])
    const path = this.find(program)
    return path || isShellSlow ? path : findIn(splitPath((await this.#askLoginShell()).PATH), program)
  }

  /**
   * Gives the app, and all that it starts, the PATH of the user's terminal and its way through a company's network: opened by
   * the desktop, as at each login, it would find neither `npx` for an MCP server nor what a command of a model needs, and in
   * many a company no model. Many set the proxy for their whole desktop, whose terminal then hands it on.
   * It is done once, and all who ask wait for that.
   */
  takeSettingsOfTerminal(): Promise<void> {
    this.#terminalSettings ??= this.#takeSettingsOfTerminal()
    return this.#terminalSettings
  }

  async #takeSettingsOfTerminal() {
    const { environment } = this.#dependencies
    if (process.platform === 'win32') return
    if (!environment.TERM) await this.#takeSettingsOfLoginShell()
    if (!DESKTOPS_WITH_GNOME_SETTINGS.test(environment.XDG_CURRENT_DESKTOP ?? '')) return
    const proxy = await this.#readProxyOfDesktop()
    if (!namesWayToWeb(environment)) this.#changeProxyTo(proxy)
    else if (!isSameProxy(proxy ?? {}, environment)) return // the user's own choice, and none that a terminal has handed on
    this.#followDesktop()
  }

  async #takeSettingsOfLoginShell() {
    const { environment } = this.#dependencies
    const terminal = await this.#readLoginShell(START_SHELL_TIMEOUT_MS)
    const folders = [terminal, environment].flatMap(({ PATH }) => splitPath(PATH))
    environment.PATH = [...new Set(folders)].join(delimiter)
    takeCertificatesOf(terminal, environment)
    takeProxyOf(terminal, environment)
  }

  /** null while its settings cannot be read. */
  async #readProxyOfDesktop(): Promise<NodeJS.ProcessEnv | null> {
    const settings = await this.run('gsettings', ['list-recursively', DESKTOP_PROXY], LOGIN_SHELL_TIMEOUT_MS)
    return settings.ok ? proxyOfGnome(settings.output) : null
  }

  #changeProxyTo(proxy: NodeJS.ProcessEnv | null) {
    const { environment, onProxyChange } = this.#dependencies
    if (proxy && changeProxyTo(proxy, environment)) onProxyChange?.()
  }

  /** Laptops leave the company, where the user then turns its proxy off. */
  #followDesktop() {
    const { environment } = this.#dependencies
    const { signal } = this.#quit
    if (signal.aborted) return
    const monitor = spawnWithApp('gsettings', ['monitor', DESKTOP_PROXY], {
      env: environment,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    monitor.on('error', () => {}) // too many files are open
    monitor.stdout?.on('data', async () => this.#changeProxyTo(await this.#readProxyOfDesktop()))
    signal.addEventListener('abort', () => stopProcessGroup(monitor))
  }

  /** Runs a program to its end, without input. No shell reads its arguments. */
  run(program: string, args: string[], timeoutMs: number): Promise<ProgramResult> {
    return runProgram(program, args, {
      environment: this.environmentFor(program),
      timeoutMs,
      signal: this.#quit.signal,
    })
  }

  /** Fails with the reason 'not-started' where there is no AppleScript. */
  runAppleScript(lines: string[], timeoutMs: number): Promise<ProgramResult> {
    const args = lines.flatMap((line) => ['-e', line])
    return this.run('/usr/bin/osascript', args, timeoutMs)
  }

  /** Scripts such as `npm` need their interpreter on PATH; it mostly lies beside them. */
  environmentFor(program: string): NodeJS.ProcessEnv {
    const folders = [...(isAbsolute(program) ? [dirname(program)] : []), ...this.#path()]
    return { ...this.#dependencies.environment, PATH: [...new Set(folders)].join(delimiter) }
  }

  /** Ends what is still running, with all that it has started. */
  close() {
    this.#quit.abort()
  }

  #path() {
    return [...splitPath(this.#dependencies.environment.PATH), ...USUAL_FOLDERS.map((folder) => this.#inHome(folder))]
  }

  #inHome(folder: string) {
    return folder.replace('~', () => this.#dependencies.homeFolder)
  }

  /** Questions that come while the shell is still starting share its answer. */
  #askLoginShell() {
    this.#loginShell ??= this.#readLoginShell(LOGIN_SHELL_TIMEOUT_MS).finally(() => {
      this.#loginShell = undefined
    })
    return this.#loginShell
  }

  async #readLoginShell(timeoutMs: number): Promise<NodeJS.ProcessEnv> {
    const { environment, log } = this.#dependencies
    const { SHELL = '' } = environment
    const usualShell = process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash'
    const shell = KNOWN_SHELLS.includes(basename(SHELL)) ? SHELL : usualShell
    // PATH once more: texts of several lines may hold another one.
    const question = `echo; echo ${START_MARK}; command env; echo "PATH=$PATH"`
    const answer = await runProgram(shell, ['-ilc', question], { environment, timeoutMs, signal: this.#quit.signal })
    if (!answer.ok) log(`the login shell did not tell its environment: ${answer.error}`)
    const [, variables = ''] = answer.output.split(`\n${START_MARK}\n`)
    return Object.fromEntries(Array.from(variables.matchAll(/^(\w+)=(.*)$/gm), ([, name, value]) => [name, value]))
  }
}

function splitPath(path = ''): string[] {
  return path.split(delimiter).filter(isAbsolute)
}

function findIn(folders: string[], program: string): string | null {
  return folders.map((folder) => join(folder, program)).find(isExecutable) ?? null
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
